/*
 * Shapes the full account of one session: its state, the requests and notices meant for the
 * person, and the settings and commands of the agent. `StatusView` gathers the smaller records,
 * and each struct has a `members` function that ties its fields to wire names. Some texts are
 * owned and some are borrowed: `PendingRequest` and the `label` of the view hold
 * `std::string_view`, so their source has to live for as long as the view is in use.
 */
#pragma once

#include "base/JsonRecord.h"
#include "core/protocol/AgentSettings.h"
#include "core/protocol/ErrorDetail.h"
#include "core/protocol/SessionParts.h"

namespace korvo::protocol {

// Something that the agent asks and the person hasn't settled yet.
struct PendingRequest {
    std::string_view id;
    std::string_view kind;
    // Kept as raw JSON, so this record needs to know nothing of its inner shape.
    json::Raw input;
    std::string_view state;
    std::optional<std::string_view> confirmLabel;
    std::optional<std::string_view> riskReason;
};

constexpr auto members(Record<PendingRequest>)
{
    using Request = PendingRequest;
    // A request may do without the last two, whose fields are `std::optional` for that reason.
    return record(required("id", &Request::id), required("kind", &Request::kind), required("input", &Request::input),
                  required("state", &Request::state), optional("confirm_label", &Request::confirmLabel),
                  optional("risk_reason", &Request::riskReason));
}

// A notice that an agent has for the person.
struct AgentNotice {
    std::int64_t id = 0;
    std::int64_t sequence = 0;
    // Owned, unlike the texts of `PendingRequest`, so a notice can outlive what it was made from.
    std::string text;
};

constexpr auto members(Record<AgentNotice>)
{
    return record(required("id", &AgentNotice::id), required("sequence", &AgentNotice::sequence),
                  required("text", &AgentNotice::text));
}

struct AgentConfiguration {
    acp::AgentState state;
    // This and `operation` have the same type, so the compiler won't notice when they are swapped.
    // Each can be absent without the other.
    std::optional<acp::SettingChange> pending;
    std::optional<acp::SettingChange> operation; // that the client asked about
};

constexpr auto members(Record<AgentConfiguration>)
{
    return record(required("state", &AgentConfiguration::state), optional("pending", &AgentConfiguration::pending),
                  optional("operation", &AgentConfiguration::operation));
}

// A slash command that a person can give the agent.
struct SlashCommand {
    std::string name; // without the slash
    std::string description;
    std::string hint; // what to type behind it
};

constexpr auto members(Record<SlashCommand>)
{
    // `description` and `hint` may be missing although they are plain strings, so a missing one
    // and an empty one look the same in the struct. The command `/plan` has the name `plan`.
    return record(required("name", &SlashCommand::name), optional("description", &SlashCommand::description),
                  optional("hint", &SlashCommand::hint));
}

// One source holds for the whole list. `StatusView` has this struct as an optional member, so no
// offer at all differs from an offer with an empty list.
struct OfferedCommands {
    std::string source;
    std::vector<SlashCommand> commands;
};

constexpr auto members(Record<OfferedCommands>)
{
    return record(required("source", &OfferedCommands::source), required("commands", &OfferedCommands::commands));
}

// What `session.status` tells of one session.
struct StatusView {
    using Text = std::optional<std::string>;

    CurrentSession target;
    SessionActivity activity = SessionActivity::Uncertain;
    std::uint64_t stateSequence = 0;
    std::optional<TurnOutcome> idleOutcome;
    std::optional<AttentionRequest> waitingInput;
    std::optional<SubagentWait> waitingSubagents;
    std::string provider;
    std::string project;
    Text shell;
    // A text that goes out as `state`. The enumeration `activity` is the one that goes out as
    // `session_state`.
    std::string state;
    std::optional<SessionEnd> end;
    std::int64_t cursor = 0;
    // A required string, where `SessionRow` has an optional one: if there is nothing to tell, it
    // can only be empty. The same goes for `agentState`.
    std::string providerSession;
    std::string agentState;
    std::optional<TurnFailure> lastFailure;
    std::optional<ProviderWait> providerWait;
    std::optional<std::string_view> label;
    std::optional<bool> practice;
    // Required as `turn_id`, so it too can be empty but not absent.
    std::string turn;
    // A required list: with nothing pending, `pending_requests` is still a member, with no
    // entries. `notices` works the same way under the name `notifications`.
    std::vector<PendingRequest> requests;
    std::vector<AgentNotice> notices;
    ProviderSettings settings;
    std::optional<SessionPermissionMode> permissionMode;
    std::optional<AgentConfiguration> configuration;
    std::optional<OfferedCommands> commands;
    // Optional, unlike the two lists above, so an absent queue and an empty one can be told apart.
    std::optional<std::vector<QueuedInput>> queued;
    std::optional<ProviderQualification> qualification;
};

constexpr auto members(Record<StatusView>)
{
    using View = StatusView;
    // Several names differ from their fields, such as `acp_configuration` for `configuration`.
    // Fields can be renamed freely, but the quoted names are what clients know. Whether an entry
    // is `required` or `optional` has to follow the type of its field.
    return record(
        required("target", &View::target), required("session_state", &View::activity),
        required("state_seq", &View::stateSequence),
        optional("idle_outcome", &View::idleOutcome), optional("waiting_input", &View::waitingInput),
        optional("waiting_subagents", &View::waitingSubagents), required("provider", &View::provider),
        required("project", &View::project), optional("shell", &View::shell), required("state", &View::state),
        optional("end", &View::end), required("cursor", &View::cursor),
        required("provider_session_id", &View::providerSession), required("agent_state", &View::agentState),
        optional("last_failure", &View::lastFailure), optional("provider_wait", &View::providerWait),
        optional("label", &View::label), optional("practice", &View::practice), required("turn_id", &View::turn),
        required("pending_requests", &View::requests), required("notifications", &View::notices),
        required("settings", &View::settings), optional("permission_mode", &View::permissionMode),
        optional("acp_configuration", &View::configuration), optional("commands", &View::commands),
        optional("queued", &View::queued), optional("provider_qualification", &View::qualification));
}

} // namespace korvo::protocol
