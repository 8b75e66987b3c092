#pragma once

#include "host/ingest/ProviderLimits.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/session/AgentPermission.h"
#include "host/session/ExitReason.h"
#include "host/session/SessionState.h"

// What clients are told of a session, piece by piece: the list of sessions and the status of one are made of these.
namespace korvo::host {

struct SubagentWait {
    std::uint64_t count = 0;
    std::vector<SessionChild> children;
};

constexpr auto members(Record<SubagentWait>)
{
    return record(required("count", &SubagentWait::count), required("children", &SubagentWait::children));
}

// How a run ended.
struct SessionEnd {
    ExitReason endedBy = ExitReason::HostStopped;
    std::optional<std::int64_t> exitStatus;
    std::optional<std::int64_t> signal;
    std::optional<std::uint64_t> limitBytes;
    std::optional<std::uint64_t> observedBytes;
    std::optional<std::string> detail;
};

constexpr auto members(Record<SessionEnd>)
{
    return record(required("ended_by", &SessionEnd::endedBy), optional("exit_status", &SessionEnd::exitStatus),
                  optional("signal", &SessionEnd::signal), optional("limit_bytes", &SessionEnd::limitBytes),
                  optional("observed_bytes", &SessionEnd::observedBytes), optional("detail", &SessionEnd::detail));
}

// The mode that the agent runs in, in words for the person.
struct SessionPermissionMode {
    std::string mode;
    std::string_view label;
    PermissionRisk risk = PermissionRisk::Normal;
    PermissionPhase phase = PermissionPhase::Launched;
    std::optional<std::string> requested;
    std::optional<std::string_view> requestedLabel;
    std::optional<std::string> reason;
};

constexpr auto members(Record<SessionPermissionMode>)
{
    using Mode = SessionPermissionMode;
    return record(required("mode", &Mode::mode), required("label", &Mode::label), required("risk", &Mode::risk),
                  required("phase", &Mode::phase), optional("requested", &Mode::requested),
                  optional("requested_label", &Mode::requestedLabel), optional("reason", &Mode::reason));
}

enum class QueuedInputState : std::uint8_t { Queued, Held };

constexpr auto names(Enumeration<QueuedInputState>)
{
    return enumeration<QueuedInputState>({{"queued", QueuedInputState::Queued}, {"held", QueuedInputState::Held}});
}

struct QueuedInput {
    std::string command;
    QueuedInputState state = QueuedInputState::Queued;
    std::string text; // its beginning
    bool truncated = false;
};

constexpr auto members(Record<QueuedInput>)
{
    return record(required("command", &QueuedInput::command), required("state", &QueuedInput::state),
                  required("text", &QueuedInput::text), required("truncated", &QueuedInput::truncated));
}

// Whether the agent's program was checked against the protocol that the host speaks.
struct ProviderQualification {
    std::string state;
    std::string version;
    std::string reviewed;
};

constexpr auto members(Record<ProviderQualification>)
{
    return record(required("state", &ProviderQualification::state),
                  required("version", &ProviderQualification::version),
                  required("reviewed", &ProviderQualification::reviewed));
}

// Of a run whose row says that it ended, with the exit status there.
Result<SessionEnd> readSessionEnd(Store& store, const core::SessionTarget& run, std::optional<std::int64_t> exitStatus);

// None for an agent that has its own modes, or takes those of the agent above it.
Result<std::optional<SessionPermissionMode>> readPermissionMode(Store& store, const core::SessionTarget& run,
                                                                std::string_view provider);

// None when nothing waits.
Result<std::optional<std::vector<QueuedInput>>> readQueuedInputs(Store& store, const core::SessionTarget& run);

std::optional<SubagentWait> subagentsOf(const SessionStatus& status);

// The shell's name for a terminal, else none.
std::optional<std::string> shellOf(std::string_view provider, std::string_view executable);

} // namespace korvo::host
