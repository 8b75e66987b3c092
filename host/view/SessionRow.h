#pragma once

#include "core/protocol/SessionRow.h"
#include "host/view/KeptAnswers.h"
#include "host/view/SessionDetails.h"

namespace korvo::host {

class SessionProjects;

// Where the views of sessions come from. All of it outlives them.
struct SessionSources {
    Store& store;
    const HostId& host;
    const std::string& practiceRoot; // the folder that holds the folder "practice"
    SessionProjects& projects;
};

// What sessions for practice are called.
inline constexpr std::string_view practiceLabel = "Practice";

// The session with this number in the store, or none. The texts of what it waits for lie in the arena. A damaged record
// of the session is an error.
Result<std::optional<SessionRow>> buildSessionRow(const SessionSources& sources, std::int64_t order, AnswerWait& wait,
                                                  Arena& arena);

} // namespace korvo::host
