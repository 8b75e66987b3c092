#pragma once

#include "client/journal/SavedCommand.h"
#include "client/store/AppDatabase.h"

// What was asked of each computer, written down before it was sent, and what became of it. The plain functions are steps of
// transactions: call them within a read or a write of `AppDatabase`.
namespace korvo::journal {

// False when there is one with this id already; that stays as it is. `IncompatibleStorage` unless nobody knows its outcome
// yet and nothing of it was written.
Result<bool> reserve(Store& store, const SavedCommand& command);

Result<std::optional<SavedCommand>> findCommand(Store& store, const Uuid& id); // `IdentityMismatch`

// The next state of one that was reserved. `IncompatibleStorage` for another command under its id, `InvalidTransition` for
// a state that can't follow.
Outcome saveCommand(Store& store, const SavedCommand& command);

// A page of commands, newest first.
struct ReceiptQuery {
    HostId host;
    std::optional<core::SessionTarget> target; // this run of a session
    std::optional<SessionId> session;          // any run of it
    std::vector<core::Delivery::State> states; // any, if empty
    std::vector<std::string> operations;       // the same
    std::optional<std::int64_t> before, after; // places of entries
};
struct ReceiptEntry {
    std::int64_t place = 0;
    SavedCommand command;
};
struct ReceiptPage {
    std::vector<ReceiptEntry> entries;
    bool hasOlder = false;
    bool hasNewer = false;
};
Result<ReceiptPage> receipts(Store& store, const ReceiptQuery& query);
Result<bool> hasReceipt(Store& store, const ReceiptQuery& query);

// Finds its way through what an older version or another program wrote without it. Called once, when the file was opened.
Outcome completeReceiptIndex(Store& store);

} // namespace korvo::journal
