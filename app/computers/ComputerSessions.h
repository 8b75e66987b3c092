#pragma once

#include "client/host/HostClient.h"
#include "client/observe/Property.h"
#include "services/sessions/SessionEntry.h"

namespace korvo {

// The sessions of one computer, and what waits there for the person. It follows the host for as long as it lives, and begins
// again by itself; what was known stays on the screen meanwhile.
class ComputerSessions {
public:
    ComputerSessions(HostClient& host, std::string name);

    Property<std::vector<SessionEntryPointer>, ComputerSessions> sessions; // newest first
    Property<bool, ComputerSessions> isLive;    // the host answers; a drop of less than two seconds isn't told
    Property<bool, ComputerSessions> hasListed; // it has, since the app began
    Property<std::string, ComputerSessions> trouble; // why it doesn't answer, in words
    Property<bool, ComputerSessions> isAbsent;       // nobody listens there at all
    Property<bool, ComputerSessions> isStrange;      // it doesn't take this app for its owner's

    void tryAgain(); // now, without waiting for the next time

private:
    using Row = std::shared_ptr<const protocol::SessionRow>;

    Task<> run();
    Task<> follow();
    Task<> readSessions();
    Result<void> refused(const Refusal& refusal);
    void lost(Error why);
    void show();

    HostClient& host_;
    const std::string name_;
    std::vector<Row> rows_;
    std::vector<protocol::AttentionItem> open_;
    Refusal refusal_; // of the host, when that is why it isn't followed any more
    std::chrono::nanoseconds pause_{};
    Tasks following_;
    Tasks grace_; // before a drop is told
};

} // namespace korvo
