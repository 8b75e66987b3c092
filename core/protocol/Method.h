#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace korvo::protocol {

// What a client can ask of the host. The numbers never leave the process; the names are the protocol.
enum class Method : std::uint8_t {
#define KORVO_METHOD(method, name, access, marks) method,
#include "core/protocol/Methods.inc"
#undef KORVO_METHOD
};

inline constexpr std::size_t methodCount = 149;

std::string_view methodName(Method method);
std::optional<Method> methodNamed(std::string_view name);

// Who may call a method is decided by its class and the facts of the connection.
enum class MethodClass : std::uint8_t { View, Control, Admin, Status, Enroll, Receipt, Preview, Agent };
MethodClass methodClass(Method method);

// Changes state under a `command_id`, and has a receipt.
bool isCommand(Method method);

// Reads only, so that a client whose connection broke may ask the same host again. Never a command.
bool isRecoverableRead(Method method);

// On which connection a client should ask, since the host answers those of one connection one after the other: the
// usual one, the one for files, or one of its own, always or only while the usual one is waited for.
enum class MethodLane : std::uint8_t { Usual, Files, Own, Urgent };
MethodLane methodLane(Method method);

// The owner's administration: may be held until the owner has confirmed it.
bool isOwnerAdminMethod(Method method);

// Open to processes that the host can't place, such as those that left an agent's session.
bool isOpenToDetached(Method method);

// Reserved for the owner's own app while that is enforced.
bool needsOwnerApp(Method method);

} // namespace korvo::protocol
