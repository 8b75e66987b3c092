#pragma once

#include "client/journal/Drafts.h"
#include "client/observe/Task.h"

namespace korvo {

// Keeps a session's draft on disk while somebody types: one write is under way, and the newest text waits for the next, so a
// slow disk never falls behind. On the thread where it was made.
class DraftWriter {
public:
    DraftWriter(AppDatabase& database, const SessionId& session) : database_(database), session_(session) {}

    Task<std::string> open(); // what was written last; before anything else

    void type(std::string text);

    // The draft as it is on disk, once all that was typed is. `StorageFailed` and its like when it can't be.
    Task<journal::Draft> saved();

    // After the draft went out with a command, or didn't: what stands there now.
    Task<std::string> reload();

private:
    Task<> save();

    AppDatabase& database_;
    const SessionId session_;
    journal::Draft draft_;
    std::optional<std::string> waiting_;
    bool isSaving_ = false;
    Outcome last_;
    std::vector<Answer<void>> listeners_; // for the end of the saving
    Tasks tasks_;
};

} // namespace korvo
