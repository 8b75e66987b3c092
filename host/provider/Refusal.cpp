#include "host/provider/Refusal.h"

#include "host/provider/Members.h"
#include "host/provider/claude/Words.h"

namespace korvo::host {
namespace {

constexpr std::string_view sentence = "Korvo refused an unsupported provider request.";

bool isRequest(AgentKind provider, const LineHead& head)
{
    using enum LineHead::Field;
    if (provider == AgentKind::Claude)
        return isClaudeControlRequest(head);
    return provider == AgentKind::Acp && head.hasAny(Method) && head.hasAny(Id) && !head.hasAny(Result | ErrorField);
}

bool canBeAnswered(AgentKind provider, const json::Value& id)
{
    if (provider != AgentKind::Claude && id.integer())
        return true;
    return id.string() && checkIdentifier(*id.string());
}

void writeClaudeRefusal(json::Writer& writer, const json::Value& id)
{
    writer.beginObject().member("type", "control_response").key("response").beginObject();
    writer.member("subtype", "error").member("request_id", id).member("error", sentence);
    writer.endObject().endObject();
}

void writeJsonRpcRefusal(json::Writer& writer, const json::Value& id, Error reason)
{
    const int code = reason == Error::UnsupportedProviderVariant ? -32601 : -32602;
    writer.beginObject().member("jsonrpc", "2.0").member("id", id).key("error").beginObject();
    writer.member("code", code).member("message", sentence).endObject().endObject();
}

} // namespace

bool isClaudeControlRequest(const LineHead& head)
{
    using enum LineHead::Field;
    if (head.hasAny(Response | Event | Message | Result | ErrorField) || head.type.empty())
        return false;
    const bool looksLikeOne = !claude::lineType(head.type) && head.hasAny(RequestId) && head.hasAny(Request);
    return head.type == "control_request" || looksLikeOne;
}

Result<std::optional<Translation>> refuseProviderLine(AgentKind provider, const LineHead& head, Error reason,
                                                      std::string_view nativeSession, std::string_view description,
                                                      Arena& arena)
{
    const json::Value& id = provider == AgentKind::Claude ? head.requestId : head.id;
    if (!isRequest(provider, head) || !canBeAnswered(provider, id))
        return std::nullopt;

    std::string reply;
    json::Writer writer(reply);
    if (provider == AgentKind::Claude)
        writeClaudeRefusal(writer, id);
    else
        writeJsonRpcRefusal(writer, id, reason);
    TRY(writer.finish());
    reply += '\n';

    RecordList told(arena);
    TRY(told.add({
        .provider = provider,
        .kind = ProviderRecordKind::Status,
        .sessionId = nativeSession,
        .scope = ProviderRecordScope::Session,
        .name = "provider_request_refused",
        .text = TRY(arena.copy(fmt::format("{} {}. {}", sentence, errorName(reason), description))),
    }));
    return Translation{told.records(), TRY(arena.copy(reply))};
}

} // namespace korvo::host
