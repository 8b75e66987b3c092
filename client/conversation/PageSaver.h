#pragma once

#include "client/observe/Task.h"
#include "core/SessionTarget.h"

namespace korvo {

class SavedConversations;

// Saves the pages that a session's host sends: the first at once, those that follow together every second, or as soon
// as 64 wait. On the client's thread.
class PageSaver {
public:
    // `saved` hears how far the session is on disk, or why it isn't; then nothing more is saved.
    PageSaver(const core::SessionTarget& target, SavedConversations& saved,
              std::function<void(Result<std::uint64_t>)> wasSaved);

    // Waits as long as 64 others do.
    Task<> add(ByteVector page);

    // Saves what waits without delay, and ends when it is on disk.
    Task<> finish();

private:
    bool isFull() const;
    Task<> saveAll();
    Task<> rest();
    Task<> endRest();

    const core::SessionTarget target_;
    SavedConversations& saved_;
    const std::function<void(Result<std::uint64_t>)> wasSaved_;

    std::vector<ByteVector> waiting_;
    bool isSaving_ = false;
    bool isFinishing_ = false;
    Outcome state_;
    std::optional<Answer<void>> resting_;   // who waits for its end: the saving itself,
    std::optional<Answer<void>> adding_;    // for room,
    std::optional<Answer<void>> finishing_; // for everything
    Tasks timer_;
    Tasks tasks_;
};

} // namespace korvo
