/*
 * Keeps the stored permission mode of an agent in step with what the agent says and does.
 * `followPermission` sees records as they come in and acts on three things: the answer to a
 * switch, a report of the mode in use, and the agent's end. `doubtPermissionSwitch` marks a switch
 * as uncertain when its command is. A doubt keeps the requested mode and the command, so that a
 * later answer or report can still resolve it.
 */
#include "host/ingest/AgentReports.h"

#include "base/Text.h"
#include "database/Store.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/RequestIds.h"
#include "host/session/AgentPermission.h"

namespace korvo::host {
namespace {

constexpr std::string_view endedUnanswered = "The session ended before the agent answered the switch.";
constexpr std::string_view endedUnswitched = "The session ended before the switch took effect.";
constexpr std::string_view refused = "The agent refused the switch.";
constexpr std::string_view unconfirmed =
    "Couldn't confirm the switch. The agent may run in either mode; nothing was resent.";
constexpr std::string_view notSwitched = "The switch never reached the agent; nothing changed.";
constexpr std::string_view unlistedMode = "The agent reports a mode Korvo doesn't list. Treat it as never asking.";
constexpr std::size_t longestUnlisted = 48;

constexpr Sql selectUncertain = "SELECT 1 FROM commands WHERE id=? AND state='uncertain'";

// The mode stays as it was. With the request and its command gone, the switch is no longer open
// and `mayHaveHeard` is false.
void endSwitch(AgentPermission& permission, PermissionPhase phase, std::string_view reason)
{
    permission.phase = phase;
    permission.requested.reset();
    permission.command.reset();
    permission.reason = reason;
}

// The phase must be worked out before the fields are cleared. With mode A and a switch to B
// requested, running in B is Applied and running in C is Reported. With no switch requested, the
// mode known so far is the one to match.
void runIn(AgentPermission& permission, std::string_view mode)
{
    permission.phase = mode == permission.requested.value_or(permission.mode.value_or("")) ? PermissionPhase::Applied
                                                                                           : PermissionPhase::Reported;
    permission.mode = mode;
    permission.requested = permission.command = permission.reason = permission.unlisted = std::nullopt;
}

// It may have been told to switch, and may still answer.
bool mayHaveHeard(const AgentPermission& permission)
{
    return permission.phase == PermissionPhase::Uncertain && permission.requested;
}

// The agent's answer to the switch that it was told.
void takeAnswer(AgentPermission& permission, const ProviderRecord& answer)
{
    // The command is compared first, so that the failure or success of another switch isn't taken
    // for this one's. A mismatch ends the switch as uncertain, without a request that could be
    // resolved later. The caller has made sure of the request id.
    if (permission.command != requestIdSuffix(*answer.requestId))
        endSwitch(permission, PermissionPhase::Uncertain, unconfirmed);
    else if (answer.controlStatus == ControlStatus::Failed)
        endSwitch(permission, PermissionPhase::Refused, refused);
    else
        runIn(permission, permission.requested.value_or(permission.mode.value_or("")));
}

// Missing, null and an empty array all mean no rules. A string is cut to `longestUnlisted`,
// anything else that isn't a string is only called custom.
std::string_view describeUnlisted(const json::Value* told)
{
    if (!told || told->isNull() || (told->isArray() && told->elements().empty()))
        return "no rules";
    return told->string() ? utf8Prefix(*told->string(), longestUnlisted) : "custom rules";
}

// They say it when a conversation opens, and some also when it changes: then nobody has chosen another one.
std::optional<ModeReport> readModeReport(const ProviderRecord& record, Arena& arena)
{
    const bool isChange = record.kind == ProviderRecordKind::Status && record.name == "status";
    if (!record.hasData() || !(isChange || record.kind == ProviderRecordKind::Session))
        return std::nullopt;
    const auto data = json::parse(record.data.text, arena);
    // Data that can't be parsed counts as no report, not as an error.
    auto report = data ? protocolOf(record.provider).reportedMode(*data) : std::nullopt;
    if (report && isChange)
        report->mismatch = {};
    return report;
}

// False when it tells nothing new.
bool takeReport(AgentPermission& permission, const ModeReport& report)
{
    if (report.mode) {
        // The old mode is news only while a switch is in doubt. Take mode A with an uncertain
        // switch to B: a report of A shows that the switch didn't arrive, one of B goes to `runIn`
        // and makes it Applied. While an answer is still awaited, a report of A changes nothing.
        if (report.mode == permission.mode) {
            if (!mayHaveHeard(permission))
                return false;
            endSwitch(permission, PermissionPhase::Refused, notSwitched);
            return true;
        }
        runIn(permission, *report.mode);
        return true;
    }
    const std::string_view unlisted = describeUnlisted(report.said);
    // The same unlisted mode again must not lead to another notice.
    if (permission.unlisted == unlisted)
        return false;
    permission.mode.reset();
    endSwitch(permission, PermissionPhase::Reported, unlistedMode);
    permission.unlisted = unlisted;
    return true;
}

ProviderRecord noticeOf(const ProviderRecord& record, std::string_view text)
{
    return {.provider = record.provider,
            .kind = ProviderRecordKind::Status,
            .sessionId = record.sessionId,
            .scope = ProviderRecordScope::Session,
            .name = "permission_mode",
            .text = text};
}

} // namespace

Result<bool> doubtPermissionSwitch(Store& store, const SessionId& session)
{
    Arena arena;
    auto permission = TRY(readAgentPermission(store, session, arena));
    // True if a switch is in doubt already, which needs no writing. Otherwise only one that awaits
    // its answer can come into doubt.
    if (!permission || permission->phase != PermissionPhase::Awaiting || !permission->command)
        return permission && mayHaveHeard(*permission);
    {
        // The block ends the statement before the permission is written.
        auto uncertain = TRY(store.prepare(selectUncertain, *permission->command));
        if (!TRY(uncertain.step()))
            return false;
    }
    permission->phase = PermissionPhase::Uncertain;
    permission->reason = unconfirmed;
    TRY(writeAgentPermission(store, session, *permission));
    return true;
}

Result<PermissionReport> followPermission(Store& store, const core::SessionTarget& session,
                                          const ProviderRecord& record, bool agentEnded, Arena& arena)
{
    const bool isAnswer = record.kind == ProviderRecordKind::Control && record.requestId &&
                          classifyRequestId(*record.requestId) == RequestToAgent::Permission;
    const auto reported = readModeReport(record, arena);
    if (!isAnswer && !reported && !agentEnded)
        return PermissionReport();
    auto permission = TRY(readAgentPermission(store, session.session, arena));
    // An inherited permission isn't changed here. Without a report, there must be a switch under
    // way or in doubt for the record to matter.
    if (!permission || permission->inherited == true || (!reported && !permission->isSwitching() && !mayHaveHeard(*permission)))
        return PermissionReport();

    PermissionReport report;
    // Kept because the calls below overwrite the phase.
    const PermissionPhase before = permission->phase;
    // The end goes before an answer or a report in the same call. Only a switch that was awaiting
    // its answer is said to be unanswered.
    if (agentEnded) {
        const bool wasTold = before == PermissionPhase::Awaiting;
        endSwitch(*permission, PermissionPhase::Refused, wasTold ? endedUnanswered : endedUnswitched);
    } else if (isAnswer) {
        takeAnswer(*permission, record);
    } else if (!takeReport(*permission, *reported)) {
        return report;
    }
    // Only the first report after a launch can tell that the agent started in another mode than
    // was asked for. A reason that is already there, such as that of an unlisted mode, is kept.
    if (reported && !reported->mismatch.empty() && before == PermissionPhase::Launched &&
        permission->phase == PermissionPhase::Reported)
        permission->reason = permission->reason.value_or(reported->mismatch);
    TRY(writeAgentPermission(store, session.session, *permission));
    if (permission->reason)
        report.notice = noticeOf(record, *permission->reason);
    report.mode = permission->mode.value_or(""); // from a mode that isn't ours the person can go back to any of them
    return report;
}

} // namespace korvo::host
