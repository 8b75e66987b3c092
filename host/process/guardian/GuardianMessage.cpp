#include "host/process/guardian/GuardianMessage.h"

#include "base/JsonValue.h"

#include <cerrno>
#include <chrono>
#include <limits>
#include <poll.h>
#include <sys/socket.h>

namespace korvo::host {
namespace {

using Operation = GuardianMessage::Operation;
using Clock = std::chrono::steady_clock;

constexpr std::array<std::string_view, 7> operationNames = {"adopt",       "adopted",   "exited", "signal",
                                                            "unsupported", "challenge", "prove"};
constexpr std::array<std::string_view, 6> actionNames = {"", "interrupt", "stop", "kill", "hangup", "discard"};

constexpr std::string_view magic = "KRVG";
constexpr Byte version = 2;
constexpr std::size_t headerSize = 8;
constexpr std::size_t longestText = 256; // with the zero that ended it once
constexpr std::size_t mostDescriptors = 2;

std::string textOf(const GuardianMessage& message)
{
    std::string text = fmt::format(R"({{"op":"{}","incarnation":"{}","epoch":{})",
                                   operationNames[static_cast<std::size_t>(message.operation)],
                                   message.incarnation.text(), message.epoch);
    switch (message.operation) {
    case Operation::adopt: text += fmt::format(R"(,"daemon_pid":{})", message.daemon); break;
    case Operation::adopted:
        text += fmt::format(R"(,"guardian_pid":{},"provider_pid":{},"kind":"{}")", message.guardian, message.agent,
                            message.isTerminal ? "pty" : "stream");
        break;
    case Operation::exited: text += fmt::format(R"(,"status":{})", message.status); break;
    case Operation::signal:
        text += fmt::format(R"(,"action":"{}")", actionNames[static_cast<std::size_t>(message.action)]);
        break;
    case Operation::unsupported: break;
    case Operation::challenge:
    case Operation::prove:
        text += fmt::format(R"(,"nonce":"{}","proof":"{}")", hexText(message.nonce), hexText(message.proof));
        break;
    }
    return text + '}';
}

bool isValid(const GuardianMessage& message)
{
    if (message.epoch == 0)
        return false;
    switch (message.operation) {
    case Operation::adopt: return message.daemon > 0;
    case Operation::adopted: return message.guardian > 0 && message.agent > 0;
    case Operation::exited: return message.status >= 0 && message.status <= 255;
    case Operation::signal: return message.action != GuardianAction{};
    default: return true;
    }
}

// Finds the members wherever they stand and whatever else there is. Whether they stood as they must shows when the
// message is written again.
class MessageText {
public:
    explicit MessageText(const json::Value& object) : object_(object) {}

    std::string_view text(std::string_view name) const
    {
        const json::Value* member = object_.find(name);
        return member ? member->string().value_or("") : "";
    }
    pid_t id(std::string_view name) const
    {
        const std::uint64_t number = unsignedNumber(name);
        return number <= std::numeric_limits<pid_t>::max() ? static_cast<pid_t>(number) : 0;
    }
    std::uint64_t unsignedNumber(std::string_view name) const
    {
        const json::Value* member = object_.find(name);
        return member ? member->unsignedInteger().value_or(0) : 0;
    }
    template <class Value>
    std::optional<Value> oneOf(std::string_view name, std::span<const std::string_view> names) const
    {
        const auto found = std::ranges::find(names, text(name));
        return found == names.end() ? std::nullopt : std::optional(static_cast<Value>(found - names.begin()));
    }

private:
    const json::Value& object_;
};

Result<GuardianMessage> parseMessage(std::string_view text)
{
    Arena arena;
    const auto object = json::parse(text, arena);
    if (!object)
        return Error::Malformed;
    const MessageText members(*object);
    const auto operation = members.oneOf<Operation>("op", operationNames);
    const auto incarnation = core::IncarnationId::fromHex(members.text("incarnation"));
    if (!operation || !incarnation)
        return Error::Malformed;
    GuardianMessage message{.operation = *operation,
                            .incarnation = *incarnation,
                            .epoch = members.unsignedNumber("epoch"),
                            .daemon = members.id("daemon_pid"),
                            .guardian = members.id("guardian_pid"),
                            .agent = members.id("provider_pid"),
                            .isTerminal = members.text("kind") == "pty",
                            .status = members.id("status"),
                            .action = members.oneOf<GuardianAction>("action", actionNames).value_or(GuardianAction{})};
    (void)readHex(members.text("nonce"), message.nonce).has_value();
    (void)readHex(members.text("proof"), message.proof).has_value();
    if (!isValid(message) || textOf(message) != text)
        return Error::Malformed;
    return message;
}

// Room for the descriptors that travel beside the first bytes.
union Ancillary {
    cmsghdr header;
    std::array<char, CMSG_SPACE(mostDescriptors * sizeof(int))> room;
};

Outcome waitFor(int socket, short event, Clock::time_point deadline)
{
    for (;;) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        pollfd awaited{.fd = socket, .events = event, .revents = 0};
        if (left.count() <= 0)
            return Error::Disconnected;
        if (::poll(&awaited, 1, static_cast<int>(left.count())) > 0)
            return {};
    }
}

// Takes over what came with the first bytes; everything else that can come along is refused.
Outcome takeDescriptors(msghdr& received, std::vector<FileDescriptor>& into)
{
    bool expected = (received.msg_flags & MSG_CTRUNC) == 0;
    for (cmsghdr* part = CMSG_FIRSTHDR(&received); part; part = CMSG_NXTHDR(&received, part)) {
        if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS) {
            expected = false;
            continue;
        }
        for (std::size_t place = 0; place < (part->cmsg_len - CMSG_LEN(0)) / sizeof(int); ++place) {
            int descriptor = -1;
            std::memcpy(&descriptor, CMSG_DATA(part) + place * sizeof(int), sizeof descriptor);
            into.emplace_back(descriptor);
        }
    }
    return expected ? Outcome() : Error::Malformed;
}

