/*
 * A stats request is answered against a real store and hand-made figures, and the reply is then
 * checked field by field. Each test goes through ask(), which builds the request, gives the host
 * fixed sources and keeps what the call recorded about a refusal. The report test first fills the
 * store, the request figures and the crash record, since the answer is made from what they hold at
 * that moment. It parses the reply into the shared report, and at() then looks up values there by
 * dotted path.
 */
#include "host/view/Stats.h"

#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "host/request/Requester.h"
#include "host/request/figures/RequestFigures.h"
#include "host/store/testing/StoreTest.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Step = ServedRequest::Step;

// The members are the sources that ask() hands over, so a test changes them before it asks. What
// ask() passes as literals is the same for all tests: a start at 2 s, 3 clients and 17 passes of
// the loop.
class StatsTest : public testing::StoreTest {
protected:
    // Without an argument it makes the plain request; a name is set only when there is one, so the
    // field otherwise stays as constructed.
    Result<Answer> ask(std::string_view name = {})
    {
        HostRequest request;
        request.id = "a";
        request.op = Method::Stats;
        if (!name.empty())
            request.name = name;
        const Requester requester;
        // 9.5 s on the monotonic clock. With the start at 2 s the host has run for 7.5 s, which
        // the report gives as 7 whole seconds.
        const Moment now{.monotonic = 9'500'000'000};
        Call call{.request = request, .requester = requester, .correlation = {}, .now = now, .arena = arena};
        const auto answer = replyStats(call, {.requests = requests,
                                              .services = services,
                                              .store = *store,
                                              .stateDirectory = folder.path(),
                                              .started = 2'000'000'000,
                                              .lastCrash = lastCrash,
                                              .connections = [] { return ConnectionFigures{.clients = 3}; },
                                              .loopPasses = [] { return std::uint64_t{17}; }});
        // Copied out here, because the call ends with this function. It is set after a success as
        // well as after a refusal.
        refusedAs = call.detail.method;
        return answer;
    }

    // A value of the report: "health.sessions.live".
    std::string at(std::string_view path) const
    {
        // Goes down one object for each part of the path and stops at the first that is missing.
        // The result is JSON text, so a string keeps its quotes and can't be mistaken for the bare
        // word absent.
        const json::Value* value = &report;
        for (const auto part : std::views::split(path, '.')) {
            value = value->find(std::string_view(part));
            if (!value)
                return "absent";
        }
        return json::toText(*value).value();
    }

    // Stands before the arena, because members are initialised in the order of their declaration
    // and the arena is built on this buffer.
    std::vector<Byte> memory = std::vector<Byte>(1 << 20);
    Arena arena{memory};
    std::unique_ptr<Store> store = open();
    RequestFigures requests;
    ServiceFigures services;
    std::optional<CrashRecord> lastCrash;
    // Has nothing in it until a test has parsed an answer, which must come before the first at().
    json::Value report;
    std::optional<std::string> refusedAs;
};

TEST_F(StatsTest, ReportsWhatTheHostDid)
{
    // A write through the store, so that its statistics and its files have something to show.
    store->execute(insertNote, "one").value();
    requests.add({.method = Method::SessionList, .start = 1'000, .end = 41'000});
    // The same method comes twice: once put off after 1 microsecond, once completed after 60,000.
    // The budget for session.stop below counts one reply and takes the longer time, so the
    // deferred step doesn't shorten it.
    requests.add({.method = Method::SessionStop, .start = 1'000, .end = 2'000, .step = Step::deferred});
    requests.add({.method = Method::SessionStop, .start = 1'000, .end = 60'001'000, .step = Step::completed});
    // The one request that fails. It accounts for the total of 1 under health.errors and for its
    // entry by name.
    requests.add({.method = Method::HostPause, .start = 1'000, .end = 2'000, .error = Error::UnknownOperation});
    lastCrash = {.timestamp = 12, .fault = CrashFault::fatalSignal, .signal = 11};
    report = json::parse(ask().value().reply(), arena).value();

    // The expected values are JSON text as at() gives it. Four requests were added, yet the
    // latency count and the hot path's sequence are both 3.
    const std::pair<std::string_view, std::string> values[] = {
        {"id", "\"a\""},
        {"reactor_turns", "17"},
        {"ownership.clients", "3"},
        {"ownership.observed_at_ns", "9500000000"},
        {"health.uptime_seconds", "7"},
        {"health.pid", std::to_string(::getpid())},
        {"health.last_crash", R"({"timestamp_seconds":12,"subsystem":"host","fault":"fatal_signal","signal":11})"},
        {"health.errors", R"({"total":1,"other":0,"by_error":{"UnknownOperation":1}})"},
        {"health.owned_processes", "[]"},
        {"health.command_latency.count", "3"},
        {"health.store.bytes", std::to_string(std::filesystem::file_size(folder / "host.sqlite"))},
        {"health.store.wal_bytes", std::to_string(std::filesystem::file_size(folder / "host.sqlite-wal"))},
        {"health.store.save_pending", "false"},
        {"journal_error", "absent"},
        {"relay_health", "absent"},
        {"sqlite.wal_checkpoint", "null"},
        {"ordered_commits.settled", "true"},
        {"metrics.hot_path.sequence", "3"},
        {"metrics.command_owners.replies", "1"},
    };
    for (const auto& [path, value] : values)
        EXPECT_EQ(at(path), value) << path;

    const auto budgets = report.find("health")->find("budgets")->elements();
    // An assertion rather than an expectation, since the elements are read by index below.
    ASSERT_EQ(budgets.size(), 9);
    // 60,001,000 less 1,000 nanoseconds are 60,000 microseconds, over the budget of 50,000. With a
    // single sample both percentiles and the maximum are the same.
    EXPECT_EQ(json::toText(budgets[1]).value(),
              R"({"operation":"session.stop","measure":"admission_to_reply","budget_p95_micros":50000,"count":1,)"
              R"("p50_micros":60000,"p95_micros":60000,"max_micros":60000,"within_budget":false})");
    // 41,000 less 1,000 nanoseconds are 40 microseconds, well within the budget.
    EXPECT_EQ(json::toText(budgets[5]).value(),
              R"({"operation":"session.list","measure":"dispatch","budget_p95_micros":50000,"count":1,)"
              R"("p50_micros":40,"p95_micros":40,"max_micros":40,"within_budget":true})");

    const json::Value& metrics = *report.find("metrics");
    // Names and latencies stand in two lists of equal length; a change in how many operations are
    // reported shows here.
    EXPECT_EQ(metrics.find("operation_names")->elements().size(), 149);
    EXPECT_EQ(metrics.find("operation_latency")->elements().size(), 149);
    // The list has 128 entries although only four requests were added, so its length doesn't tell
    // how many were recorded.
    EXPECT_EQ(metrics.find("hot_path")->find("records")->elements().size(), 128);
    EXPECT_NE(at("metrics.storage.main.statements.step.success.attempts"), "0");
}

TEST_F(StatsTest, RefusesTheDiagnosticBundleByName)
{
    // The operation itself is known; it is the name in the request that is refused. The refusal
    // still carries the method, which ask() has kept.
    EXPECT_EQ(ask("diagnostic_bundle").error(), Error::UnknownOperation);
    EXPECT_EQ(refusedAs, "stats");
}

} // namespace
} // namespace korvo::host
