/*
 * Measures how long the replies about sessions and attentions take on a large store. The store is
 * filled once, on the first call of `host()`, and all benchmarks here share it. Each of them
 * describes a request and hands it with its handler to `measure`, which repeats the call and
 * reports the size of the reply next to the time.
 */
#include "base/EventLoop.h"
#include "base/testing/TemporaryFolder.h"
#include "core/protocol/HostRequest.h"
#include "database/Database.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/Requester.h"
#include "host/session/Access.h"
#include "host/session/SessionProcesses.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"
#include "host/view/AttentionList.h"
#include "host/view/SessionList.h"
#include "host/view/SessionProjects.h"
#include "host/view/SessionRow.h"
#include "host/view/SessionStatusReply.h"

#include <benchmark/benchmark.h>

// A host that has been in use for long: 5,000 sessions, some with many settled requests, and 100,000 attentions of
// which 1,000 still want the person. Replies have to stay far below the 50 milliseconds in which a list should be
// there, as nothing else happens on the event loop meanwhile.
namespace korvo::host {
namespace {

constexpr std::int64_t now = 1'800'000'000'000;
constexpr std::uint32_t sessions = 5'000;

// Session and run get the same number in their first bytes, so any row can be found again from its
// number alone. The host keeps its default, as does `UsedHost::identifier`, so both name the same
// host.
core::SessionTarget target(std::uint32_t number)
{
    core::SessionTarget target;
    storeBigEndian(target.session.value.data(), number);
    storeBigEndian(target.incarnation.value.data(), number);
    return target;
}

struct UsedHost {
    // `projects` takes the workers, so they have to be there first. One transaction spans all
    // rows, as a commit for each statement would make the filling far slower.
    UsedHost()
    {
        workers.emplace(*loop);
        projects.emplace(*workers, "", [] {});
        auto change = Transaction::begin(*store).value();
        for (std::uint32_t number = 0; number < sessions; ++number)
            addSession(number);
        for (std::uint32_t number = 0; number < 100'000; ++number)
            addAttention(number);
        change.commit().value();
    }

    void addSession(std::uint32_t number)
    {
        const std::string id = target(number).session.text();
        const std::string run = target(number).incarnation.text();
        store->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                       "VALUES(?,?,'claude','/project','/agent','running')",
                       id, run)
            .value();
        store->execute("INSERT INTO provider_sessions(session,provider_id,phase,turn_id) VALUES(?,'c','finished','t')", id)
            .value();
        store->execute("INSERT INTO session_runs(session,ordinal,incarnation,host) VALUES(?,1,?,'h')", id, run).value();
        // Sessions 0, 50, 100 and so on up to 4,950 get 200 requests, the others 2. That makes 100
        // x 200 + 4,900 x 2 = 29,800 rows with inputs of about 10,000 bytes, close to 300 MB in
        // all. As they are settled, a reply that still reads them shows up as slow.
        for (int request = 0; request < (number % 50 == 0 ? 200 : 2); ++request)
            store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state) "
                           "VALUES(?,?,?,'approval',?,'answered')",
                           id, run, request, input)
                .value();
        applySessionEvent(*store, target(number), {SessionCause::IncarnationStarted}, now).value();
    }

    // The numbers go round the sessions, which gives each of them 20 attentions. Every hundredth
    // is open, and as 5,000 is a multiple of 100, these 1,000 gather on 50 sessions with 20 each.
    void addAttention(std::uint32_t number)
    {
        const core::SessionTarget of = target(number % sessions);
        std::array<Byte, 32> key{};
        // The rest of the key stays zero. The number alone makes it unique.
        storeBigEndian(key.data(), number);
        store->execute("INSERT INTO attention(key,session,incarnation,kind,sequence,handled) VALUES(?,?,?,'finished',1,?)",
                       Bytes(key), of.session.text(), of.incarnation.text(), number % 100 == 0 ? 0 : 1)
            .value();
    }

    SessionSources sources() { return {*store, identifier, practiceRoot, *projects}; }

    const std::string input = fmt::format(R"({{"content":"{}"}})", std::string(10'000, 'x'));
    const HostId identifier;
    const std::string practiceRoot = "/state";
    // Folder, database and store stand in this order because members are destroyed in reverse: the
    // store goes before its database, and the database before the folder with its file.
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store = migrateSchema(database, SchemaCheck::full).value();
    std::unique_ptr<EventLoop> loop = EventLoop::open(systemClock()).value();
    // Optional, as the constructor fills these two in the opposite order of their declaration. At
    // the end the workers go first, then the projects.
    std::optional<SessionProjects> projects;
    std::optional<Workers> workers;
};

UsedHost& host()
{
    static UsedHost host;
    return host;
}

// Calls `handler` with a fresh `Call` in each pass. The size that it reports is that of the last
// reply, and an error ends the benchmark through `value()`.
template <class Handler>
void measure(benchmark::State& state, HostRequest request, Handler handler)
{
    // Builds the store before the loop, or the first measured pass would include all of the
    // filling.
    host();
    request.id = "a";
    const Requester requester;
    std::size_t size = 0;
    for (auto _ : state) {
        std::array<Byte, 16'384> scratch; // as for any client's request
        Arena arena(scratch, std::pmr::new_delete_resource());
        // The clock stands at 1 and the wait began a second before zero, so the handler sees a
        // request that has been waiting for over a second.
        Call call{.request = request, .requester = requester, .correlation = {}, .now = {1, now}, .arena = arena,
                  .waitingSince = -seconds(1)};
        size = handler(call).value().reply().size();
    }
    state.counters["bytes"] = static_cast<double>(size);
}

void listNewest(benchmark::State& state)
{
    measure(state, {.op = Method::SessionList}, [](Call& call) { return listSessions(call, host().sources()); });
}
BENCHMARK(listNewest)->Unit(benchmark::kMicrosecond);

void listFromTheMiddle(benchmark::State& state)
{
    // Starts behind number 2,500 and asks for the overview too, so a list that walks over all that
    // it skips would be slower here than the newest page.
    measure(state, {.op = Method::SessionList, .overviewRevision = 0, .after = sessions / 2},
            [](Call& call) { return listSessions(call, host().sources()); });
}
BENCHMARK(listFromTheMiddle)->Unit(benchmark::kMicrosecond);

void statusOfOne(benchmark::State& state)
{
    const core::SessionTarget run = target(50); // with 200 settled requests
    // These texts live as long as the measurement, so the request can refer to them in each pass.
    const std::string session = run.session.text();
    const std::string incarnation = run.incarnation.text();
    const std::string identifier = run.host.text();
    measure(state, {.op = Method::SessionStatus, .target = SessionReference{identifier, session, incarnation}},
            [](Call& call) { return replySessionStatus(call, host().sources()); });
}
BENCHMARK(statusOfOne)->Unit(benchmark::kMicrosecond);

void listAttentions(benchmark::State& state)
{
    SessionProcesses processes;
    OwnerConfirmations confirmations;
    const OwnerAppRule rule;
    // Made once outside the loop, so that only the list itself is timed.
    const Access access({*host().store, host().identifier, processes, confirmations, rule});
    measure(state, {.op = Method::AttentionList}, [&](Call& call) {
        return listAttention(call, {*host().store, host().identifier, confirmations, access});
    });
}
BENCHMARK(listAttentions)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::host
