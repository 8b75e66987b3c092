#include "host/ingest/AgentReports.h"

#include "base/Text.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/RequestIds.h"
#include "host/session/AgentPermission.h"

namespace korvo::host {
namespace {

constexpr std::string_view endedUnanswered = "The session ended before the agent answered the switch.";
constexpr std::string_view endedUnswitched = "The session ended before the switch took effect.";
constexpr std::string_view refused = "The agent refused the switch.";
constexpr std::string_view unconfirmed =
    "Couldn't confirm the switch. The agent may run in either mode; nothing was resent.";
constexpr std::string_view otherClaudeMode = "Claude started in another mode than the one chosen.";
constexpr std::string_view otherCodexPolicy =
    "Codex reports another policy than the one chosen (its managed settings may override it).";
constexpr std::string_view otherOpenCodeRules = "OpenCode holds other rules than the ones chosen.";
constexpr std::string_view unlistedMode = "The agent reports a mode Korvo doesn't list. Treat it as never asking.";
constexpr std::size_t longestUnlisted = 48;

void endSwitch(AgentPermission& permission, PermissionPhase phase, std::string_view reason)
{
    permission.phase = phase;
    permission.requested.reset();
    permission.command.reset();
    permission.reason = reason;
}

void runIn(AgentPermission& permission, std::string_view mode)
{
    permission.phase = mode == permission.requested.value_or(permission.mode.value_or("")) ? PermissionPhase::Applied
                                                                                           : PermissionPhase::Reported;
    permission.mode = mode;
    permission.requested = permission.command = permission.reason = permission.unlisted = std::nullopt;
}

// The agent's answer to the switch that it was told.
void takeAnswer(AgentPermission& permission, const ProviderRecord& answer)
{
    if (permission.command != requestIdSuffix(*answer.requestId))
        endSwitch(permission, PermissionPhase::Uncertain, unconfirmed);
    else if (answer.controlStatus == ControlStatus::Failed)
        endSwitch(permission, PermissionPhase::Refused, refused);
    else
        runIn(permission, permission.requested.value_or(permission.mode.value_or("")));
}

// How an agent says that it runs.
struct ModeReport {
    std::optional<std::string_view> mode;
    std::string_view unlisted; // what it said, when that is no mode of ours
    std::string_view mismatch; // what to tell when another mode was chosen; empty for a change since then
};

std::string_view describeUnlisted(const json::Value* told)
{
    if (!told || told->isNull() || (told->isArray() && told->elements().empty()))
        return "no rules";
    return told->string() ? utf8Prefix(*told->string(), longestUnlisted) : "custom rules";
}

// They say it when a conversation opens, and Claude Code with each turn and when it changes.
std::optional<ModeReport> readModeReport(const ProviderRecord& record, Arena& arena)
{
    const bool isChange = record.provider == AgentKind::Claude && record.kind == ProviderRecordKind::Status &&
                          record.name == "status";
    const bool mayTell = (isChange || record.kind == ProviderRecordKind::Session) && record.hasData();
    const auto data = mayTell ? json::parse(record.data.text, arena) : Error::MissingProviderField;
    if (!data)
        return std::nullopt;
    if (const json::Value* const mode = data->find("permissionMode"); mode && record.provider == AgentKind::Claude)
        return ModeReport{normalizeClaudeMode(mode->string().value_or("")), describeUnlisted(mode),
                          isChange ? std::string_view() : otherClaudeMode};
    if (const json::Value* const policy = data->find("approvalPolicy"); policy && record.provider == AgentKind::Codex) {
        const json::Value* const sandbox = data->find("sandbox");
        const auto sandboxType = sandbox ? textAt(*sandbox, "type") : std::nullopt;
        const auto preset = codexPresetFor(policy->string().value_or(""), sandboxType.value_or(""),
                                           textAt(*data, "approvalsReviewer").value_or(""));
        return ModeReport{preset, describeUnlisted(policy), otherCodexPolicy};
    }
    if (const json::Value* const rules = data->find("permission"); rules && record.provider == AgentKind::OpenCode)
        return ModeReport{openCodePresetForRules(*rules), describeUnlisted(rules), otherOpenCodeRules};
    return std::nullopt;
}

// False when it tells nothing new.
bool takeReport(AgentPermission& permission, const ModeReport& report)
{
    if (report.mode) {
        if (report.mode == permission.mode)
            return false;
        runIn(permission, *report.mode);
        return true;
    }
    if (permission.unlisted == report.unlisted)
        return false;
    permission.mode.reset();
    endSwitch(permission, PermissionPhase::Reported, unlistedMode);
    permission.unlisted = report.unlisted;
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

Result<PermissionReport> followPermission(Store& store, const core::SessionTarget& session,
                                          const ProviderRecord& record, bool agentEnded, Arena& arena)
{
    const bool isAnswer = record.kind == ProviderRecordKind::Control && record.requestId &&
                          classifyRequestId(*record.requestId) == RequestToAgent::Permission;
    const auto reported = readModeReport(record, arena);
    if (!isAnswer && !reported && !agentEnded)
        return PermissionReport();
    auto permission = TRY(readAgentPermission(store, session.session, arena));
    if (!permission || permission->inherited == true || (!reported && !permission->isSwitching()))
        return PermissionReport();

    PermissionReport report;
    const PermissionPhase before = permission->phase;
    if (agentEnded) {
        const bool wasTold = before == PermissionPhase::Awaiting;
        endSwitch(*permission, PermissionPhase::Refused, wasTold ? endedUnanswered : endedUnswitched);
    } else if (isAnswer) {
        takeAnswer(*permission, record);
    } else if (!takeReport(*permission, *reported)) {
        return report;
    }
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
