/*
 * Writes the hello request with the version ranges of this client and judges the host's reply to
 * it. The request is built in a local buffer and copied out; the reply is parsed into the caller's
 * scratch memory and then checked member by member. The checks keep two failures apart: a host
 * with other versions is incompatible, a reply that can't be understood is malformed.
 */
#include "core/decisions/HelloRules.h"

#include "base/Text.h"
#include "core/CallFrame.h"

namespace korvo::core {
namespace {

constexpr std::size_t longestId = 64;
constexpr std::size_t longestReply = 32'768;
constexpr std::int64_t largestRequest = 2'097'152;

// A value that isn't an integer counts as out of range, so a wrong type gets the same answer as a
// wrong number. That goes for 1.0 too.
bool isBetween(const json::Value& value, std::int64_t least, std::int64_t most)
{
    const auto number = value.integer();
    return number && *number >= least && *number <= most;
}

void writeRange(json::Writer& to, std::string_view name, std::int64_t least, std::int64_t most)
{
    to.key(name).beginObject().member("min", least).member("max", most).endObject();
}

} // namespace

void writeHelloRequest(json::Writer& to, std::string_view id)
{
    to.beginObject().member("id", id).member("op", "hello").key("compatibility").beginObject();
    writeRange(to, "protocol", protocolVersion, protocolVersion);
    writeRange(to, "terminal_frames", oldestTerminalFrames, newestTerminalFrames);
    to.key("required").beginArray().endArray().endObject().endObject();
}

Outcome checkHelloReply(const json::Value& reply)
{
    // Judged before `negotiated` is looked at: a protocol of 2 is unsupported even if `negotiated`
    // is nonsense. Absent or null is accepted.
    const json::Value* protocol = reply.find("protocol");
    if (protocol != nullptr && !protocol->isNull() && !isBetween(*protocol, protocolVersion, protocolVersion))
        return Error::UnsupportedVersion;
    const json::Value* negotiated = reply.find("negotiated");
    if (negotiated == nullptr || negotiated->isNull())
        return {};

    // The `||` stops at the first mismatch, so a protocol of 2 is reported as unsupported even
    // when `encoding` is missing.
    if (!isBetween(TRY(requiredMember(*negotiated, "protocol")), protocolVersion, protocolVersion) ||
        TRY(requiredStringMember(*negotiated, "encoding")) != "json_control_binary_terminal")
        return Error::UnsupportedVersion;
    // Both are fetched before either is compared. A missing `envelope_version` is therefore
    // malformed even when the terminal frame version is 7.
    const json::Value terminalFrames = TRY(requiredMember(*negotiated, "terminal_frame_version"));
    const json::Value envelope = TRY(requiredMember(*negotiated, "envelope_version"));
    if (!isBetween(terminalFrames, oldestTerminalFrames, newestTerminalFrames) || !isBetween(envelope, 1, 1))
        return Error::UnsupportedVersion;
    // A size isn't a version, so a bad one makes the reply malformed and not incompatible.
    if (!isBetween(TRY(requiredMember(*negotiated, "max_request_bytes")), 1, largestRequest))
        return Error::InvalidResponse;
    return {};
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_hello_request(const uint8_t* id, size_t id_length, uint8_t* output, size_t capacity, size_t* written)
{
    const std::string_view text = asText({id, id_length});
    // `isUtf8` reads the bytes, so it comes last, after the memory and the length have been
    // checked.
    if (!areSeparate({{output, capacity}, memoryOf(written)}, {{id, id_length}}) || text.empty() ||
        text.size() > longestId || !isUtf8(text))
        return KORVO_INVALID_ARGUMENT;
    // Room for an identifier of which every byte is escaped.
    std::array<Byte, 2'048> request;
    json::Writer writer(request);
    writeHelloRequest(writer, text);
    const auto finished = writer.finish();
    if (!finished)
        return KORVO_TOO_SHORT;
    return statusOf(copyOut(asBytes(*finished), {output, capacity}, *written));
}

korvo_status korvo_hello_validate(const uint8_t* reply, size_t length, uint8_t* scratch, size_t scratch_length)
{
    // Parsing writes to the scratch memory while the reply is still being read, so the two must
    // not overlap.
    if (!areSeparate({{scratch, scratch_length}}, {{reply, length}}) || length > longestReply)
        return KORVO_INVALID_ARGUMENT;
    static constexpr StatusRule incompatible{Error::UnsupportedVersion, KORVO_INCOMPATIBLE};
    // Errors other than `UnsupportedVersion` become `KORVO_MALFORMED`, and that includes scratch
    // memory that runs out.
    return answer({{&incompatible, 1}, KORVO_MALFORMED}, [&]() -> Outcome {
        Arena arena({scratch, scratch_length});
        return checkHelloReply(TRY(readJsonObject(asText({reply, length}), arena)));
    });
}
