/*
 * Feeds the counters with made-up times and compares the sums, so no clock is involved. The cases
 * cover requests that are answered at once or later, the limits of the error table and of the ring
 * of latest stages, and the store work that falls between two snapshots.
 */
#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "host/request/Requester.h"
#include "host/request/figures/RequestFigures.h"
#include "host/request/figures/StoreWork.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using Step = ServedRequest::Step;

TEST(RequestFigures, CountEachRequestWhereItBelongs)
{
    RequestFigures figures;
    // Two requests that are answered at once, with 200 and 100 nanoseconds; the second one fails.
    figures.add({.method = Method::SessionList, .start = 100, .end = 300});
    figures.add({.method = Method::SessionList, .start = 300, .end = 400, .error = Error::SessionNotFound});
    // This request comes twice: here its handler returns with a promise, and next its answer is
    // given. The answer's time starts at 350, before the handler's 400, as it counts from the
    // arrival.
    figures.add({.method = Method::SessionStart, .start = 400, .end = 500, .step = Step::deferred});
    figures.add({.method = Method::SessionStart, .start = 350, .end = 2'000'000, .error = Error::SessionNotFound,
                 .step = Step::completed});
    figures.add({.method = Method::SessionStart, .start = 400, .end = 500, .step = Step::deferred});
    // The second promise ends without an answer, so it counts as abandoned and not in answering().
    figures.add({.method = Method::SessionStart, .start = 350, .end = 900, .step = Step::abandoned});
    figures.add({.error = Error::InvalidRequest, .step = Step::unreadable});

    EXPECT_EQ(figures.handling(Method::SessionList).count, 2);
    EXPECT_EQ(figures.handling(Method::SessionList).maximumNanoseconds, 200);
    EXPECT_EQ(figures.handling(Method::Hello).count, 0);
    // The two lists and the two deferred starts. Later answers and the unreadable request don't
    // count as handling.
    EXPECT_EQ(figures.handlingOfAll().count, 4);
    EXPECT_EQ(figures.answering(Method::SessionStart).count, 1);
    // 2,000,000 less 350, from the one answer that was given.
    EXPECT_EQ(figures.answering(Method::SessionStart).sumNanoseconds, 1'999'650);
    EXPECT_EQ(figures.answersLater().promised, 2);
    EXPECT_EQ(figures.answersLater().given, 1);
    EXPECT_EQ(figures.answersLater().abandoned, 1);
    // The failed list and the failed late answer make two, and the unreadable request adds the
    // third error.
    EXPECT_EQ(json::toText(figures.errors()).value(),
              R"({"total":3,"other":0,"by_error":{"SessionNotFound":2,"InvalidRequest":1}})");
    EXPECT_EQ(figures.stages().times(Stage::dispatchBody, StageOutcome::success).attempts, 1);
    EXPECT_EQ(figures.stages().times(Stage::dispatchBody, StageOutcome::failure).attempts, 1);
    EXPECT_EQ(figures.stages().times(Stage::dispatchBody, StageOutcome::deferred).attempts, 2);
}

TEST(ErrorTotals, NameTheFirst48Errors)
{
    ErrorTotals errors;
    // Errors 0 to 47 take the 48 names, so 48 and 49 go to the others.
    for (unsigned number = 0; number < 50; ++number)
        errors.add(static_cast<Error>(number));
    // 47 has a name and rises to 2, while 48 has none and makes the others 3; the total is 50 and
    // 2.
    errors.add(static_cast<Error>(47));
    errors.add(static_cast<Error>(48));
    const std::string text = json::toText(errors).value();
    EXPECT_TRUE(text.starts_with(R"({"total":52,"other":3,)")) << text;
    EXPECT_TRUE(text.ends_with("\"" + std::string(errorName(static_cast<Error>(47))) + "\":2}}")) << text;
}

TEST(StageTimes, KeepTheLatest128)
{
    StageTimes stages;
    stages.add(Stage::settle, StageOutcome::failure, 0, 10); // its start wasn't taken
    stages.setContext({.correlation = {}, .operation = Method::SessionStop});
    for (std::int64_t start = 1; start <= 130; ++start)
        stages.add(Stage::settle, StageOutcome::success, start, start + 5);

    // The stage without a start took no number, so the 130 that follow are numbered from 0 to 129.
    EXPECT_EQ(stages.sequence(), 130);
    EXPECT_EQ(stages.overwritten(), 2);
    EXPECT_EQ(stages.unavailable(), 1);
    // Numbers 128 and 129 went over 0 and 1 in the ring of 128 places. Place 2 still holds number
    // 2.
    EXPECT_EQ(stages.latest()[1]->sequence, 129);
    EXPECT_EQ(stages.latest()[2]->sequence, 2);
    EXPECT_EQ(stages.latest()[1]->context.operation, Method::SessionStop);
    // The histogram isn't bound to the ring and keeps all 130.
    EXPECT_EQ(stages.latency(Stage::settle).count, 130);
}

TEST(PhaseTiming, TellsHowMuchWorkFellIntoItsTime)
{
    StorePhases phases;
    const PhaseSnapshot first = phases.snapshot(10);
    const PhaseSnapshot quiet = phases.snapshot(20);
    phases.times[1].success.add(7u);
    phases.times[1].failed.add(4u);
    phases.times[6].success.add(100u); // within another phase, so it isn't counted again
    const PhaseSnapshot busy = phases.snapshot(50);

    PhaseTiming timing;
    // 10 nanoseconds without work, then 30 with work, then an interval that runs backwards.
    timing.add(first, quiet);
    timing.add(quiet, busy);
    timing.add(busy, first);
    EXPECT_EQ(timing.wall.attempts, 3);
    // 10 and 30; the backward interval counts as an attempt but adds no time.
    EXPECT_EQ(timing.wall.elapsed.sumNanoseconds, 40);
    EXPECT_EQ(timing.withoutWork, 1);
    EXPECT_EQ(timing.withWork, 1);
    EXPECT_EQ(timing.unavailable, 1);
    // One success and one failure, with 7 and 4 nanoseconds.
    EXPECT_EQ(timing.work[1].attempts, 2);
    EXPECT_EQ(timing.work[1].nanoseconds, 11);
}

} // namespace
} // namespace korvo::host