Outcome receive(int socket, MutableBytes into, Clock::time_point deadline, std::vector<FileDescriptor>* descriptors)
{
    while (!into.empty()) {
        Ancillary ancillary{};
        iovec part{.iov_base = into.data(), .iov_len = into.size()};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        message.msg_control = &ancillary;
        message.msg_controllen = sizeof ancillary;
        const ssize_t size = ::recvmsg(socket, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
        if (size == 0 || (size < 0 && errno != EAGAIN && errno != EINTR))
            return Error::Disconnected;
        if (size < 0) {
            TRY(waitFor(socket, POLLIN, deadline));
            continue;
        }
        std::vector<FileDescriptor> unexpected;
        TRY(takeDescriptors(message, descriptors ? *descriptors : unexpected));
        if (!unexpected.empty())
            return Error::Malformed;
        descriptors = nullptr;
        into = into.subspan(static_cast<std::size_t>(size));
    }
    return {};
}

} // namespace

Outcome sendGuardianMessage(int socket, const GuardianMessage& message, std::span<const int> descriptors,
                            std::chrono::milliseconds patience)
{
    const std::string text = textOf(message);
    if (!isValid(message) || text.size() >= longestText || descriptors.size() > mostDescriptors)
        return Error::InvalidArgument;
    std::array<Byte, headerSize + longestText> buffer;
    ByteWriter writer(buffer);
    writer.bytes(asBytes(magic));
    writer.bigEndian(version);
    writer.bigEndian(Byte{0});
    writer.bigEndian(static_cast<std::uint16_t>(text.size()));
    writer.bytes(asBytes(text));
    Bytes left = TRY(writer.finish());

    const auto deadline = Clock::now() + patience;
    while (!left.empty()) {
        Ancillary ancillary{};
        iovec part{.iov_base = const_cast<Byte*>(left.data()), .iov_len = left.size()};
        msghdr sent{};
        sent.msg_iov = &part;
        sent.msg_iovlen = 1;
        if (!descriptors.empty()) {
            sent.msg_control = &ancillary;
            sent.msg_controllen = CMSG_SPACE(descriptors.size_bytes());
            ancillary.header = {CMSG_LEN(descriptors.size_bytes()), SOL_SOCKET, SCM_RIGHTS};
            std::memcpy(CMSG_DATA(&ancillary.header), descriptors.data(), descriptors.size_bytes());
        }
        const ssize_t size = ::sendmsg(socket, &sent, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (size == 0 || (size < 0 && errno != EAGAIN && errno != EINTR))
            return Error::Disconnected;
        if (size < 0) {
            TRY(waitFor(socket, POLLOUT, deadline));
            continue;
        }
        descriptors = {};
        left = left.subspan(static_cast<std::size_t>(size));
    }
    return {};
}

Result<GuardianMessage> readGuardianMessage(int socket, std::chrono::milliseconds patience)
{
    const auto deadline = Clock::now() + patience;
    std::array<Byte, headerSize> header;
    std::vector<FileDescriptor> descriptors;
    TRY(receive(socket, header, deadline, &descriptors));
    const std::size_t size = loadBigEndian<std::uint16_t>(&header[6]);
    if (asText(Bytes(header).first(magic.size())) != magic)
        return Error::Malformed;
    if (header[4] != version)
        return Error::UnsupportedVersion;
    if (header[5] != 0 || size == 0 || size > longestText)
        return Error::Malformed;

    std::string text(size, '\0');
    TRY(receive(socket, {reinterpret_cast<Byte*>(text.data()), size}, deadline, nullptr));
    GuardianMessage message = TRY(parseMessage(text));
    if (descriptors.empty() == (message.operation == Operation::adopted))
        return Error::Malformed;
    message.descriptors = std::move(descriptors);
    return message;
}

} // namespace korvo::host
