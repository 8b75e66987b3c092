#pragma once

#include "client/host/HostClient.h"
#include "client/journal/Commands.h"
#include "client/store/AppDatabase.h"
#include "core/protocol/Receipt.h"

namespace korvo {

// A command's way besides the request itself.
struct CommandWish {
    Uuid id;                      // chosen by whoever wants it: what is sent again under it is the same command
    std::uint64_t total = 0;      // bytes that a terminal gets
    std::optional<ByteVector> digest = {}; // of more than the request, such as a message's files
    bool isAgain = false;         // the host has no record of it (`lookUp`), and the person wants it sent once more

    // A step of the transaction that writes the command down, such as claiming the draft that it carries. Its error
    // undoes both, and nothing is sent.
    std::function<Outcome(Store& store, const SavedCommand& command)> along = {};
};

// Tells a host to change something. The command is written down before its first byte leaves, and what became of it as
// soon as that is known. It goes on to its end, also when nobody waits any more, and is never sent again by itself.
//
//     const auto sent = co_await commands.send({.op = Method::SessionMessage, .target = …, .data = text}, {.id = id});
//     if (!sent.reply)
//         show(sent.reply.refusal().words());
//
// The task ends with an error when there is no answer. Then the saved command is `Failed` if not all of it had left,
// and else `Uncertain`, until `lookUp` finds out.
class HostCommands {
public:
    HostCommands(HostClient& host, AppDatabase& database) : host_(host), database_(database) {} // both outlive it

    struct Sent {
        SavedCommand command; // as it is saved
        HostReply<protocol::Receipt> reply;
    };
    Task<Sent> send(const protocol::HostRequest& request, CommandWish wish); // `AlreadySent`, `WrongTarget`

    // What a person writes to an agent or types into a terminal, each in the way that its session takes it.
    struct Message {
        core::SessionTarget target;
        std::string text;
        std::optional<protocol::DeliveryTiming> deliver = {}; // none: now, or refused while the agent is at work
    };
    Task<Sent> sendMessage(Message message, CommandWish wish);

    // Asks the host what became of a command that is uncertain. Unknown to the host, it stays so: it may not have come
    // yet.
    struct Found {
        SavedCommand command;
        bool isKnown = false;
    };
    Task<Found> lookUp(SavedCommand command);

private:
    HostClient& host_;
    AppDatabase& database_;
};

} // namespace korvo
