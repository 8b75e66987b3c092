/*
 * Describes the host's JSON as plain structs, with one function beside each that ties the JSON
 * names to the members. The reader finds that function by the tag type in its parameter, so it has
 * to stay in this namespace with its struct. Small records come first, because the larger ones
 * hold them by value, up to the replies and pages at the end. The text members are views that own
 * nothing, so what they were read from has to outlive the record.
 */
#pragma once

#include "base/JsonRecord.h"
#include "core/protocol/SessionReference.h"

#include <vector>

// What the app knows of each record that the host sends it: the members that it needs, the types and words that it
// insists on. It passes over others.
namespace korvo::host::testing::app {

using protocol::SessionReference;
using Text = std::optional<std::string_view>;
// Keeps a missing member apart from one that is there but zero, false or empty.
template <class Type>
using Maybe = std::optional<Type>;

// A number for the code, a word in JSON: "edit" becomes Edit. A kind that is new on the host needs
// a value here and its word below.
enum class StepKind : std::uint8_t { Command, Edit, Tool };
constexpr auto names(Enumeration<StepKind>)
{
    return enumeration<StepKind>({{"command", StepKind::Command}, {"edit", StepKind::Edit}, {"tool", StepKind::Tool}});
}

// A step has to be complete: without its title, it is no step, even though a session may have
// none.
struct Step {
    std::int64_t number;
    StepKind kind;
    std::string_view title;
};
constexpr auto members(Record<Step>)
{
    return record(required("number", &Step::number), required("kind", &Step::kind), required("title", &Step::title));
}

// Only the way it ended is required. The exit status, the signal and the two byte counts are
// separate and optional, so one of them can be there without the others.
struct End {
    std::string_view endedBy;
    Maybe<std::int64_t> exitStatus, signal;
    Maybe<std::uint64_t> limitBytes, observedBytes;
    Text detail;
};
constexpr auto members(Record<End>)
{
    // endedBy is plain text and not an enumeration, so a word that is new to the app doesn't make
    // the record unreadable.
    return record(required("ended_by", &End::endedBy), optional("exit_status", &End::exitStatus),
                  optional("signal", &End::signal), optional("limit_bytes", &End::limitBytes),
                  optional("observed_bytes", &End::observedBytes), optional("detail", &End::detail));
}

// What a session waits for, by kind and source. The source's id is required, but its name and host
// may be missing, so whoever shows it needs something to fall back on.
struct Blocking {
    std::string_view id, kind, source, sourceId;
    Text sourceName, sourceHost;
};
constexpr auto members(Record<Blocking>)
{
    return record(required("id", &Blocking::id), required("kind", &Blocking::kind),
                  required("source", &Blocking::source), required("source_id", &Blocking::sourceId),
                  optional("source_name", &Blocking::sourceName), optional("source_host", &Blocking::sourceHost));
}

// uncertain has three states: missing, false and true.
struct Child {
    std::string_view id, name, kind, host;
    std::int64_t startedAt;
    Maybe<bool> uncertain;
};
constexpr auto members(Record<Child>)
{
    return record(required("id", &Child::id), required("name", &Child::name), required("kind", &Child::kind),
                  required("host", &Child::host), required("started_at", &Child::startedAt),
                  optional("uncertain", &Child::uncertain));
}

// The count is a member of its own and isn't compared with the list here: a count of 5 beside two
// children can be read.
struct Children {
    std::int64_t count;
    std::vector<Child> children;
};
constexpr auto members(Record<Children>)
{
    return record(required("count", &Children::count), required("children", &Children::children));
}

// The reason is required, the two times are not, so a failure may come without telling when to try
// again.
struct Failure {
    std::string_view reason;
    Text accountCode;
    Maybe<std::int64_t> resetsAt, retryAt;
};
constexpr auto members(Record<Failure>)
{
    return record(required("reason", &Failure::reason), optional("account_code", &Failure::accountCode),
                  optional("resets_at", &Failure::resetsAt), optional("retry_at", &Failure::retryAt));
}

// Much like Failure, but with a required beginning. Only Reply has one, as provider_wait; a
// Session in a list doesn't.
struct Waiting {
    std::string_view reason;
    std::int64_t since;
    Maybe<std::int64_t> resetsAt;
};
constexpr auto members(Record<Waiting>)
{
    return record(required("reason", &Waiting::reason), required("since", &Waiting::since),
                  optional("resets_at", &Waiting::resetsAt));
}

// Used for the risk of a permission mode. The risk of an Attention is free text and isn't bound to
// these words.
enum class Risk : std::uint8_t { Normal, Elevated, Bypass };
constexpr auto names(Enumeration<Risk>)
{
    return enumeration<Risk>({{"normal", Risk::Normal}, {"elevated", Risk::Elevated}, {"bypass", Risk::Bypass}});
}

// Where a change of the permission mode stands. ChangePhase further down is a list of its own with
// other words: "refused" here, "rejected" there.
enum class Phase : std::uint8_t { Launched, Awaiting, Applied, Refused, Uncertain, Reported, NextTurn };
constexpr auto names(Enumeration<Phase>)
{
    using enum Phase;
    return enumeration<Phase>({{"launched", Launched},
                               {"awaiting", Awaiting},
                               {"applied", Applied},
                               {"refused", Refused},
                               {"uncertain", Uncertain},
                               {"reported", Reported},
                               {"next_turn", NextTurn}});
}

// Both Session and Reply have this as permission_mode. The mode in force has its label, risk and
// phase with it, while the requested mode and its label come separately and may be missing.
struct Permission {
    std::string_view mode, label;
    Risk risk;
    Phase phase;
    Text requested, reason, requestedLabel;
};
constexpr auto members(Record<Permission>)
{
    return record(required("mode", &Permission::mode), required("label", &Permission::label),
                  required("risk", &Permission::risk), required("phase", &Permission::phase),
                  optional("requested", &Permission::requested), optional("reason", &Permission::reason),
                  optional("requested_label", &Permission::requestedLabel));
}

enum class QueueState : std::uint8_t { Queued, Held };
constexpr auto names(Enumeration<QueueState>)
{
    return enumeration<QueueState>({{"queued", QueueState::Queued}, {"held", QueueState::Held}});
}

// truncated is required even when it is false, so a reader can tell whether the text is whole
// without guessing from its length.
struct Queued {
    std::string_view command;
    QueueState state;
    std::string_view text;
    bool truncated;
};
constexpr auto members(Record<Queued>)
{
    return record(required("command", &Queued::command), required("state", &Queued::state),
                  required("text", &Queued::text), required("truncated", &Queued::truncated));
}

// The place itself is optional in a session, but a place without a vm can't be read, and neither
// can the session that holds it.
struct Place {
    std::string_view host, kind, vm;
};
constexpr auto members(Record<Place>)
{
    return record(required("host", &Place::host), required("kind", &Place::kind), required("vm", &Place::vm));
}

// One entry in a list of sessions. The target, provider, project, state and cursor are required;
// the rest are optional, so an entry with just these five is valid. Reply repeats many of these
// members for a single session under the same JSON names, so a renamed one has to change in both.
struct Session {
    SessionReference target;
    std::string_view provider, project, state;
    std::uint64_t cursor;
    Maybe<std::int64_t> order, createdAt, exitStatus;
    Maybe<End> end;
    // activity is session_state in JSON. It stands beside state and agent_state, which are members
    // of their own, so the three mustn't be mixed up.
    Text providerSession, activity;
    Maybe<std::uint64_t> stateSequence;
    Text idleOutcome;
    Maybe<Blocking> waitingInput;
    Maybe<Children> waitingSubagents;
    Text agentState, label;
    Maybe<bool> practice;
    Text projectName, worktree, shell;
    Maybe<std::int64_t> turnStartedAt;
    Maybe<Step> step;
    Maybe<Permission> permission;
    // A missing list and an empty one stay different: the first says nothing about the queue, the
    // second that it has no entries.
    Maybe<std::vector<Queued>> queued;
    Maybe<Failure> lastFailure;
    Text outcome, parent, name;
    Maybe<bool> blocked;
    Maybe<std::int64_t> run;
    Maybe<Place> place;
};
constexpr auto members(Record<Session>)
{
    // Names and members differ in places, such as state_seq for stateSequence and permission_mode
    // for permission. Members of the same type can be swapped here without a complaint from the
    // compiler.
    return record(required("target", &Session::target), required("provider", &Session::provider),
                  required("project", &Session::project), required("state", &Session::state),
                  required("cursor", &Session::cursor), optional("order", &Session::order),
                  optional("created_at", &Session::createdAt), optional("exit_status", &Session::exitStatus),
                  optional("end", &Session::end), optional("provider_session_id", &Session::providerSession),
                  optional("session_state", &Session::activity), optional("state_seq", &Session::stateSequence),
                  optional("idle_outcome", &Session::idleOutcome), optional("waiting_input", &Session::waitingInput),
                  optional("waiting_subagents", &Session::waitingSubagents),
                  optional("agent_state", &Session::agentState), optional("label", &Session::label),
                  optional("practice", &Session::practice), optional("project_name", &Session::projectName),
                  optional("worktree", &Session::worktree), optional("shell", &Session::shell),
                  optional("turn_started_at", &Session::turnStartedAt), optional("step", &Session::step),
                  optional("permission_mode", &Session::permission), optional("queued", &Session::queued),
                  optional("last_failure", &Session::lastFailure), optional("outcome", &Session::outcome),
                  optional("parent", &Session::parent), optional("name", &Session::name),
                  optional("blocked", &Session::blocked), optional("run", &Session::run),
                  optional("place", &Session::place));
}

// Required in each Attention, as its kind, so one with another word can't be read.
enum class Topic : std::uint8_t { Question, Approval, Failed, Finished, Notify };
constexpr auto names(Enumeration<Topic>)
{
    using enum Topic;
    return enumeration<Topic>({{"question", Question},
                               {"approval", Approval},
                               {"failed", Failed},
                               {"finished", Finished},
                               {"notify", Notify}});
}

// None is a word that the host sends, and not the same as a missing delivery.
enum class Delivery : std::uint8_t { Loud, Quiet, None, Pending };
constexpr auto names(Enumeration<Delivery>)
{
    using enum Delivery;
    return enumeration<Delivery>({{"loud", Loud}, {"quiet", Quiet}, {"none", None}, {"pending", Pending}});
}

// The id, target, kind and sequence are required. What belongs to a request, such as its risk, the
// action or the time left for a veto, is optional, as a finished session, say, may have nothing to
// approve.
struct Attention {
    std::uint64_t id;
    SessionReference target;
    Text action, actionLabel;
    Topic kind;
    std::uint64_t sequence;
    Text provider, project, request, riskReason;
    // In 16 bits, so at most 65535 fits. Pending has the same member in the same type.
    Maybe<std::uint16_t> vetoSeconds;
    Text summary, risk;
    Maybe<bool> approvable, outsideApprovable;
    Maybe<Delivery> delivery;
    Maybe<bool> timeSensitive;
    Text requestState;
};
constexpr auto members(Record<Attention>)
{
    // request is provider_request_id in JSON, which is not the id of the attention.
    return record(required("id", &Attention::id), required("target", &Attention::target),
                  optional("action", &Attention::action), optional("action_label", &Attention::actionLabel),
                  required("kind", &Attention::kind), required("sequence", &Attention::sequence),
                  optional("provider", &Attention::provider), optional("project", &Attention::project),
                  optional("provider_request_id", &Attention::request),
                  optional("risk_reason", &Attention::riskReason),
                  optional("veto_seconds_remaining", &Attention::vetoSeconds), optional("summary", &Attention::summary),
                  optional("risk", &Attention::risk), optional("approvable", &Attention::approvable),
                  optional("outside_approvable", &Attention::outsideApprovable),
                  optional("delivery", &Attention::delivery), optional("time_sensitive", &Attention::timeSensitive),
                  optional("request_state", &Attention::requestState));
}

// How an attention was settled. One that was answered comes as "answered" in the log of clearings.
enum class Resolution : std::uint8_t { Answered, Approved, Denied, Dismissed, Withdrawn, Expired };
constexpr auto names(Enumeration<Resolution>)
{
    using enum Resolution;
    return enumeration<Resolution>({{"answered", Answered},
                                    {"approved", Approved},
                                    {"denied", Denied},
                                    {"dismissed", Dismissed},
                                    {"withdrawn", Withdrawn},
                                    {"expired", Expired}});
}

// An entry in the log of settled attentions. attention is the id of the one that was settled,
// while sequence is the entry's own place in the log: two attentions settled in turn have the
// sequences 1 and 2, and a client goes on from 2.
struct Cleared {
    std::uint64_t attention;
    SessionReference target;
    Resolution resolution;
    Text by;
    std::int64_t at;
    std::uint64_t sequence;
};
constexpr auto members(Record<Cleared>)
{
    // by is optional, since an attention may be settled with nobody named; the host's own reply
    // then has null there.
    return record(required("attention_id", &Cleared::attention), required("target", &Cleared::target),
                  required("resolution", &Cleared::resolution), optional("by", &Cleared::by),
                  required("at", &Cleared::at), required("sequence", &Cleared::sequence));
}

// isComplete and hasMore answer different questions. When the entries after 298 are gone up to
// 300, the host sends an empty list with next 300, complete false and more false: nothing is left
// to fetch, but something was missed. The host's name is in that reply too and is passed over
// here.
struct ClearedPage {
    std::vector<Cleared> cleared;
    std::uint64_t next;
    bool isComplete, hasMore;
};
constexpr auto members(Record<ClearedPage>)
{
    return record(required("cleared", &ClearedPage::cleared), required("next", &ClearedPage::next),
                  required("complete", &ClearedPage::isComplete), required("more", &ClearedPage::hasMore));
}

// Who asks for a confirmation. The id is signed and has 32 bits, and pid is its name in JSON.
struct Process {
    std::int32_t id;
    std::string_view name;
};
constexpr auto members(Record<Process>)
{
    return record(required("pid", &Process::id), required("name", &Process::name));
}

// What a device may do. It has nothing to do with the Permission record, which is about an agent's
// mode.
enum class DevicePermission : std::uint8_t { View, Control };
constexpr auto names(Enumeration<DevicePermission>)
{
    return enumeration<DevicePermission>({{"view", DevicePermission::View}, {"control", DevicePermission::Control}});
}

// The operation is free text, so a new one can still be shown with its phrase and requester. The
// target, device and permission are optional, because an operation may concern a session, a device
// or neither.
struct Confirmation {
    std::string_view id, operation, phrase;
    Process requester;
    std::uint32_t expiresIn;
    Maybe<SessionReference> target;
    Text device;
    Maybe<DevicePermission> permission;
};
constexpr auto members(Record<Confirmation>)
{
    return record(required("id", &Confirmation::id), required("operation", &Confirmation::operation),
                  required("phrase", &Confirmation::phrase), required("requester", &Confirmation::requester),
                  required("expires_in", &Confirmation::expiresIn), optional("target", &Confirmation::target),
                  optional("device", &Confirmation::device), optional("permission", &Confirmation::permission));
}

// A request that waits for an answer. In Reply these come as pending_requests; the pending of a
// Configuration is an Operation instead.
struct Pending {
    std::string_view id, kind;
    // Left as raw JSON, so its shape isn't checked here and whoever uses it has to read it by the
    // kind.
    json::Raw input;
    std::string_view state;
    Text confirmLabel, riskReason;
    Maybe<std::uint16_t> vetoSeconds;
};
constexpr auto members(Record<Pending>)
{
    return record(required("id", &Pending::id), required("kind", &Pending::kind), required("input", &Pending::input),
                  required("state", &Pending::state), optional("confirm_label", &Pending::confirmLabel),
                  optional("risk_reason", &Pending::riskReason),
                  optional("veto_seconds_remaining", &Pending::vetoSeconds));
}

// id and sequence are both unsigned and next to each other, so they are easily swapped when one is
// made by position.
struct Notice {
    std::uint64_t id, sequence;
    std::string_view text;
};
constexpr auto members(Record<Notice>)
{
    return record(required("id", &Notice::id), required("sequence", &Notice::sequence),
                  required("text", &Notice::text));
}

// Nothing is required, so an empty object is valid and means that no setting is known. permission
// is a plain text here and not the Permission record.
struct Settings {
    Text model, effort, provider, variant, permission;
};
constexpr auto members(Record<Settings>)
{
    return record(optional("model", &Settings::model), optional("effort", &Settings::effort),
                  optional("provider_id", &Settings::provider), optional("variant", &Settings::variant),
                  optional("permission", &Settings::permission));
}

// The settings that an agent offers itself, and a change to one.
enum class OptionKind : std::uint8_t { Select, Boolean, Mode, Unsupported };
// "unsupported" is a word that the host has to send. Another unknown word isn't turned into it.
constexpr auto names(Enumeration<OptionKind>)
{
    using enum OptionKind;
    return enumeration<OptionKind>(
        {{"select", Select}, {"boolean", Boolean}, {"mode", Mode}, {"unsupported", Unsupported}});
}

// value is what identifies the choice and name is what comes with it for people; the group is
// optional, so choices may come ungrouped.
struct Choice {
    std::string_view value, name;
    Text description, group;
};
constexpr auto members(Record<Choice>)
{
    return record(required("value", &Choice::value), required("name", &Choice::name),
                  optional("description", &Choice::description), optional("group", &Choice::group));
}

// One record serves the different kinds. A text value and enabled are both optional and aren't
// held against the kind here, so the user of an option has to look at the kind first.
struct Option {
    std::string_view id, name;
    Text description, category;
    OptionKind kind;
    Text value;
    Maybe<bool> enabled;
    // Required for each kind: an option without choices, such as a boolean one, sends an empty
    // list.
    std::vector<Choice> choices;
};
constexpr auto members(Record<Option>)
{
    return record(required("id", &Option::id), required("name", &Option::name),
                  optional("description", &Option::description), optional("category", &Option::category),
                  required("kind", &Option::kind), optional("value", &Option::value),
                  optional("enabled", &Option::enabled), required("choices", &Option::choices));
}

// The options as they were at one revision. This revision is a text, unlike the numeric
// overview_revision of a Reply, so it can be compared for equality but has no order to rely on.
struct Snapshot {
    std::string_view revision;
    std::vector<Option> options;
};
constexpr auto members(Record<Snapshot>)
{
    return record(required("revision", &Snapshot::revision), required("options", &Snapshot::options));
}

// The four flags are required, so a missing one isn't taken for false. The agent's name and
// version may be missing.
struct Capabilities {
    bool loadsSessions, takesImages, takesAudio, takesContext;
    Text name, version;
};
constexpr auto members(Record<Capabilities>)
{
    // The JSON names are shorter or different: image for takesImages, embedded_context for
    // takesContext, agent_name for name.
    return record(required("load_session", &Capabilities::loadsSessions), required("image", &Capabilities::takesImages),
                  required("audio", &Capabilities::takesAudio),
                  required("embedded_context", &Capabilities::takesContext),
                  optional("agent_name", &Capabilities::name), optional("agent_version", &Capabilities::version));
}

// Either half may be missing, so an agent can have told its capabilities before it has any options
// to show.
struct AgentState {
    Maybe<Capabilities> capabilities;
    Maybe<Snapshot> snapshot;
};
constexpr auto members(Record<AgentState>)
{
    return record(optional("capabilities", &AgentState::capabilities), optional("snapshot", &AgentState::snapshot));
}

// A change to one option of a Snapshot, named by the revision it was made against. Only that
// revision is required, so the record also reads a change that has just acknowledge and no option.
struct Change {
    std::string_view revision;
    Text id;
    Maybe<OptionKind> kind;
    Text value;
    Maybe<bool> enabled;
    Text acknowledge;
};
constexpr auto members(Record<Change>)
{
    return record(required("revision", &Change::revision), optional("id", &Change::id), optional("kind", &Change::kind),
                  optional("value", &Change::value), optional("enabled", &Change::enabled),
                  optional("acknowledge", &Change::acknowledge));
}

// How far a change to an option has come. Different is its own outcome, apart from Applied and
// Rejected.
enum class ChangePhase : std::uint8_t { Awaiting, Applied, Rejected, Different };
constexpr auto names(Enumeration<ChangePhase>)
{
    using enum ChangePhase;
    return enumeration<ChangePhase>(
        {{"awaiting", Awaiting}, {"applied", Applied}, {"rejected", Rejected}, {"different", Different}});
}

// Holds the whole snapshot that was reviewed beside the change, so the two can be shown together
// even when the agent's options have moved on since.
struct Operation {
    std::string_view id;
    SessionReference target;
    Snapshot reviewed;
    Change change;
    ChangePhase phase;
    Text acknowledgedBy;
};
constexpr auto members(Record<Operation>)
{
    // target, reviewed, change and phase are required along with the id, so an operation can be
    // read without looking anything up elsewhere.
    return record(required("id", &Operation::id), required("target", &Operation::target),
                  required("reviewed", &Operation::reviewed), required("change", &Operation::change),
                  required("phase", &Operation::phase), optional("acknowledged_by", &Operation::acknowledgedBy));
}

// The state is required but may be empty inside. pending and operation are of the same type and
// independent: either, both or neither can be there.
struct Configuration {
    AgentState state;
    Maybe<Operation> pending, operation;
};
constexpr auto members(Record<Configuration>)
{
    return record(required("state", &Configuration::state), optional("pending", &Configuration::pending),
                  optional("operation", &Configuration::operation));
}

// One record for several kinds of reply, from a list of sessions to the status of a single one.
// Only ok is required, so a refusal with nothing but that can be read as well. Whoever expects a
// certain reply has to check that its members are there.
struct Reply {
    Text id, host;
    bool succeeded;
    Maybe<SessionReference> target;
    Maybe<std::vector<Session>> sessions;
    Maybe<std::vector<Attention>> attention;
    // after and nextAfter are for paging through a list; revision is overview_revision in JSON.
    Maybe<std::uint64_t> after, nextAfter, revision;
    // From here on come the members of a single session, at the top level of the reply and not
    // within sessions.
    Text hostName, provider, project, state, agentState, label, providerSession;
    Maybe<bool> practice;
    Maybe<std::uint64_t> cursor;
    Maybe<std::vector<Pending>> pending;
    Maybe<std::vector<Notice>> notices;
    Maybe<Settings> settings;
    Maybe<Permission> permission;
    Maybe<std::vector<Queued>> queued;
    Text activity;
    Maybe<std::uint64_t> stateSequence;
    Text idleOutcome;
    Maybe<Blocking> waitingInput;
    Maybe<Children> waitingSubagents;
    Maybe<End> end;
    Maybe<Failure> lastFailure;
    Maybe<Waiting> providerWait;
    // acp_configuration in JSON, a name that the member doesn't show.
    Maybe<Configuration> configuration;
    Maybe<std::vector<Confirmation>> confirmations;
};
constexpr auto members(Record<Reply>)
{
    // As nearly everything is optional, a misspelt name here causes no failure: the member just
    // stays empty. A test has to look at the value to notice.
    return record(optional("id", &Reply::id), optional("host", &Reply::host), required("ok", &Reply::succeeded),
                  optional("target", &Reply::target), optional("sessions", &Reply::sessions),
                  optional("attention", &Reply::attention), optional("after", &Reply::after),
                  optional("next_after", &Reply::nextAfter), optional("overview_revision", &Reply::revision),
                  optional("host_name", &Reply::hostName), optional("provider", &Reply::provider),
                  optional("project", &Reply::project), optional("state", &Reply::state),
                  optional("agent_state", &Reply::agentState), optional("label", &Reply::label),
                  optional("provider_session_id", &Reply::providerSession), optional("practice", &Reply::practice),
                  optional("cursor", &Reply::cursor), optional("pending_requests", &Reply::pending),
                  optional("notifications", &Reply::notices), optional("settings", &Reply::settings),
                  optional("permission_mode", &Reply::permission), optional("queued", &Reply::queued),
                  optional("session_state", &Reply::activity), optional("state_seq", &Reply::stateSequence),
                  optional("idle_outcome", &Reply::idleOutcome), optional("waiting_input", &Reply::waitingInput),
                  optional("waiting_subagents", &Reply::waitingSubagents), optional("end", &Reply::end),
                  optional("last_failure", &Reply::lastFailure), optional("provider_wait", &Reply::providerWait),
                  optional("acp_configuration", &Reply::configuration),
                  optional("owner_confirmations", &Reply::confirmations));
}

// Here the list and after are required, unlike in Reply, so a page without news has to send an
// empty list. The cleared entries are the same as those of ClearedPage, but come without its next,
// complete and more.
struct AttentionPage {
    std::vector<Attention> attention;
    std::uint64_t after;
    Maybe<SessionReference> scope;
    Maybe<std::vector<Cleared>> cleared;
    Maybe<std::vector<Confirmation>> confirmations;
};
constexpr auto members(Record<AttentionPage>)
{
    return record(required("attention", &AttentionPage::attention), required("after", &AttentionPage::after),
                  optional("scope", &AttentionPage::scope), optional("cleared", &AttentionPage::cleared),
                  optional("owner_confirmations", &AttentionPage::confirmations));
}

// The first list of sessions, within the reply to who begins to follow.
struct Bootstrap {
    // The host, the sessions, can_control and the revision are required even when there are no
    // sessions yet. A missing next_after is valid.
    std::string_view host;
    std::vector<Session> sessions;
    bool canControl;
    std::uint64_t revision;
    Maybe<std::uint64_t> nextAfter;
};
constexpr auto members(Record<Bootstrap>)
{
    return record(required("host", &Bootstrap::host), required("sessions", &Bootstrap::sessions),
                  required("can_control", &Bootstrap::canControl), required("overview_revision", &Bootstrap::revision),
                  optional("next_after", &Bootstrap::nextAfter));
}

// Reads the list out of the reply around it. The list is required, so a reply without it fails
// here, while the reply's other members are passed over.
struct BootstrapHolder {
    Bootstrap bootstrap;
};
constexpr auto members(Record<BootstrapHolder>)
{
    return record(required("bootstrap", &BootstrapHolder::bootstrap));
}

// The name is enough for a command; description and hint may be missing.
struct Command {
    std::string_view name;
    Text description, hint;
};
constexpr auto members(Record<Command>)
{
    return record(required("name", &Command::name), optional("description", &Command::description),
                  optional("hint", &Command::hint));
}

// The commands share one source, named once for the list. An empty list is valid, a missing one
// isn't.
struct CommandList {
    std::string_view source;
    std::vector<Command> commands;
};
constexpr auto members(Record<CommandList>)
{
    return record(required("source", &CommandList::source), required("commands", &CommandList::commands));
}

// Unlike the bootstrap above, the commands are optional, so a reply without them can be read and
// has to be checked before use.
struct CommandHolder {
    Maybe<CommandList> commands;
};
constexpr auto members(Record<CommandHolder>)
{
    return record(optional("commands", &CommandHolder::commands));
}

} // namespace korvo::host::testing::app
