#pragma once

#include "client/observe/SocketLoop.h"
#include "client/store/AppDatabase.h"
#include "client/store/SavedConversations.h"

#include <memory>

namespace korvo {

// What the app has saved on this computer, open for as long as this lives. Its database belongs to the store's thread. Where
// it can't be opened, `opened` says why, and what is saved until the app ends goes to a temporary place.
class SavedData {
public:
    SavedData(SocketLoop& store, const std::string& path);
    ~SavedData();

    Outcome opened() const { return opened_; }
    AppDatabase& database() { return *database_; }
    SavedConversations& conversations() { return *conversations_; }

private:
    void onStore(const std::function<void()>& work);

    SocketLoop& store_;
    Outcome opened_;
    std::string temporary_; // folder
    std::unique_ptr<AppDatabase> database_;
    std::unique_ptr<SavedConversations> conversations_;
};

} // namespace korvo
