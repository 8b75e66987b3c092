/*
 * Holds statusOf() against a table of items, each with the whole line expected of it: text, icon
 * and whether the person is needed.
 */
#include "app/thread/StatusLine.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

TEST(StatusLine, RaisesItsVoiceOnlyWhereThePersonIsNeeded)
{
    using State = core::StepState;
    const auto notice = [](NoticeRecovery recovery) { return core::ItemNotice{.recovery = recovery}; };
    struct Case {
        ConversationItem item;
        StatusLine line;
    };
    // The second row has a stopped step and a notice: the text follows the step, the icon the
    // notice, and the person still isn't needed. The empty item shows the fallback, which counts
    // as a failure. The last two are told apart by kind and name together. Text and icon are
    // printed on a mismatch to show which row it was.
    for (const auto& [item, line] : std::initializer_list<Case>{
             {{.stepState = State::Stopped}, {"The agent was stopped", "stop-circle", false}},
             {{.stepState = State::Stopped, .notice = notice(NoticeRecovery::Stopped)}, {"The agent was stopped", "warning", false}},
             {{.stepState = State::Failed, .exitCode = 1}, {"The agent quit with an error (code 1)", "warning", true}},
             {{}, {"This turn failed", "warning", true}},
             {{.text = "No credit"}, {"No credit", "warning", true}},
             {{.text = "Later", .notice = notice(NoticeRecovery::Automatic)}, {"Later", "clock-clockwise", false}},
             {{.text = "Soon", .notice = notice(NoticeRecovery::Warning)}, {"Soon", "warning", false}},
             {{.text = "Full", .notice = notice(NoticeRecovery::Stopped)}, {"Full", "warning", true}},
             {{.kind = ConversationItem::Kind::Status, .name = "notify", .text = "Look"}, {"Look", "bell", false}},
             {{.kind = ConversationItem::Kind::Status, .name = "account_switched", .text = "Work"}, {"Work", "arrows-clockwise", false}},
         })
        EXPECT_EQ(statusOf(item), line) << line.text << " " << line.icon;
}

} // namespace
} // namespace korvo
