#include "host/provider/Refusal.h"

#include "host/provider/AgentLine.h"
#include "host/provider/AgentProtocol.h"

namespace korvo::host {
namespace {

constexpr std::string_view sentence = "Korvo refused an unsupported provider request.";

} // namespace

Result<std::optional<Translation>> refuseProviderLine(const AgentProtocol& agent, const LineHead& head, Error reason,
                                                      std::string_view nativeSession, std::string_view description,
                                                      Arena& arena)
{
    const json::Value* const id = agent.requestId(head);
    if (!id || (id->string() && !checkIdentifier(*id->string())))
        return std::nullopt;
    const std::string reply =
        TRY(writeSentLine([&](json::Writer& writer) { agent.writeRefusal(writer, *id, reason, sentence); }));

    RecordList told(arena);
    TRY(told.add({
        .provider = agent.kind,
        .kind = ProviderRecordKind::Status,
        .sessionId = nativeSession,
        .scope = ProviderRecordScope::Session,
        .name = "provider_request_refused",
        .text = TRY(arena.copy(fmt::format("{} {}. {}", sentence, errorName(reason), description))),
    }));
    return Translation{told.records(), TRY(arena.copy(reply))};
}

const json::Value* jsonRpcRequestId(const LineHead& head)
{
    using enum LineHead::Field;
    const bool isRequest = head.hasAny(Method) && head.hasAny(Id) && !head.hasAny(LineHead::Result | ErrorField);
    return isRequest && (head.id.integer() || head.id.string()) ? &head.id : nullptr;
}

void writeJsonRpcRefusal(json::Writer& writer, const json::Value& id, Error reason, std::string_view text)
{
    const int code = reason == Error::UnsupportedProviderVariant ? -32601 : -32602;
    writer.member("id", id).key("error").beginObject().member("code", code).member("message", text).endObject();
}

} // namespace korvo::host
