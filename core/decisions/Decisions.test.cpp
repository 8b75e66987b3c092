/*
 * Pins down two decisions of the C interface with tables of cases: whether a session takes input
 * now, and what to do with a page of an overview that has just come in. The first answers through
 * a status and an output value, the second directly with the admission. The rows sit close to the
 * borders of the rules, so a changed comparison shows up as a failing row.
 */
#include "base/Bytes.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

TEST(InputAvailability, FollowsTheAgentsTurn)
{
    // Put into `available` before each call and different from the answers 0 and 1. Finding it
    // there afterwards shows that a refused call left the output alone.
    constexpr std::uint32_t refused = 9;
    // In these rows an agent takes input while it is running and its phase is finished, failed or
    // interrupted. Unknown names are refused, and case counts: "Claude" isn't "claude". The phase
    // of a terminal is treated differently: "anything" gives 0 there, while "done" is refused for
    // claude.
    const struct {
        std::string_view provider, state, phase;
        std::uint32_t available;
    } cases[] = {
        {"claude", "running", "finished", 1},    {"codex", "running", "failed", 1},
        {"acp", "running", "interrupted", 1},    {"opencode", "running", "working", 0},
        {"claude", "running", "waiting", 0},     {"claude", "running", "stopping", 0},
        {"claude", "running", "uncertain", 0},   {"claude", "running", "", 0},
        {"codex", "starting", "finished", 0},    {"codex", "stopping", "finished", 0},
        {"codex", "ended", "finished", 0},       {"terminal", "running", "", 1},
        {"terminal", "running", "working", 0},   {"terminal", "running", "anything", 0},
        {"terminal", "ended", "", 0},            {"Claude", "running", "finished", refused},
        {"claude", "paused", "finished", refused}, {"claude", "running", "done", refused},
        {"", "running", "", refused},
    };
    for (const auto& each : cases) {
        std::uint32_t available = refused;
        const korvo_status status = korvo_native_input_available(
            asBytes(each.provider).data(), each.provider.size(), asBytes(each.state).data(), each.state.size(),
            asBytes(each.phase).data(), each.phase.size(), &available);
        EXPECT_EQ(status, each.available == refused ? KORVO_INVALID_ARGUMENT : KORVO_SUCCESS);
        EXPECT_EQ(available, each.available) << each.provider << " " << each.state << " " << each.phase;
    }
    EXPECT_EQ(korvo_native_input_available(nullptr, 0, nullptr, 0, nullptr, 0, nullptr), KORVO_INVALID_ARGUMENT);
}

TEST(OverviewPages, AreAdmittedInOrder)
{
    // 2^63, one more than a signed 64-bit integer can hold. It is rejected as a revision and as a
    // `next`.
    constexpr std::uint64_t tooLarge = std::uint64_t{1} << 63;
    // Take revision 5 with a `previousNext` of 10. A page after 10 is appended if its `next` is 20
    // or 0, but not if it stays at 10. A page after 0 revalidates with a `next` of 8 or 10, but
    // not with 12 or 0. A newer revision has to begin after 0, and an older one is rejected.
    const struct {
        std::uint64_t previousRevision, previousNext, revision, after, next;
        std::uint32_t admission;
    } cases[] = {
        {0, 0, 5, 0, 0, KORVO_OVERVIEW_BEGIN},       {4, 9, 5, 0, 3, KORVO_OVERVIEW_BEGIN},
        {5, 0, 5, 0, 0, KORVO_OVERVIEW_REVALIDATE},  {5, 0, 5, 0, 7, KORVO_OVERVIEW_REVALIDATE},
        {5, 10, 5, 0, 8, KORVO_OVERVIEW_REVALIDATE}, {5, 10, 5, 0, 10, KORVO_OVERVIEW_REVALIDATE},
        {5, 10, 5, 10, 20, KORVO_OVERVIEW_APPEND},   {5, 10, 5, 10, 0, KORVO_OVERVIEW_APPEND},
        {5, 10, 5, 0, 12, KORVO_OVERVIEW_REJECT},    {5, 10, 5, 0, 0, KORVO_OVERVIEW_REJECT},
        {5, 10, 5, 11, 20, KORVO_OVERVIEW_REJECT},   {5, 10, 5, 10, 10, KORVO_OVERVIEW_REJECT},
        {5, 10, 6, 10, 20, KORVO_OVERVIEW_REJECT},   {6, 10, 5, 0, 0, KORVO_OVERVIEW_REJECT},
        {0, 3, 5, 0, 0, KORVO_OVERVIEW_REJECT},      {0, 0, 0, 0, 0, KORVO_OVERVIEW_REJECT},
        {0, 0, tooLarge, 0, 0, KORVO_OVERVIEW_REJECT}, {0, 0, 1, 0, tooLarge, KORVO_OVERVIEW_REJECT},
    };
    for (const auto& each : cases)
        EXPECT_EQ(
            korvo_overview_page_plan(each.previousRevision, each.previousNext, each.revision, each.after, each.next),
            each.admission)
            << each.previousRevision << " " << each.previousNext << " " << each.revision << " " << each.after << " "
            << each.next;
}

} // namespace
} // namespace korvo::core
