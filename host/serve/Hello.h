#pragma once

#include "host/request/Call.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace korvo::protocol {
struct Compatibility;
}

namespace korvo::host {

// What client and host have agreed upon.
struct Negotiated {
    std::uint16_t terminalFrameVersion;
};

// The first failure decides: `InvalidNegotiation`, `HostUpgradeRequired`, `TerminalHostUpgradeRequired`,
// `TerminalClientUpgradeRequired` or `RequiredCapabilityUnavailable`. Without an offer the client is an old one.
Result<Negotiated> negotiateHello(const Compatibility* offer, std::span<const std::string_view> capabilities);

// What the host tells everyone who says hello.
struct HostGreeting {
    std::string host; // its identifier
    std::string name;
    std::optional<std::int64_t> resetAt;  // when a pause ends by itself
    std::optional<std::string> replaces;  // the host whose place this one took
};

// The capabilities whose whole road works, in the order in which clients are told of them.
std::span<const std::string_view> hostCapabilities();

Result<Answer> replyHello(Call& call, const HostGreeting& greeting);

} // namespace korvo::host
