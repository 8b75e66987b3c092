/*
 * Writes a request as JSON into a finished envelope and keeps beside it what sending needs: the
 * id, the patience and whether the host may wait. The same id stands in the JSON and in the
 * envelope's correlation. A confirmed copy keeps both, so it remains the same request to the host.
 */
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

// With the owner's confirmation it must still be one that hosts take.
constexpr std::size_t longestBody = protocol::largestRequest - 64;

Result<ByteVector> envelopeOf(std::string_view body, const Uuid& id)
{
    ByteVector envelope(core::envelopeHeaderLength + body.size());
    TRY(core::encodeEnvelope({.payload = asBytes(body), .kind = 1, .correlation = {id.value}}, envelope));
    return envelope;
}

// The time the host is asked to wait comes on top: with `waitMilliseconds` at 30'000, a usual
// request has 40 s, a start 280 s.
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

WrittenRequest WrittenRequest::confirmedBy(std::string_view confirmation) const
{
    WrittenRequest confirmed = *this;
    std::string body(asText(this->body()));
    // Drops the closing brace to append a member: `{"a":1}` becomes
    // `{"a":1,"owner_confirmation":"X"}`. That adds 24 bytes and the confirmation, so the 64
    // spared in `longestBody` leave 40 for it.
    body.pop_back();
    body += fmt::format(R"(,"owner_confirmation":"{}"}})", confirmation);
    confirmed.envelope = envelopeOf(body, id).value(); // there's room for it behind any request
    return confirmed;
}

Result<WrittenRequest> WrittenRequest::from(const protocol::HostRequest& request, const Uuid& id)
{
    const std::string idText = id.upperText();
    protocol::HostRequest named = request;
    named.id = idText;
    std::string body;
    json::Writer writer(body, {.limit = longestBody, .tooLarge = Error::InvalidRequest});
    writeJson(writer, named);
    TRY(writer.finish());
    return WrittenRequest{.method = request.op,
                          .id = id,
                          .envelope = TRY(envelopeOf(body, id)),
                          .patience = patienceFor(request),
                          .waits = request.waitMilliseconds > 0};
}

// Each call draws a new id. To send the same request again, keep the written one.
Result<WrittenRequest> WrittenRequest::from(const protocol::HostRequest& request)
{
    return from(request, TRY(Uuid::draw(systemRandom())));
}

} // namespace korvo
