#pragma once

#include "client/conversation/PageSaver.h"
#include "client/host/Refusal.h"

#include <limits>

namespace korvo {

class Conversation;
class HostClient;
class HostMessage;
class Subscription;

// Why a session is no longer followed.
struct FollowEnd {
    enum class Reason : std::uint8_t {
        Reached,   // everything that was asked for is saved
        BeganAnew, // this run is over: the session has another one, or is gone
        Refused,
        Failed,    // the connection
        NotSaved,  // this computer's disk
    };

    Reason reason{};
    Refusal refusal = {};
    Error error = Error::Canceled; // of the connection or the disk

    std::string words() const; // for the person; empty when nothing went wrong

    friend bool operator==(const FollowEnd&, const FollowEnd&) = default;
};

// Follows one run of a session at its host. What comes is shown at once and on disk a second later. On the client's
// thread.
class SessionFollower {
public:
    // Without a conversation it only saves.
    SessionFollower(const core::SessionTarget& target, HostClient& host, SavedConversations& saved,
                    Conversation* conversation);

    // Goes on from what is saved. Whatever ends it, what was received is saved first.
    Task<FollowEnd> follow(std::uint64_t through = std::numeric_limits<std::uint64_t>::max());

    // Saves what was received, also when `follow` was given up.
    Task<> finish() { return saver_.finish(); }

private:
    Task<FollowEnd> followPages(std::uint64_t through);
    Result<std::uint64_t> show(Bytes page, std::uint64_t after);

    const core::SessionTarget target_;
    HostClient& host_;
    SavedConversations& saved_;
    Conversation* const conversation_;
    PageSaver saver_;
};

} // namespace korvo
