#pragma once

#include "core/SessionTarget.h"
#include "host/request/Call.h"
#include "host/session/ExitReason.h"
#include "host/session/StoredDigest.h"

#include <functional>

namespace korvo {
class Store;
}

// A run of a session ends once: with a last event, its row marked as ended, its state moved on, the agent above told
// and what can't reach it any more settled, all in one transaction. Recording the same end again changes nothing.
namespace korvo::host {

struct SessionSlot;

// The end of an agent's session. `alongside` is what others have to end in the same transaction. When this fails, the
// slot isn't marked as ended: call it again at the next step. `now` is in milliseconds since 1970.
Outcome endSession(Store& store, SessionSlot& slot, ExitStatus status, std::int64_t now,
                   const std::function<Outcome(Store&)>& alongside = {});

// What was on a terminal's screen at its last event.
struct ScreenCapture {
    std::string text; // the visible rows
    std::int64_t sequence = 0;
    std::uint16_t columns = 0;
    std::uint16_t rows = 0;
    std::uint16_t cursorRow = 0;
    std::uint16_t cursorColumn = 0;
    bool alternate = false; // a program had taken over the whole screen
};

// All that is written of an end, taken from the slot, so that a thread with a store connection of its own can do it.
struct SessionExit {
    core::SessionTarget target;
    std::int64_t sequence = 0; // of the last event
    ExitStatus status;
    Correlation correlation;
    std::optional<ScreenCapture> screen;
    std::optional<std::string> parentNote;
    std::optional<AttentionKey> withdrawnQuestion;
    std::optional<std::int64_t> grantClockStop; // seconds since 1970
};

// `EventLimit` when no event can follow.
Result<SessionExit> sessionExit(const SessionSlot& slot, ExitStatus status, std::optional<ScreenCapture> screen = {});

// Begins and ends a transaction of its own. An end that is there already must be the same, or `CorruptStorage`; then
// this waits until it is on disk. Whether the note for the agent above was kept.
Result<bool> recordSessionExit(Store& store, const SessionExit& exit, std::int64_t now);

// For a session whose process ended while no daemon ran; one that still runs is taken over instead. The session may
// have ended in the store before.
Outcome reconcileSessionProcess(Store& store, const core::SessionTarget& target, ExitStatus status, Moment now);

} // namespace korvo::host
