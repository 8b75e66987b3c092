#pragma once

#include "client/conversation/OpenConversation.h"
#include "core/decisions/Residency.h"

namespace korvo {

// All conversations in memory. Whoever shows one holds a handle, and as long as there is one it stays. The last three
// that were closed stay too, so that they open again at once, unless memory is short. On the window's thread; what
// feeds them is on the client's, which must end before the saved conversations go.
class OpenConversations {
public:
    using Handle = std::shared_ptr<OpenConversation>;

    OpenConversations(Loop& client, SavedConversations& saved);
    ~OpenConversations();
    OpenConversations(const OpenConversations&) = delete;

    // `ConversationLimit` when four others are held, `Closed` after `closeAll`.
    Result<Handle> open(const core::SessionTarget& target);

    // Of those that nobody holds.
    void dropWarm();

    // Before the app ends: nothing opens any more, and what was received is saved.
    Task<> finish();

    // For good, when the saved data goes. Handles that are still there show nothing any more.
    void closeAll();

    core::Residency::Counts counts() const { return residency_.counts(); }

private:
    struct Entry {
        std::shared_ptr<OpenConversation> conversation;
        int handles = 0;
    };

    Entry& entryFor(const core::SessionTarget& target);
    void release(const core::SessionTarget& target, const core::Residency::Lease& lease);
    void forget(const core::Residency::Plan& plan);
    Task<> settle(std::shared_ptr<OpenConversation> conversation);
    Task<> watchMemory();

    Loop& client_;
    SavedConversations& saved_;
    core::Residency residency_{core::Residency::desktop};
    std::vector<Entry> entries_;
    bool isClosed_ = false;
    bool isWatchingMemory_ = false;
    int settling_ = 0;
    std::optional<Answer<void>> finishing_; // waits for them
    const std::shared_ptr<OpenConversations*> self_ = std::make_shared<OpenConversations*>(this);
    Tasks tasks_;
};

// Why one can't be opened, for the person.
std::string openingText(Error error);

// By /proc/meminfo: less than a tenth can still be had.
bool isMemoryShort(std::string_view meminfo);

} // namespace korvo
