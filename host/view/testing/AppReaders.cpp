#include "host/view/testing/AppReaders.h"

#include "base/JsonRecord.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/request/SessionReference.h"
#include "host/session/AgentPermission.h"
#include "host/session/Attention.h"

#include <fmt/format.h>
#include <set>

// What the app knows of each record: the members that it needs, the types that it insists on. It passes over others.
namespace korvo::host::testing {
namespace {

using Text = std::optional<std::string_view>;
template <class Type>
using Maybe = std::optional<Type>;

enum class StepKind : std::uint8_t { Command, Edit, Tool };
constexpr auto names(Enumeration<StepKind>)
{
    return enumeration<StepKind>({{"command", StepKind::Command}, {"edit", StepKind::Edit}, {"tool", StepKind::Tool}});
}

struct Step {
    std::int64_t number;
    StepKind kind;
    std::string_view title;
};
constexpr auto members(Record<Step>)
{
    return record(required("number", &Step::number), required("kind", &Step::kind), required("title", &Step::title));
}

struct End {
    std::string_view endedBy;
    Maybe<std::int64_t> exitStatus, signal;
    Maybe<std::uint64_t> limitBytes, observedBytes;
    Text detail;
};
constexpr auto members(Record<End>)
{
    return record(required("ended_by", &End::endedBy), optional("exit_status", &End::exitStatus),
                  optional("signal", &End::signal), optional("limit_bytes", &End::limitBytes),
                  optional("observed_bytes", &End::observedBytes), optional("detail", &End::detail));
}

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

struct Children {
    std::int64_t count;
    std::vector<Child> children;
};
constexpr auto members(Record<Children>)
{
    return record(required("count", &Children::count), required("children", &Children::children));
}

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

struct Permission {
    std::string_view mode, label;
    PermissionRisk risk;
    PermissionPhase phase;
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

struct Place {
    std::string_view host, kind, vm;
};
constexpr auto members(Record<Place>)
{
    return record(required("host", &Place::host), required("kind", &Place::kind), required("vm", &Place::vm));
}

struct Session {
    SessionReference target;
    std::string_view provider, project, state;
    std::uint64_t cursor;
    Maybe<std::int64_t> order, createdAt, exitStatus;
    Maybe<End> end;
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
    Maybe<std::vector<Queued>> queued;
    Maybe<Failure> lastFailure;
    Text outcome, parent, name;
    Maybe<bool> blocked;
    Maybe<std::int64_t> run;
    Maybe<Place> place;
};
constexpr auto members(Record<Session>)
{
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

enum class Delivery : std::uint8_t { Loud, Quiet, None, Pending };
constexpr auto names(Enumeration<Delivery>)
{
    using enum Delivery;
    return enumeration<Delivery>({{"loud", Loud}, {"quiet", Quiet}, {"none", None}, {"pending", Pending}});
}

struct Attention {
    std::uint64_t id;
    SessionReference target;
    Text action, actionLabel;
    AttentionTopic kind;
    std::uint64_t sequence;
    Text provider, project, request, riskReason;
    Maybe<std::uint16_t> vetoSeconds;
    Text summary, risk;
    Maybe<bool> approvable, outsideApprovable;
    Maybe<Delivery> delivery;
    Maybe<bool> timeSensitive;
    Text requestState;
};
constexpr auto members(Record<Attention>)
{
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

struct Pending {
    std::string_view id, kind;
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

struct Notice {
    std::uint64_t id, sequence;
    std::string_view text;
};
constexpr auto members(Record<Notice>)
{
    return record(required("id", &Notice::id), required("sequence", &Notice::sequence),
                  required("text", &Notice::text));
}

struct Reply {
    Text id, host;
    bool succeeded;
    Maybe<SessionReference> target;
    Maybe<std::vector<Session>> sessions;
    Maybe<std::vector<Attention>> attention;
    Maybe<std::uint64_t> after, nextAfter, revision;
    Text hostName, provider, project, state, agentState, label, providerSession;
    Maybe<bool> practice;
    Maybe<std::uint64_t> cursor;
    Maybe<std::vector<Pending>> pending;
    Maybe<std::vector<Notice>> notices;
    Maybe<ProviderSettings> settings;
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
};
constexpr auto members(Record<Reply>)
{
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
                  optional("last_failure", &Reply::lastFailure), optional("provider_wait", &Reply::providerWait));
}

struct AttentionPage {
    std::vector<Attention> attention;
    std::uint64_t after;
    Maybe<SessionReference> scope;
};
constexpr auto members(Record<AttentionPage>)
{
    return record(required("attention", &AttentionPage::attention), required("after", &AttentionPage::after),
                  optional("scope", &AttentionPage::scope));
}

constexpr std::size_t mostOnPage = 128;

// One reading: it stops at the first thing that the app wouldn't accept.
class Reading {
public:
    explicit Reading(std::string_view text) : text_(text) {}

    template <class Type>
    std::optional<Type> read()
    {
        json::Fault fault;
        constexpr Accept accept = Accept::UnknownMembers | Accept::NullAsAbsent | Accept::NumbersAsText;
        const auto value = json::read<Type>(text_, arena_, {.accept = accept, .fault = &fault});
        if (value)
            return *value;
        fault_ = fmt::format("{} at {}: {}", errorName(value.error()), fault.member,
                             text_.substr(fault.position > 20 ? fault.position - 20 : 0, 60));
        return std::nullopt;
    }

    void expect(bool holds, std::string_view rule)
    {
        if (!holds && fault_.empty())
            fault_ = rule;
    }

    bool isGood() const { return fault_.empty(); }
    std::string fault() const { return fault_; }
    Arena& arena() { return arena_; }

private:
    std::string_view text_;
    Arena arena_;
    std::string fault_;
};

void checkSession(Reading& reading, const Session& session, const HostId& host)
{
    const auto target = session.target.target();
    reading.expect(target && target->host == host, "a session of another host");
    reading.expect(!session.activity || session.stateSequence, "a state without its number");
}

void checkSessions(Reading& reading, const Reply& reply, const AskedPage& asked)
{
    reading.expect(reply.succeeded && reply.sessions && reply.sessions->size() <= mostOnPage,
                   "not 128 sessions or fewer");
    std::set<std::string> seen;
    for (const Session& session : reading.isGood() ? *reply.sessions : std::vector<Session>()) {
        checkSession(reading, session, asked.host);
        reading.expect(seen.insert(fmt::format("{}{}", session.target.session, session.target.incarnation)).second,
                       "a session twice");
    }
}

void checkOverview(Reading& reading, const Reply& reply, const AskedPage& asked)
{
    reading.expect(reply.host == asked.host.text(), "another host");
    reading.expect(reply.after == asked.after, "another cursor");
    reading.expect(reply.revision && reply.revision != 0u && (asked.revision == 0 || reply.revision == asked.revision),
                   "another revision");
}

void checkAttentions(Reading& reading, const std::vector<Attention>& items, const AskedPage& asked)
{
    std::uint64_t last = asked.after;
    for (const Attention& item : items) {
        const auto target = item.target.target();
        reading.expect(target && target->host == asked.host, "an item of another host");
        reading.expect(item.id > last && item.sequence != 0, "an item out of order, or without its number");
        last = item.id;
    }
}

struct Command {
    std::string_view name;
    Text description, hint;
};
constexpr auto members(Record<Command>)
{
    return record(required("name", &Command::name), optional("description", &Command::description),
                  optional("hint", &Command::hint));
}

struct CommandList {
    std::string_view source;
    std::vector<Command> commands;
};
constexpr auto members(Record<CommandList>)
{
    return record(required("source", &CommandList::source), required("commands", &CommandList::commands));
}

struct CommandHolder {
    Maybe<CommandList> commands;
};
constexpr auto members(Record<CommandHolder>)
{
    return record(optional("commands", &CommandHolder::commands));
}

void checkCommands(Reading& reading, std::string_view reply)
{
    const auto tree = readJsonObject(reply, reading.arena());
    reading.expect(tree.has_value(), "too long, too deep, or a name twice");
    const auto holder = reading.read<CommandHolder>();
    if (!holder || !holder->commands)
        return;
    const CommandList& list = *holder->commands;
    reading.expect(list.source == "acp" || list.source == "claude", "commands from nowhere");
    reading.expect(list.commands.size() <= 128, "too many commands");
    for (const Command& command : list.commands) {
        const bool isNamed = !command.name.empty() && command.name.size() <= 64 &&
                             command.name.find_first_of(" /\t\n") == command.name.npos;
        reading.expect(isNamed && command.description.value_or("").size() <= 512 && command.hint.value_or("").size() <= 256,
                       "a malformed command");
    }
}

} // namespace

std::string faultOfReply(std::string_view text)
{
    Reading reading(text);
    reading.read<Reply>();
    return reading.fault();
}

std::string faultOfStatus(std::string_view text, const core::SessionTarget& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    const auto target = reply->target ? reply->target->target() : Result<core::SessionTarget>(Error::InvalidTarget);
    reading.expect(target && *target == asked, "another session");
    reading.expect(reply->provider && reply->project && reply->state && reply->pending, "a needed member is missing");
    reading.expect(!reply->activity || reply->stateSequence, "a state without its number");
    checkCommands(reading, text);
    return reading.fault();
}

std::string faultOfSessionList(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkSessions(reading, *reply, asked);
    reading.expect(reply->after ? reply->after == asked.after : asked.after == 0, "another cursor");
    if (reading.isGood() && reply->nextAfter) {
        const std::uint64_t next = *reply->nextAfter;
        reading.expect(next >= 1 && (asked.after == 0 || next < asked.after), "a cursor that doesn't fall");
        reading.expect(!reply->sessions->empty() && reply->sessions->back().order == static_cast<std::int64_t>(next),
                       "a cursor that isn't the last session's");
    }
    return reading.fault();
}

std::string faultOfSessionOverview(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkOverview(reading, *reply, asked);
    checkSessions(reading, *reply, asked);
    reading.expect(!reply->nextAfter || (*reply->nextAfter > asked.after && !reply->sessions->empty()),
                   "a cursor that doesn't rise");
    return reading.fault();
}

std::string faultOfAttentionOverview(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto reply = reading.read<Reply>();
    if (!reply)
        return reading.fault();
    checkOverview(reading, *reply, asked);
    reading.expect(reply->attention && reply->attention->size() <= mostOnPage, "not 128 items or fewer");
    if (reading.isGood())
        checkAttentions(reading, *reply->attention, asked);
    reading.expect(!reply->nextAfter || (!reply->attention->empty() && reply->attention->back().id == reply->nextAfter),
                   "a cursor that isn't the last item's");
    return reading.fault();
}

std::string faultOfAttentionPage(std::string_view text, const AskedPage& asked)
{
    Reading reading(text);
    const auto page = reading.read<AttentionPage>();
    if (!page)
        return reading.fault();
    reading.expect(page->attention.size() <= 256, "more than 256 items");
    reading.expect(page->after == asked.after, "another cursor");
    checkAttentions(reading, page->attention, asked);
    return reading.fault();
}

} // namespace korvo::host::testing
