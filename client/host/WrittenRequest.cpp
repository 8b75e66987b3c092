#include "client/host/WrittenRequest.h"

#include "base/EventLoop.h"
#include "base/JsonWriter.h"
#include "core/Envelope.h"
#include "core/protocol/HostRequest.h"
#include "core/protocol/Sizes.h"

namespace korvo {
namespace {

constexpr std::int64_t usualPatience = seconds(10);
constexpr std::int64_t startPatience = seconds(250); // a worktree's checkout and its hook may take 120 s each

std::int64_t patienceFor(const protocol::HostRequest& request)
{
    using enum protocol::Method;
    const bool isStart = request.op == SessionStart || request.op == SessionResume;
    return (isStart ? startPatience : usualPatience) + milliseconds(request.waitMilliseconds);
}

} // namespace

Bytes WrittenRequest::body() const
{
    return Bytes(envelope).subspan(core::envelopeHeaderLength);
}

Result<WrittenRequest> WrittenRequest::from(const protocol::HostRequest& request, const Uuid& id)
{
    const std::string idText = id.upperText();
    protocol::HostRequest named = request;
    named.id = idText;
    std::string body;
    json::Writer writer(body, {.limit = protocol::largestRequest, .tooLarge = Error::InvalidRequest});
    writeJson(writer, named);
    TRY(writer.finish());

    WrittenRequest written{.method = request.op, .id = id, .envelope = {}, .patience = patienceFor(request), .waits = request.waitMilliseconds > 0};
    written.envelope.resize(core::envelopeHeaderLength + body.size());
    TRY(core::encodeEnvelope({.payload = asBytes(body), .kind = 1, .correlation = {id.value}}, written.envelope));
    return written;
}

Result<WrittenRequest> WrittenRequest::from(const protocol::HostRequest& request)
{
    return from(request, TRY(Uuid::draw(systemRandom())));
}

} // namespace korvo
