/*
 * Turns what the store and a session's status hold into the parts that clients are shown. How a
 * run ended is first derived from its exit status and then refined by a stored record, if that
 * belongs to the same run. Permission modes get labels and a risk, and queued tasks are cut to a
 * short text. Apart from the end of a run, a part with nothing to tell is given as no value rather
 * than an empty one.
 */
#include "host/view/SessionDetails.h"

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "core/review/Wrappers.h"
#include "host/session/QueuedTasks.h"
#include "host/store/Meta.h"

#include <charconv>

namespace korvo::host {
namespace {

constexpr std::size_t longestQueuedText = 160;
constexpr std::string_view unlistedMode = "unlisted";
constexpr std::string_view unlistedLabel = "Unlisted mode";

// Signals that end a process show in its status, as a shell tells them.
constexpr std::int64_t statusOfSignals = 128;
// 128 + 64 = 192 is the last status read as a signal; 193 is a plain error again.
constexpr std::int64_t lastSignal = 64;
constexpr std::int64_t statusOfFailedLaunch = 127;

SessionEnd endByStatus(std::int64_t status)
{
    // Stays a plain error unless a case below fits. 137, for example, gives signal 137 - 128 = 9,
    // while 128 itself names none.
    SessionEnd end{.endedBy = ExitReason::ExitError, .exitStatus = status};
    if (status < 0)
        end.endedBy = ExitReason::HostStopped;
    else if (status == statusOfFailedLaunch)
        end.endedBy = ExitReason::LaunchFailed;
    else if (status == 0)
        end.endedBy = ExitReason::Exited;
    else if (status > statusOfSignals && status <= statusOfSignals + lastSignal) {
        end.endedBy = ExitReason::Signal;
        end.signal = status - statusOfSignals;
    }
    return end;
}

// Fields of the stored end are parted by semicolons; the last one may contain some.
std::string_view takeField(std::string_view& text)
{
    const std::size_t end = text.find(';');
    const std::string_view field = text.substr(0, end);
    text = end == text.npos ? std::string_view() : text.substr(end + 1);
    return field;
}

std::optional<std::uint64_t> numberIn(std::string_view field)
{
    std::uint64_t number = 0;
    const auto read = std::from_chars(field.data(), field.data() + field.size(), number);
    // The number has to fill the whole field, so "12x" is none; 0 counts as no value either.
    const bool isNumber = read.ec == std::errc() && read.ptr == field.data() + field.size();
    return isNumber && number != 0 ? std::optional(number) : std::nullopt;
}

// Copies the text, since the caller's views are read through an arena that ends with it.
std::optional<std::string> owned(const std::optional<std::string_view>& text)
{
    return text ? std::optional<std::string>(*text) : std::nullopt;
}

} // namespace

Result<SessionEnd> readSessionEnd(Store& store, const core::SessionTarget& run, std::optional<std::int64_t> exitStatus)
{
    if (!exitStatus)
        return SessionEnd{};
    SessionEnd end = endByStatus(*exitStatus);
    const auto stored = TRY(readMetaText(store, "session-end/v1/" + run.session.text()));
    std::string_view rest = stored ? std::string_view(*stored) : std::string_view();
    // The record reads run;reason;observed;limit;detail. Each takeField removes one field, so
    // these calls and those below have to keep this order.
    const bool isOfThisRun = takeField(rest) == run.incarnation.text();
    const auto reason = valueNamed<ExitReason>(takeField(rest));
    // A record of another run or with an unknown reason is left aside, and the status alone
    // decides.
    if (!isOfThisRun || !reason)
        return end;
    end.endedBy = *reason;
    // Status 137 with the reason provider_limit would otherwise still carry signal 9.
    if (reason != ExitReason::Signal)
        end.signal.reset();
    end.observedBytes = numberIn(takeField(rest));
    end.limitBytes = numberIn(takeField(rest));
    if (!rest.empty())
        end.detail = rest;
    return end;
}

Result<std::optional<SessionPermissionMode>> readPermissionMode(Store& store, const core::SessionTarget& run,
                                                                std::string_view provider)
{
    Arena arena;
    const auto stored = TRY(readAgentPermission(store, run.session, arena));
    const auto kind = valueNamed<ProviderKind>(provider);
    if (!stored || !kind || (!stored->mode && !stored->unlisted))
        return std::nullopt;

    const auto labelOf = [&](std::string_view mode) {
        // A mode that the provider's list lacks gets a common label instead of its raw name.
        const PermissionMode* const known = findPermissionMode(*kind, mode);
        return known ? known->label : unlistedLabel;
    };
    // Only a record marked as unlisted gets this far without a mode.
    SessionPermissionMode view{.mode = std::string(stored->mode.value_or(unlistedMode)),
                               .phase = stored->phase,
                               .requested = owned(stored->requested),
                               .reason = owned(stored->reason)};
    view.label = labelOf(view.mode);
    // What nobody knows is taken for the worst.
    const PermissionMode* const known = findPermissionMode(*kind, view.mode);
    view.risk = known ? known->risk : PermissionRisk::Bypass;
    if (view.requested)
        view.requestedLabel = labelOf(*view.requested);
    return view;
}

Result<std::optional<std::vector<QueuedInput>>> readQueuedInputs(Store& store, const core::SessionTarget& run)
{
    const std::vector<QueuedTask> tasks = TRY(readQueuedTasks(store, run));
    if (tasks.empty())
        return std::nullopt;
    std::vector<QueuedInput> inputs;
    // `truncated` goes by the full length in bytes: 161 letters give the first 160 and true, 160
    // letters give all and false.
    for (const QueuedTask& task : tasks)
        inputs.push_back({.command = task.command,
                          .state = task.held ? QueuedInputState::Held : QueuedInputState::Queued,
                          .text = std::string(utf8Prefix(task.text, longestQueuedText)),
                          .truncated = task.text.size() > longestQueuedText});
    return inputs;
}

std::optional<SubagentWait> subagentsOf(const SessionStatus& status)
{
    if (status.children.empty())
        return std::nullopt;
    return SubagentWait{status.children.size(), status.children};
}

std::optional<std::string> shellOf(std::string_view provider, std::string_view executable)
{
    if (provider != nameOf(ProviderKind::Terminal))
        return std::nullopt;
    // Only the last part of the path is told: /bin/a becomes a.
    return std::string(core::lastComponent(executable));
}

} // namespace korvo::host
