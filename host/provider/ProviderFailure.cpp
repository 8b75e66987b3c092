/*
 * Turns an error over an agent's output into a ProviderFailure, and that into a log line and a
 * final record. describeFailedLine takes the class, size and shape from the refused line; the
 * stage, binding and relation keep their defaults there. providerFailureLine writes the failure as
 * one JSON line and shortens the shape until it fits. providerStopRecord picks a name and a
 * sentence for people, where the first matching cause wins.
 */
#include "host/provider/ProviderFailure.h"

#include "base/Text.h"

namespace korvo::host {
namespace {

// Counts the line feed that logLine appends.
constexpr std::size_t longestLogLine = 1024;
constexpr std::size_t longestSentence = 1024;

FailedRecord recordOf(const LineHead& head)
{
    using enum LineHead::Field;
    if (head.type == "assistant")
        return FailedRecord::ClaudeAssistant;
    if (head.type == "result")
        return FailedRecord::ClaudeResult;
    if (head.type == "stream_event")
        return FailedRecord::ClaudeStream;
    // A method with an id is a request, while a method without an id matches nothing here and
    // stays Unknown. This comes before the response check, so a line with a method, an id and a
    // result counts as a request.
    if (head.type == "control_request" || (head.hasAny(Method) && head.hasAny(Id)))
        return FailedRecord::Request;
    if (head.type == "control_response" || (head.hasAny(Id) && head.hasAny(Result | ErrorField)))
        return FailedRecord::Response;
    return FailedRecord::Unknown;
}

std::string_view profileOf(AgentKind provider)
{
    switch (provider) {
    // There is no default, so a compiler that warns of unhandled enumerators can point out a kind
    // added later.
    case AgentKind::Claude: return "claude-code-stream-json";
    case AgentKind::Acp: return "acp-v1";
    case AgentKind::Codex: return "codex-app-server-stdio";
    case AgentKind::OpenCode: return "opencode-reviewed";
    case AgentKind::Terminal: break;
    }
    return "none";
}

// The shape is passed beside the failure so that providerFailureLine can write the same line again
// with less of it.
std::string logLine(const ProviderFailure& failure, const FailureContext& context, std::string_view shape)
{
    std::string line;
    json::Writer writer(line);
    writer.beginObject().member("event", "provider_protocol_failure").member("provider", context.provider);
    writer.member("profile", profileOf(context.provider)).member("turn_phase", context.phase);
    writer.member("correlation", context.correlation).member("sequence", context.sequence);
    writer.member("stage", failure.stage).member("reason", failure.reason).member("record", failure.record);
    writer.member("metadata", failure.metadata).member("binding", failure.binding);
    writer.member("relation", failure.relation).member("size_bucket", failure.sizeClass);
    writer.member("decoder_error", failure.error).member("shape", shape);
    writer.member("action", "terminate_owned_process").endObject();
    // A writer that fails gives an empty string rather than half an object. That also ends the
    // loop in providerFailureLine, since its size is 0.
    return writer.finish() ? line + '\n' : std::string();
}

// The name is a view of a literal in every return below and outlives the call. The text is owned,
// since some sentences are formatted.
struct StopReason {
    std::string_view name;
    std::string text;
};

// The order of the checks is the order of precedence: a sub-agent limit is told even when the
// output is closed too, and a closed output hides a line limit.
StopReason stopReason(const ProviderFailure& failure, const FailureContext& context)
{
    const std::string_view unreviewed = context.isNewer ? "provider_unqualified_stop" : "protocol_error";
    // Compared by the error's name, because classifyProviderError puts this error under Other,
    // where the reason can't tell it apart.
    if (failure.error == errorName(Error::ProviderSubagentLimit))
        return {"provider_subagent_limit",
                "This session started more sub-agents than Korvo can track at once. Korvo stopped the session so that "
                "none works outside its approvals and budget."};
    if (failure.reason == FailureReason::Capacity)
        return {"account_capacity_denied",
                "The selected provider account reported no included capacity. The pending prompt was not sent."};
    if (!failure.said.empty())
        return {"provider_refused", failure.said};
    if (context.isClosed)
        return {"protocol_closed",
                "The provider closed its conversation connection but did not exit. Its processes were stopped."};
    // The reason Limit also covers the identity and event limits, for which a sentence about one
    // long line would be untrue, so the error is checked as well.
    if (failure.reason == FailureReason::Limit && failure.error == errorName(Error::ProviderLineLimit))
        return {unreviewed, fmt::format("The agent sent one line of output larger than Korvo reads: {} bytes of it had "
                                        "arrived and the limit is 1048576 bytes. Korvo stopped the session; nothing "
                                        "from that line was saved.",
                                        failure.arrivedBytes)};
    // The one sentence that includes the shape. A line that couldn't be parsed has none, and the
    // text then ends after the error's name.
    if (context.isNewer)
        return {unreviewed, fmt::format("This agent version is newer than the one Korvo reviewed. Korvo stopped the "
                                        "session during {} ({}, {}). {}",
                                        nameOf(failure.stage), nameOf(failure.record), failure.error, failure.shape)};
    return {unreviewed, "The provider returned an unsupported or incomplete response."};
}

} // namespace

FailureReason classifyProviderError(Error error)
{
    switch (error) {
    case Error::SyntaxError:
    case Error::InvalidIdentifier:
    case Error::InvalidProviderMessage:
    case Error::InvalidProviderField: return FailureReason::Malformed;
    case Error::MissingProviderField:
    case Error::MissingProviderIdentity:
    case Error::MissingProviderSession: return FailureReason::MissingField;
    case Error::UnexpectedProviderResponse:
    case Error::UnsupportedProviderVariant: return FailureReason::Unsupported;
    case Error::ProviderSessionMismatch: return FailureReason::WrongSession;
    case Error::ProviderTurnMismatch:
    case Error::NoActiveTurn: return FailureReason::WrongTurn;
    case Error::ProviderContentConflict:
    case Error::ToolOutcomeConflict: return FailureReason::WrongContent;
    case Error::InvalidProviderStreamOrder:
    case Error::IncompleteProviderStream: return FailureReason::Incomplete;
    case Error::ProviderLineLimit:
    case Error::ProviderIdentityLimit:
    case Error::ProviderEventLimit: return FailureReason::Limit;
    // Errors without a class of their own end here, so a new one is logged as "other" until it
    // gets a case.
    default: return FailureReason::Other;
    }
}

ProviderFailure describeFailedLine(Error error, std::string_view line)
{
    ProviderFailure failure{.reason = classifyProviderError(error)};
    failure.error = errorName(error);
    failure.sizeClass = lineSizeClass(line.size());
    failure.arrivedBytes = line.size();
    // The arena ends with this function. What is kept from the parsed line is an enum value and a
    // string that the failure owns, so nothing points into it afterwards.
    Arena arena;
    if (const auto parsed = readJsonObject(line, arena)) {
        failure.record = recordOf(LineHead::of(*parsed));
        failure.shape = describeProviderLine(*parsed);
    }
    return failure;
}

std::string providerFailureLine(const ProviderFailure& failure, const FailureContext& context)
{
    std::string_view shape = failure.shape;
    std::string line = logLine(failure, context, shape);
    while (line.size() > longestLogLine && !shape.empty()) {
        // Cuts as many bytes from the shape as the line has too many: at 1,100 bytes, 76 go.
        // Taking the smaller of the two sizes keeps the subtraction from wrapping when the shape
        // is shorter than the excess. At least one byte goes each round, so the loop ends.
        shape = utf8Prefix(shape, shape.size() - std::min(shape.size(), line.size() - longestLogLine));
        line = logLine(failure, context, shape);
    }
    return line;
}

Result<ProviderRecord> providerStopRecord(const ProviderFailure& failure, const FailureContext& context, Arena& arena)
{
    const StopReason reason = stopReason(failure, context);
    // The sentence belongs to the local `reason`, so it must be copied into the arena to outlive
    // this call; a failed copy is returned as the error. The cut falls between characters, which
    // matters for an agent's own words and for shapes.
    return ProviderRecord{.provider = context.provider,
                          .kind = ProviderRecordKind::Status,
                          .sessionId = context.nativeSession,
                          .phase = TurnPhase::Failed,
                          .name = reason.name,
                          .text = TRY(arena.copy(utf8Prefix(reason.text, longestSentence)))};
}

} // namespace korvo::host
