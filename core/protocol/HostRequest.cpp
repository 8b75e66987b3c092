#include "base/JsonRecord.h"
#include "core/protocol/HostRequestMembers.h"
#include "core/protocol/Sizes.h"

namespace korvo::protocol {

Result<core::SessionTarget> SessionReference::target() const
{
    return core::SessionTarget{TRY(HostId::fromHex(host)), TRY(SessionId::fromHex(session)),
                               TRY(core::IncarnationId::fromHex(incarnation))};
}

bool RequestedProvider::isKind() const
{
    return id == nameOf(kind);
}

Outcome readJson(const json::Input& input, BodyLength& into)
{
    const json::Number number = TRY(input.reader.number());
    if (!number.whole || number.text.starts_with('-'))
        return Error::UnexpectedToken;
    const auto [end, error] = std::from_chars(number.text.begin(), number.text.end(), into.bytes);
    return error == std::errc() ? Outcome() : Error::Overflow;
}

void writeJson(json::Writer& writer, BodyLength length)
{
    writer.value(length.bytes);
}

Outcome readJson(const json::Input& input, RequestedProvider& into)
{
    json::Reader ahead = input.reader; // a string that names no kind is read a second time, as an id
    const Outcome kind = json::readJson(json::Input{ahead, input.fault, input.accept}, into.kind);
    if (kind) {
        TRY(input.reader.skip());
        into.id = nameOf(into.kind);
        return {};
    }
    if (kind.error() != Error::InvalidEnumTag || TRY(input.reader.peek()) != json::Token::String)
        return kind;
    into = {.id = TRY(input.reader.string())};
    return {};
}

void writeJson(json::Writer& writer, const RequestedProvider& provider)
{
    writer.value(provider.id);
}

void writeJson(json::Writer& writer, const HostRequest& request)
{
    json::writeJson<HostRequest>(writer, request);
}

Result<std::string_view> canonicalText(const HostRequest& request, Arena& arena)
{
    HostRequest command = request;
    command.id = "";
    return stringifyJsonLimited(arena, command, {}, largestReply);
}

} // namespace korvo::protocol
