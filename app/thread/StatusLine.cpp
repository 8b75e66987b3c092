/*
 * Puts what an item says of the agent into a line of text, an icon and whether a person is needed.
 * textOf() and iconOf() try their cases in order, and the first that fits decides.
 */
#include "app/thread/StatusLine.h"

#include "localization/texts/thread.h"

namespace korvo {
namespace {

std::string textOf(const ConversationItem& item)
{
    if (item.stepState == core::StepState::Stopped)
        return texts::agentWasStopped();
    if (item.exitCode)
        return texts::agentQuit(std::to_string(*item.exitCode));
    return item.text.empty() ? texts::turnFailed() : item.text;
}

std::string_view iconOf(const ConversationItem& item)
{
    if (item.isAccountSwitch())
        return "arrows-clockwise";
    if (item.isAgentNotification())
        return "bell";
    if (item.notice)
        return item.notice->recovery == NoticeRecovery::Automatic ? "clock-clockwise" : "warning";
    return item.stepState == core::StepState::Stopped ? "stop-circle" : "warning";
}

} // namespace

StatusLine statusOf(const ConversationItem& item)
{
    // News doesn't call for the person, even with a notice of Stopped. Other items do if they have
    // no notice, as with a plain failure.
    const bool isNews = item.isAgentNotification() || item.isAccountSwitch() || item.stepState == core::StepState::Stopped;
    return {textOf(item), iconOf(item), !isNews && (!item.notice || item.notice->recovery == NoticeRecovery::Stopped)};
}

} // namespace korvo
