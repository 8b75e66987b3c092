/*
 * Names agents' requests for the store, reads flags from their recorded data, and keeps a turn's
 * phase and a request's outcome up to date. The readers parse a record's JSON anew on each call
 * and treat unreadable data like a missing member. `refreshTurnActivity` derives the phase from
 * the tracker's slots, so it has to run after they change.
 */
#include "host/provider/AgentRequests.h"

#include "base/Text.h"
#include "core/records/provider/ItemIdentity.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestAnswer = 4096;
constexpr std::size_t longestDecider = 256;

std::optional<json::Value> dataMember(const ProviderRecord& record, std::string_view name, Arena& arena)
{
    // The arena is the caller's, and each caller keeps it until it has read the value.
    const auto data = json::parse(record.data.text, arena);
    const json::Value* const member = data ? data->find(name) : nullptr;
    return member ? std::optional(*member) : std::nullopt;
}

bool isCodexQuestion(const ProviderRecord& record)
{
    return record.provider == AgentKind::Codex && record.kind == ProviderRecordKind::Question;
}

std::string_view readable(std::string_view text, std::size_t longest)
{
    // Ends at the first NUL, if there is one, then cuts between characters: of a long run of
    // three-byte characters, a limit of 4096 keeps 4095 bytes.
    return utf8Prefix(text.substr(0, text.find('\0')), longest);
}

} // namespace

AttentionKey requestDigest(const StoredDigest& turn, std::string_view nativeSession, std::string_view request)
{
    // 66 is "a:" and 64 digits. A fixed scope replaces the turn for these, so the same question
    // has the same key in every turn.
    const bool isOurs = request.size() == 66 && request.starts_with("a:");
    const std::string_view scope = isOurs ? "async-question-v1" : asText(turn.bytes());
    return {core::lengthPrefixedDigest({scope, nativeSession, request})};
}

std::string asyncQuestionId(const StoredDigest& digest)
{
    return "a:" + digest.text();
}

bool isBlockingQuestion(const ProviderRecord& record)
{
    Arena arena;
    const auto blocking = isCodexQuestion(record) ? dataMember(record, "isBlocking", arena) : std::nullopt;
    // Only a boolean false lets the turn go on; a missing member or the string "false" counts as
    // blocking.
    return !blocking || blocking->boolean().value_or(true);
}

bool isFollowupQuestion(const ProviderRecord& record)
{
    Arena arena;
    const auto mode = isCodexQuestion(record) ? dataMember(record, "korvoQuestionMode", arena) : std::nullopt;
    return mode && mode->string() == "followup";
}

bool isMalformedRequestError(const ProviderRecord& record)
{
    if (record.controlStatus != ControlStatus::Failed)
        return false;
    Arena arena;
    const auto code = dataMember(record, "code", arena);
    // JSON-RPC's codes for an invalid request and for invalid parameters.
    return code && (code->integer() == -32600 || code->integer() == -32602);
}

void refreshTurnActivity(TurnTracker& tracker)
{
    // A turn in another phase, such as a finished one, must not be revived by a request still
    // pending.
    if (tracker.phase != TurnPhase::Working && tracker.phase != TurnPhase::Waiting)
        return;
    bool waits = tracker.providerWaiting;
    for (std::size_t slot = 0; slot < TurnTracker::slots; ++slot)
        waits |= tracker.pending[slot] && !tracker.nonblocking[slot];
    tracker.phase = waits ? TurnPhase::Waiting : TurnPhase::Working;
}

void fillApprovalOutcome(ProviderRecord& record, const RequestDecision& decision)
{
    record.outcome = decision.outcome;
    if (decision.outcome == RequestOutcome::Denied && decision.reason)
        record.text = decision.reason;
    // Policy comes first and returns early, so `local`, `device` and `answer` are ignored. The
    // space matters: "policy rules" matches, "policy" alone doesn't.
    if (decision.policy.starts_with("policy ")) {
        record.decidedBy = readable(decision.policy, longestDecider);
        record.decidedLocally = false;
        return;
    }
    record.decidedLocally = decision.local;
    if (!decision.local)
        record.decidedBy = readable(decision.device.value_or("another device"), longestDecider);
    if (decision.answer)
        record.answer = readable(*decision.answer, longestAnswer);
}

} // namespace korvo::host
