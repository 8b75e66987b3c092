#pragma once

#include "host/request/Command.h"

#include <functional>

namespace korvo {
class Store;
}

namespace korvo::host {

// A command as the store keeps it. Its texts lie in the arena that it was read into.
struct StoredCommand {
    CommandDigest digest{};
    std::string_view session; // with `incarnation`: whom it was for; empty for what concerns the whole host
    std::string_view incarnation;
    std::string_view op;
    std::string_view state; // see CommandState
    std::int64_t bytesWritten = 0;
    std::string_view correlation;
    std::string_view asset;

    bool isPending() const { return state == "pending"; }
};

Result<std::optional<StoredCommand>> findCommand(Store& store, std::string_view id, Arena& arena);

// How every command is served: sent again, by whomever and however often, it isn't run again but gets the receipt of
// the first time. What it does and its receipt are stored together or not at all.
//
//     Result<Answer> pauseHost(Call& call, CommandJournal& commands)
//     {
//         return commands.run(call, [&](Store& store) { return writeMetaText(store, "computer_paused", …); });
//     }
class CommandJournal {
public:
    // Both outlive the journal.
    CommandJournal(Store& store, const HostId& host) : store_(store), host_(host) {}

    // Changes the store and nothing else, in the command's own transaction. An error undoes it and leaves the id free.
    using Effect = std::function<Outcome(Store& store)>;
    Result<Answer> run(Call& call, const Effect& effect);

    // For commands whose effect follows later: either the receipt of an earlier try, or the row to insert, whose
    // session is the caller's to fill in. From then on a refusal tells the client that nothing was done, until
    // `call.dispatched` is set again. `MissingCommandID`, `InvalidCommandID`, `CommandConflict` when the id belongs to
    // another command.
    struct Begun {
        std::optional<Answer> receipt;
        NewCommand command;
    };
    Result<Begun> begin(Call& call);

    // What became of a command, as a reply to `call`; none for one that isn't known.
    Result<std::optional<Answer>> receipt(const Call& call, std::string_view command);

private:
    Store& store_;
    const HostId& host_;
};

} // namespace korvo::host
