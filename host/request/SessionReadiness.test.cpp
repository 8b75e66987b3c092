/*
 * Tries `mustWait` with one method from each of its four groups, in three states of a session.
 */
#include "host/request/SessionReadiness.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(SessionReadiness, RequestsWaitForWhatTheyTouch)
{
    // `hasProcess` is false in all three states, and `stopping` alone sets the third apart from
    // the second.
    const SessionProgress launching{.launchUncommitted = true, .startUnfinished = true};
    const SessionProgress starting{.startUnfinished = true};
    const SessionProgress stopping{.startUnfinished = true, .stopping = true};
    const struct {
        Method method;
        // In the order launching, starting, stopping, which the checks below rely on: an interrupt
        // waits in the first two and goes on in the third.
        bool waits[3];
    } cases[] = {
        {Method::SessionStop, {true, false, false}},
        {Method::SessionInterrupt, {true, true, false}},
        {Method::SessionMessage, {true, true, false}},
        {Method::SessionStatus, {false, false, false}},
    };
    for (const auto& [method, waits] : cases) {
        EXPECT_EQ(mustWait(method, launching), waits[0]) << methodName(method);
        EXPECT_EQ(mustWait(method, starting), waits[1]) << methodName(method);
        EXPECT_EQ(mustWait(method, stopping), waits[2]) << methodName(method);
    }
}

} // namespace
} // namespace korvo::host
