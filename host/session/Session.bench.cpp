/*
 * Times two kinds of session work on one large store, which is built at the first call of `host()`
 * and then shared. The first benchmark opens and resolves a request at both ends of a family's
 * depth. The second ends sessions in batches, and takes them from numbers that the first doesn't
 * use.
 */
#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "host/session/SessionEnd.h"
#include "host/session/SessionSlot.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"

#include <benchmark/benchmark.h>

// A host that has been in use for long: 5,000 sessions and 100,000 commands.
namespace korvo::host {
namespace {

constexpr std::int64_t now = 1'800'000'000'000;
constexpr int family = 10;

// One number gives both ids, so the same number names the same row wherever it is used.
core::SessionTarget target(std::uint32_t number)
{
    core::SessionTarget target;
    storeBigEndian(target.session.value.data(), number);
    storeBigEndian(target.incarnation.value.data(), number);
    return target;
}

struct UsedHost {
    UsedHost()
    {
        // One transaction for all the rows, as a commit for each of more than 100,000 would make
        // the setup very slow.
        auto change = Transaction::begin(*store).value();
        for (std::uint32_t number = 0; number < 5000; ++number)
            store->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                           "VALUES(?,?,'claude','/project','/agent','running')",
                           target(number).session.text(), target(number).incarnation.text())
                .value();
        // The remainder spreads the commands evenly, 20 to a session.
        for (std::uint32_t number = 0; number < 100'000; ++number)
            store
                ->execute(
                    "INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES(?,X'',?,?,'session.message',"
                    "'dispatched')",
                    fmt::format("command-{}", number), target(number % 5000).session.text(),
                    target(number % 5000).incarnation.text())
                .value();
        // Runs from 1 to 9 and puts each number above the one before it: 1 over 0, up to 9 over 8.
        // Session 10 gets no row and so has no parent, but the next loop starts it as well.
        for (std::uint32_t number = 1; number < family; ++number)
            store->execute("INSERT INTO session_parents VALUES(?,?,?,'child',0)", target(number - 1).session.text(),
                           target(number).session.text(), target(number).incarnation.text())
                .value();
        for (std::uint32_t number = 0; number <= family; ++number)
            apply(target(number), {SessionCause::IncarnationStarted});
        change.commit().value();
    }

    void apply(const core::SessionTarget& to, const CauseEvent& event)
    {
        applySessionEvent(*store, to, event, now).value();
    }

    // The order of these three matters: the database lies in the folder and the store is made from
    // the database, and they are destroyed in reverse.
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store = migrateSchema(database, SchemaCheck::full).value();
};

UsedHost& host()
{
    static UsedHost host;
    return host;
}

// A question comes and is answered. Session 0 has nine above it, which all see it; the last of the family has none.
void questionAndAnswer(benchmark::State& state)
{
    const core::SessionTarget session = target(static_cast<std::uint32_t>(state.range(0)));
    const AttentionRequest question{.id = "question", .sourceId = "agent"};
    // Opened before the loop and not committed in it, so neither building the host nor a commit is
    // part of the time.
    auto change = Transaction::begin(*host().store).value();
    for (auto _ : state) {
        host().apply(session, {.cause = SessionCause::RequestOpened, .request = question});
        host().apply(session, {.cause = SessionCause::RequestResolved, .request = question});
    }
    // Each round applies two events.
    state.SetItemsProcessed(state.iterations() * 2);
}
BENCHMARK(questionAndAnswer)->ArgName("from")->Arg(family)->Arg(0)->Unit(benchmark::kMicrosecond);

// What a start does after a reboot, when a thread already brings commits to disk.
void endAllSessions(benchmark::State& state)
{
    // Each call takes a session that hasn't been ended yet, beginning well past the family.
    std::uint32_t next = 100;
    host().store->setCommits(Store::Commits::returnAtOnce);
    Database& database = host().database;
    database.durability().start(Store::open(database, Store::Access::readWrite).value()).value();
    for (auto _ : state)
        for (int count = 0; count < 256; ++count)
            reconcileSessionProcess(*host().store, target(next++), std::nullopt, {.monotonic = 1, .milliseconds = now})
                .value();
}
// The count is fixed because sessions are used up: 5 rounds of 256 take numbers 100 to 1379, while
// 20 rounds would run past the 5,000 that exist.
BENCHMARK(endAllSessions)->Iterations(5)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo::host
