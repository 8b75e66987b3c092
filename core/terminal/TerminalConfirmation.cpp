/*
 * Computes one SHA-256 digest over a version label, the controller, the host, the session, the
 * screen, a counter and three texts. The order, the labels and the number format all shape the
 * digest, so a change to one of them makes earlier digests differ.
 */
#include "core/terminal/TerminalConfirmation.h"

#include "base/Hash.h"

namespace korvo::core {
namespace {

using namespace std::string_view_literals;

// Indexed by the kind's number, so the order must be that of the enumeration. The suffix sv keeps
// the final zero byte: "local" adds 6 bytes.
constexpr std::string_view controllerNames[] = {"local\0"sv, "remote\0"sv, "pending\0"sv, "agent\0"sv, "refused\0"sv};
// In the order of TerminalScreen, which is the index here.
constexpr std::string_view screenNames[] = {"primary", "alternate", "unknown"};

void addNumber(Sha256& hash, std::uint64_t number)
{
    // A fixed byte order gives the same digest on every machine.
    std::array<Byte, 8> bytes;
    storeLittleEndian(bytes.data(), number);
    hash.add(bytes);
}

} // namespace

std::array<Byte, 32> terminalConfirmDigest(const TerminalController& controller, Bytes host, Bytes session,
                                           TerminalScreen screen, std::uint64_t counter, std::string_view first,
                                           std::string_view second, std::string_view third)
{
    using Kind = TerminalController::Kind;
    Sha256 hash;
    hash.add("korvo-terminal-confirm-v1\0"sv);
    hash.add(controllerNames[static_cast<std::size_t>(controller.kind)]);
    // Keys are added only for the kinds that have them, so a leftover key of a local controller
    // changes nothing.
    if (controller.kind == Kind::Remote || controller.kind == Kind::Agent)
        hash.add(controller.key);
    if (controller.kind == Kind::Agent)
        hash.add(controller.agentKey);
    hash.add(host);
    hash.add(session);
    hash.add(screenNames[static_cast<std::size_t>(screen)]);
    addNumber(hash, counter);
    for (const std::string_view text : {first, second, third}) {
        // The length goes first, so "ab", "c" and "a", "bc" give different digests.
        addNumber(hash, text.size());
        hash.add(text);
    }
    return hash.finish();
}

} // namespace korvo::core
