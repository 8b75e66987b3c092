#pragma once

#include "host/provider/codex/Line.h"

// What Codex tells beside its turns and items. The host only keeps it, once it's sure what it is.
namespace korvo::host::codex {

struct Notification {
    std::string_view method;
    void (*check)(Fields&);
    bool namesThread = true;
};

// Of the conversation, the account, models and hooks; nullptr for others. `speaker` is a sub-agent's.
const Notification* findNotification(std::string_view method);
Outcome readNotification(const Line& line, const Notification& notification, const Speaker* speaker);

// Pieces of what a turn is doing. The record's turn is the caller's to add.
const Notification* findProgress(std::string_view method);
Result<ProviderRecord> readProgress(const Line& line, const Notification& notification);

} // namespace korvo::host::codex
