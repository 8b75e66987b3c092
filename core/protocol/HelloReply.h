#pragma once

#include "core/Envelope.h"
#include "core/decisions/HelloRules.h"
#include "core/protocol/ClientMembers.h"
#include "core/protocol/Sizes.h"

namespace korvo::protocol {

// What client and host have agreed upon, and what the host takes.
struct Negotiation {
    std::uint16_t protocol = core::protocolVersion;
    VersionRange supported{core::protocolVersion, core::protocolVersion};
    std::uint8_t envelopeVersion = 1;
    std::uint16_t terminalFrameVersion = core::newestTerminalFrames;
    std::string_view encoding = "json_control_binary_terminal";
    std::size_t largestRequest = protocol::largestRequest;
    std::size_t largestEnvelope = core::maximumEnvelopePayload;
    std::uint16_t terminalColumns = 500;
    std::uint16_t terminalRows = 300;
};

constexpr auto members(Record<Negotiation>)
{
    return record(required("protocol", &Negotiation::protocol), required("supported", &Negotiation::supported),
                  required("envelope_version", &Negotiation::envelopeVersion),
                  required("terminal_frame_version", &Negotiation::terminalFrameVersion),
                  required("encoding", &Negotiation::encoding),
                  required("max_request_bytes", &Negotiation::largestRequest),
                  required("max_envelope_bytes", &Negotiation::largestEnvelope),
                  required("max_terminal_columns", &Negotiation::terminalColumns),
                  required("max_terminal_rows", &Negotiation::terminalRows));
}

// What the host tells everyone who says hello.
struct HelloReply {
    std::uint16_t protocol = core::protocolVersion;
    Negotiation negotiated;
    std::int64_t now = 0; // seconds since 1970
    std::string_view host; // its identifier
    std::string_view name;
    std::string_view version;
    std::uint32_t build = 0;
    std::uint32_t release = 0;
    std::optional<std::int64_t> resetAt; // when a pause ends by itself
    std::optional<std::string_view> replaces; // the host whose place this one took
    std::span<const std::string_view> capabilities;
    std::span<const std::string_view> unavailable;
};

constexpr auto members(Record<HelloReply>)
{
    return record(required("protocol", &HelloReply::protocol), required("negotiated", &HelloReply::negotiated),
                  required("now", &HelloReply::now), required("host", &HelloReply::host),
                  required("host_name", &HelloReply::name), required("version", &HelloReply::version),
                  required("host_build", &HelloReply::build), required("release_protocol", &HelloReply::release),
                  optional("reset_at", &HelloReply::resetAt), optional("replaces", &HelloReply::replaces),
                  required("capabilities", &HelloReply::capabilities),
                  required("unavailable", &HelloReply::unavailable));
}

} // namespace korvo::protocol
