/*
 * Gives a session's row its shape twice: as a struct that code fills in, and as a `members`
 * function that pairs each field with its name on the wire. `SessionRow` nests `SessionStep` and
 * `SessionPlace`, which have such functions of their own. Plain fields are `required` and those in
 * a `std::optional` are `optional`, so a new one needs both a field and an entry, and the two have
 * to agree.
 */
#pragma once

#include "core/protocol/ErrorDetail.h"
#include "core/protocol/SessionParts.h"

namespace korvo::protocol {

struct SessionStep {
    std::int64_t number = 0;
    std::string kind;
    std::string title;
};

constexpr auto members(Record<SessionStep>)
{
    return record(required("number", &SessionStep::number), required("kind", &SessionStep::kind),
                  required("title", &SessionStep::title));
}

struct SessionPlace {
    std::string host;
    std::string kind;
    std::string machine; // the virtual one, or empty
};

constexpr auto members(Record<SessionPlace>)
{
    // `machine` goes by the name `vm` and is required, so a place without a virtual machine still
    // carries it, as an empty text.
    return record(required("host", &SessionPlace::host), required("kind", &SessionPlace::kind),
                  required("vm", &SessionPlace::machine));
}

// A session as every list of sessions shows it. Clients know these members in this order.
struct SessionRow {
    using Text = std::optional<std::string>;

    CurrentSession target;
    std::string provider;
    std::string project;
    std::string projectName;
    Text worktree;
    Text shell;
    // A text under the name `state`, while `activity` below is an enumeration under
    // `session_state`. The names are easy to swap.
    std::string state;
    // Starts as `Uncertain`, so a row that hasn't been filled in claims nothing about the session.
    SessionActivity activity = SessionActivity::Uncertain;
    std::uint64_t stateSequence = 0;
    std::optional<TurnOutcome> idleOutcome;
    std::optional<AttentionRequest> waitingInput;
    std::optional<SubagentWait> waitingSubagents;
    std::int64_t cursor = 0;
    std::int64_t order = 0;
    std::optional<std::int64_t> createdAt; // seconds since 1970
    std::optional<std::int64_t> exitStatus;
    std::optional<ExitReason> endedBy;
    std::optional<SessionEnd> end;
    Text providerSession;
    Text agentState;
    std::optional<TurnFailure> lastFailure;
    // Borrowed, unlike the row's own strings: what it points into has to outlive the row.
    std::optional<std::string_view> label;
    std::optional<bool> practice;
    // Another unit than in `createdAt`: one minute after the epoch is 60 there and 60'000 here.
    std::optional<std::int64_t> turnStartedAt; // milliseconds since 1970
    std::optional<SessionStep> step;
    Text outcome;
    std::optional<SessionPermissionMode> permissionMode;
    // Absent and empty are different values here, so code that fills the row has to choose between
    // them.
    std::optional<std::vector<QueuedInput>> queued;
    Text parent;
    Text name;
    // Absent isn't the same as false. Test for a value before reading it.
    std::optional<bool> blocked;
    Text waiting;
    std::optional<std::int64_t> run;
    std::optional<SessionPlace> place;
    Text origin;
    Text root;
    std::optional<bool> notifies;
    std::optional<ProviderQualification> qualification;
};

constexpr auto members(Record<SessionRow>)
{
    using Row = SessionRow;
    return record(
        required("target", &Row::target), required("provider", &Row::provider), required("project", &Row::project),
        required("project_name", &Row::projectName), optional("worktree", &Row::worktree),
        optional("shell", &Row::shell), required("state", &Row::state), required("session_state", &Row::activity),
        required("state_seq", &Row::stateSequence), optional("idle_outcome", &Row::idleOutcome),
        optional("waiting_input", &Row::waitingInput), optional("waiting_subagents", &Row::waitingSubagents),
        required("cursor", &Row::cursor), required("order", &Row::order), optional("created_at", &Row::createdAt),
        optional("exit_status", &Row::exitStatus), optional("ended_by", &Row::endedBy), optional("end", &Row::end),
        optional("provider_session_id", &Row::providerSession), optional("agent_state", &Row::agentState),
        optional("last_failure", &Row::lastFailure), optional("label", &Row::label),
        optional("practice", &Row::practice), optional("turn_started_at", &Row::turnStartedAt),
        optional("step", &Row::step), optional("outcome", &Row::outcome),
        optional("permission_mode", &Row::permissionMode), optional("queued", &Row::queued),
        optional("parent", &Row::parent), optional("name", &Row::name), optional("blocked", &Row::blocked),
        optional("waiting", &Row::waiting), optional("run", &Row::run), optional("place", &Row::place),
        optional("origin", &Row::origin), optional("root", &Row::root), optional("notifies", &Row::notifies),
        optional("provider_qualification", &Row::qualification));
}

} // namespace korvo::protocol
