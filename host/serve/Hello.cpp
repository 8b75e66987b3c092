/*
 * Settles what a client and this host can speak with each other and writes the answer to the
 * greeting. The client's offer is checked step by step, each failure with an error that says which
 * side is too old or what is missing, and only an offer that passes gets a reply with the agreed
 * frame version and the host's capabilities.
 */
#include "host/serve/Hello.h"

#include "core/Envelope.h"
#include "core/decisions/HelloRules.h"
#include "core/protocol/HelloReply.h"
#include "core/protocol/HostRequest.h"
#include "host/platform/Release.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"

#include <algorithm>
#include <array>

namespace korvo::host {
namespace {

constexpr std::uint16_t protocolVersion = core::protocolVersion;
constexpr std::uint16_t oldestTerminalFrames = core::oldestTerminalFrames;
constexpr std::uint16_t newestTerminalFrames = core::newestTerminalFrames;
constexpr std::size_t mostRequired = 32;
constexpr std::size_t longestCapability = 64;

// In the order of the protocol's whole list, of which a host offers what it can do from end to end.
constexpr auto capabilities = std::to_array<std::string_view>({
    "session_list_seek_v1",
    "session_event_pages_v1",
    "attention_bootstrap_v1",
    "fleet_heads_v1",
    "sync_binary_v1",
    "durable_receipts",
    "session_history",
    "stream_v1",
    "session_stop",
    "subscriptions",
    "envelope_v1",
    "claude_stream_json",
    "structured_events",
    "attention_outbox",
    "session_resume",
    "receipt_wait",
    "attention_scope",
    "provider_settings_v1",
    "acp_configuration_v1",
    "provider_models_v1",
    "overview_pages_v1",
    "compatibility_v1",
    "api_discovery_v1",
    "session_runs_v1",
    "session_origin_v1",
});

// Services that need a relay.
constexpr auto unavailable = std::to_array<std::string_view>({"relay", "push", "voice"});

bool contains(std::span<const std::string_view> names, std::string_view name)
{
    return std::ranges::find(names, name) != names.end();
}

// Versions count from 1: {2, 2} is a range, {0, 3} and {3, 2} are not.
bool isRange(const VersionRange& range)
{
    return range.minimum >= 1 && range.minimum <= range.maximum;
}

// The first name at fault decides the error. Each name is compared with those before it, so in {a,
// b, a} the third is refused as a repeat, even if the host offers it. The caller limits the number
// of names, which keeps this search short.
Outcome checkRequired(std::span<const std::string_view> required, std::span<const std::string_view> offered)
{
    for (std::size_t index = 0; index < required.size(); ++index) {
        const std::string_view name = required[index];
        if (name.empty() || name.size() > longestCapability || contains(required.first(index), name))
            return Error::InvalidNegotiation;
        if (!contains(offered, name))
            return Error::RequiredCapabilityUnavailable;
    }
    return {};
}

} // namespace

std::span<const std::string_view> hostCapabilities()
{
    return capabilities;
}

Result<Negotiated> negotiateHello(const Compatibility* offer, std::span<const std::string_view> offered)
{
    // Stands in for a client that sends no offer: protocol 1, terminal frames 4, and nothing
    // required.
    const Compatibility old{.protocol = {1, 1}, .terminalFrames = {4, 4}, .capabilities = {}};
    const Compatibility& wanted = offer ? *offer : old;
    // Malformed offers are refused before versions are compared, so that no client is told to
    // upgrade because of a range that makes no sense.
    if (!isRange(wanted.protocol) || wanted.capabilities.size() > mostRequired)
        return Error::InvalidNegotiation;
    if (wanted.protocol.minimum > protocolVersion)
        return Error::HostUpgradeRequired;
    if (!isRange(wanted.terminalFrames))
        return Error::InvalidNegotiation;
    if (wanted.terminalFrames.minimum > newestTerminalFrames)
        return Error::TerminalHostUpgradeRequired;
    if (wanted.terminalFrames.maximum < oldestTerminalFrames)
        return Error::TerminalClientUpgradeRequired;
    TRY(checkRequired(wanted.capabilities, offered));
    // The checks above make this version fit both sides: the client's maximum isn't below the
    // host's oldest, nor the host's newest below the client's minimum. If the client took 4 to 9
    // and the host's newest were 6, it would be 6.
    return Negotiated{.terminalFrameVersion = std::min(wanted.terminalFrames.maximum, newestTerminalFrames)};
}

Result<Answer> replyHello(Call& call, const HostGreeting& greeting)
{
    const auto& offer = call.request.compatibility;
    // An error leaves here, before any of the reply is written, and the dispatcher turns it into a
    // refusal.
    const Negotiated agreed = TRY(negotiateHello(offer ? &*offer : nullptr, capabilities));
    return Reply(call)
        .members(HelloReply{.negotiated = {.terminalFrameVersion = agreed.terminalFrameVersion},
                            .now = call.now.seconds(),
                            .host = greeting.host,
                            .name = greeting.name,
                            .version = hostVersion,
                            .build = hostBuild,
                            .release = releaseProtocol,
                            .resetAt = greeting.resetAt,
                            .replaces = greeting.replaces,
                            .capabilities = capabilities,
                            .unavailable = unavailable})
        .finish();
}

} // namespace korvo::host
