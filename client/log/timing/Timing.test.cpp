/*
 * Runs tasks on the test's own loop and on a second thread, then compares what the collector has
 * gathered with a list of lines. `run` drives one task to its end, and `measured` puts the
 * collector's metrics into words.
 */
#include "client/log/timing/Timing.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/WorkLoop.h"

#include <gtest/gtest.h>

namespace korvo::timing {
namespace {

using namespace std::chrono_literals;

// The thread is declared last and so goes first, before the collector that work on it reports to.
class TimingTest : public ::testing::Test {
protected:
    // "operation stage outcome", and "?" for one that couldn't be measured
    std::vector<std::string> measured() const
    {
        std::vector<std::string> list;
        for (const Collector::Metric& metric : collector.snapshot())
            list.push_back(fmt::format("{} {} {}{}", nameOf(metric.operation), nameOf(metric.stage),
                                       nameOf(metric.outcome), metric.sample.unavailable ? "?" : ""));
        return list;
    }

    void run(Task<> task)
    {
        // The captures of a lambda live in the lambda and not in its coroutine, so `whole` has to
        // stay alive until the loop has stopped. The same holds for `work` in the tests.
        const auto whole = [this](Task<> inner) -> Task<> {
            // The task itself has to succeed, so a test that wants a failure catches it inside
            // with `outcome`.
            EXPECT_TRUE(co_await outcome(std::move(inner)));
            loop.stop();
        };
        Tasks tasks;
        tasks.start(whole(std::move(task)));
        loop.run();
        EXPECT_EQ(Context::current(), nullptr) << "what a task binds stays with it";
    }

    WorkLoop loop;
    Collector collector{std::make_unique<StoreTiming>(), std::make_unique<Trace>()};
    LoopThread store;
};

TEST_F(TimingTest, FollowsATaskToOtherThreadsAndBack)
{
    const auto work = [&]() -> Task<> {
        const Measuring measuring(collector);
        const Working working(Operation::command);
        // The crossing counts as `command`, but its body runs as `receiptSave`, which is why
        // `sqlCommit` is listed under that.
        co_await on(store, Boundary::receipt, []() -> Task<> {
            co_await pause(1us);
            co_await timed(Stage::sqlCommit, pause(1us));
        });
        co_await timed(Stage::preflight, pause(1us));
    };
    run(work());
    EXPECT_EQ(measured(),
              (std::vector<std::string>{"command receiptAdmission success", "command receiptBody success",
                                        "command receiptResume success", "command preflight success",
                                        "receiptSave sqlCommit success"}));
    // Three stages of the crossing and two timed tasks make five. A receipt doesn't concern the
    // store, so no bare durations are added.
    EXPECT_EQ(collector.trace->snapshot().records.size(), 5u);
}

TEST_F(TimingTest, TellsFailuresApart)
{
    const auto fail = [](Error error) -> Task<int> {
        co_await pause(1us);
        co_return error;
    };
    const auto work = [&]() -> Task<> {
        const Measuring measuring(collector);
        // Timing has to hand the error on unchanged, whatever outcome it notes. No operation is
        // bound here, so the lines say `other`.
        EXPECT_EQ((co_await outcome(timed(Stage::fleetPage, fail(Error::Expired)))).error(), Error::Expired);
        EXPECT_EQ((co_await outcome(timed(Stage::feedApply, fail(Error::Canceled)))).error(), Error::Canceled);
        // This is the overload for plain functions, which finds the failure in the returned
        // result.
        EXPECT_FALSE(timed(Stage::bootstrap, []() -> Result<int> { return Error::Expired; }));
    };
    run(work());
    EXPECT_EQ(measured(), (std::vector<std::string>{"other feedApply cancelled", "other bootstrap failure",
                                                    "other fleetPage failure"}));
}

TEST_F(TimingTest, AccountsForTheStore)
{
    const auto work = [&]() -> Task<> {
        const Measuring measuring(collector);
        co_await on(store, Boundary::persist, []() -> Task<> { co_return; });
    };
    run(work());
    // The store's four durations count as `replicaPersist`, while the crossing keeps the task's
    // operation, `other`. No line ends in a question mark, so the admission was measured even
    // though nothing else was running.
    EXPECT_EQ(measured(),
              (std::vector<std::string>{
                  "replicaPersist storeAdmission success", "replicaPersist storePersistOverlap success",
                  "replicaPersist storeReadOverlap success", "replicaPersist storeUnattributedAdmission success",
                  "other persistAdmission success", "other persistBody success", "other persistResume success"}));
    EXPECT_TRUE(collector.store->snapshot().valid);
}

TEST_F(TimingTest, DoesNothingUnlessSomebodyMeasures)
{
    const auto work = [&]() -> Task<> {
        // With no context around it, `Working` binds nothing, so the calls below take the way
        // without timing.
        const Working working(Operation::feed);
        co_await on(store, Boundary::status, []() -> Task<> { co_return; });
        co_await timed(Stage::preflight, pause(1us));
        Span(Stage::feedApply).finish();
    };
    run(work());
    EXPECT_TRUE(measured().empty());
    // The counters of started spans and calls must stay at 0 too, not just the metrics.
    for (const auto& count : collector.work.snapshot().counts)
        EXPECT_EQ(count.observations, 0u);
}

} // namespace
} // namespace korvo::timing
