/*
 * Turns what sub-agents do into records of the session that they work for. `followTask` watches
 * calls of the `task` tool and admits the conversation that a running call names. `readOther`
 * takes the events of such a conversation, has `readEvent` read them as if that conversation were
 * the session, and passes the records on rewritten. Both share the lists in `State`. A pointer
 * into `agents` holds only until the next `admit`, which may erase or move entries. `endTasks`
 * belongs at the end of a turn, so that late updates of its calls no longer count as first ones.
 */
#include "host/provider/opencode/SubAgents.h"

#include "host/provider/Members.h"
#include "host/provider/opencode/Ids.h"

namespace korvo::host::opencode {
namespace {

constexpr std::uint32_t longRest = 9; // events of other sub-agents, after which one may give way

constexpr std::string_view limitNotice =
    "This session has more sub-agents than Korvo shows at once. Korvo still counts this one's usage, declines its "
    "requests and does not keep its messages.";
constexpr std::string_view foreignNotice =
    "Korvo ignored records from another OpenCode session that this session did not start. The session continues.";

bool contains(std::initializer_list<std::string_view> words, std::string_view word)
{
    return std::ranges::find(words, word) != words.end();
}

bool isRequest(std::string_view type) { return contains({"permission.asked", "question.asked"}, type); }
bool isWork(std::string_view type)
{
    return isRequest(type) || contains({"message.part.updated", "message.part.delta"}, type);
}
bool isEnd(std::string_view type) { return contains({"session.idle", "session.error"}, type); }

// Keeps the newest `most` entries in order of arrival, so the front one is the oldest. It doesn't
// look for duplicates: callers check before they add.
template <class Entry>
void remember(std::vector<Entry>& entries, std::size_t most, const Entry& entry)
{
    if (entries.size() == most)
        entries.erase(entries.begin());
    entries.push_back(entry);
}

// ---- Who is known ---------------------------------------------------------------------------------------------------

SubAgent* find(State& state, std::string_view session)
{
    const auto found = std::ranges::find(state.agents, keyOf(session), &SubAgent::session);
    return found == state.agents.end() ? nullptr : &*found;
}

std::ptrdiff_t countShown(const State& state)
{
    return std::ranges::count(state.agents, false, &SubAgent::isHidden);
}

// The first that has rested long enough gives way. False when there is none.
bool makeRoom(State& state, bool isShown)
{
    // `seen` holds the `tick` of the agent's last event or admission. Last seen at 20, an agent at
    // rest may go from tick 29 on; the unsigned difference stays right when `tick` wraps around.
    // When a shown place is wanted, hidden agents are passed over, since erasing one leaves as
    // many shown as before.
    const auto rests = [&](const SubAgent& agent) {
        return !agent.isWorking && state.tick - agent.seen >= longRest && !(isShown && agent.isHidden);
    };
    const auto resting = std::ranges::find_if(state.agents, rests);
    if (resting == state.agents.end())
        return false;
    state.agents.erase(resting);
    return true;
}

Result<SubAgent*> admit(State& state, std::string_view session, std::optional<std::uint32_t> prompt)
{
    // The entry is assigned whole, so `isWorking` falls back to true. `followTask` and `readOther`
    // correct that afterwards where the agent isn't working.
    if (SubAgent* const known = find(state, session)) {
        *known = {.session = known->session, .prompt = prompt, .isHidden = known->isHidden, .seen = state.tick};
        return known;
    }
    constexpr auto mostShown = static_cast<std::ptrdiff_t>(State::mostShown);
    // A shown place is sought first. With 32 shown and one of them rested, that one goes and the
    // newcomer is shown. With none rested the newcomer is hidden, and only at 48 in all must
    // another entry go, or the call fails.
    const bool hasRoom = countShown(state) >= mostShown && makeRoom(state, true);
    if (!hasRoom && state.agents.size() == State::mostAgents && !makeRoom(state, false))
        return Error::ProviderSubagentLimit;
    return &state.agents.emplace_back(SubAgent{.session = keyOf(session),
                                               .prompt = prompt,
                                               .isHidden = countShown(state) >= mostShown,
                                               .seen = state.tick});
}

// ---- What a sub-agent says ------------------------------------------------------------------------------------------

// For the session that it works for.
ProviderRecord rewritten(const Event& event, const SubAgent& agent, std::string_view session, ProviderRecord record)
{
    record.sessionId = event.session;
    record.parentToolId = session;
    // Nobody is asked on behalf of a hidden agent. A request from an earlier turn is closed: an
    // agent with `prompt` 3 differs from `prompts` 4, and one without a number differs from every
    // turn.
    if (isRequest(event.type) && agent.isHidden)
        record.outcome = RequestOutcome::Denied;
    else if (isRequest(event.type) && agent.prompt != event.state.prompts)
        record.outcome = RequestOutcome::Closed;
    // The record now bears the session's own id, so a Session or Turn record of a sub-agent would
    // pass for a change of the session itself. Both become plain statuses.
    if (record.kind == ProviderRecordKind::Session) {
        record.kind = ProviderRecordKind::Status;
        record.name = event.type;
        record.text.reset();
        record.phase.reset();
    } else if (record.kind == ProviderRecordKind::Turn) {
        record.kind = ProviderRecordKind::Status;
        record.text = record.name;
        record.name = "subAgentTurn";
        record.phase.reset();
    }
    return record;
}

Outcome readKnown(const Event& event, const LineContext& context, std::string_view session, SubAgent& agent)
{
    agent.seen = ++event.state.tick;
    // Work wakes the agent, an end puts it to rest, and other events leave it as it was. So a
    // `message.updated` that comes after `session.idle` doesn't keep a finished agent in its
    // place.
    agent.isWorking = isWork(event.type) || (agent.isWorking && !isEnd(event.type));
    if (agent.isHidden && !isEnd(event.type) && !isRequest(event.type) && event.type != "message.updated")
        return {};
    // The records are gathered in a list of their own, because they must be rewritten before they
    // reach the session's list.
    RecordList records(event.arena);
    TRY(readEvent({event.type, event.properties, session, event.state, event.arena, records}));
    for (const ProviderRecord& record : records.records())
        TRY(event.records.add(rewritten(event, agent, session, record)));
    // `agent` mustn't be used after this call: a nested task may admit another sub-agent, which
    // can move the entries of the vector.
    return event.type == "message.part.updated" ? followTask(event, context, session) : Outcome();
}

// ---- Calls that start one -------------------------------------------------------------------------------------------

void follow(State& state, std::string_view call, std::string_view status)
{
    const Key key = keyOf(call);
    const bool isOver = status == "completed" || status == "error";
    const auto task = std::ranges::find(state.tasks, key, &TaskCall::call);
    const bool isKnown = task != state.tasks.end();
    // An ended call stays ended, so a late "running" can't put it back among the tasks.
    if (std::ranges::find(state.endedTasks, key) != state.endedTasks.end())
        return;
    if (isOver && isKnown)
        state.tasks.erase(task);
    // At most 16 running calls are followed. One more is left out, and `isTheFirstTime` then
    // answers false for it.
    if (isOver)
        remember(state.endedTasks, State::mostTasks, key);
    else if (!isKnown && state.tasks.size() < State::mostTasks)
        state.tasks.push_back({.call = key});
}

// Marks the entry while it reads it, so a second question about the same call gets false. `follow`
// must have run before, as it makes the entry.
bool isTheFirstTime(State& state, std::string_view call)
{
    const auto task = std::ranges::find(state.tasks, keyOf(call), &TaskCall::call);
    return task != state.tasks.end() && !std::exchange(task->isTold, true);
}

// The sub-agent that a running call has started; none while it doesn't say.
Result<std::string_view> readStarted(const Event& event, const json::Value& part, std::string_view caller)
{
    if (!TRY(isAssistants(event.state, TRY(requiredIdentifier(part, "messageID")))))
        return std::string_view();
    const json::Value* metadata = optionalMember(part, "metadata");
    // `followTask` has already required `state` to be an object, so the result of `find` is used
    // unchecked. Metadata of the part itself takes precedence.
    if (const json::Value* const ofState = part.find("state")->find("metadata"); ofState && !metadata)
        metadata = ofState;
    if (!metadata)
        return std::string_view();
    const auto parent = TRY(optionalString(*metadata, "parentSessionId"));
    const auto session = TRY(optionalIdentifier(*metadata, "sessionId"));
    // Neither the session nor the caller can be started as a sub-agent here. A named parent must
    // be the caller; without a name the caller is assumed.
    const bool isOther = session && *session != event.session && *session != caller;
    return isOther && parent.value_or(caller) == caller ? *session : std::string_view();
}

} // namespace

Outcome readOther(const Event& event, const LineContext& context, std::string_view speaker)
{
    if (SubAgent* const agent = find(event.state, speaker))
        return readKnown(event, context, speaker, *agent);
    // The announcement of a conversation may come before the call that names it, so it is neither
    // reported nor noted as foreign.
    if (event.type == "session.created" || event.type == "session.updated")
        return {};
    const Key key = keyOf(speaker);
    if (std::ranges::find(event.state.foreign, key) != event.state.foreign.end())
        return {};
    // Turns found under this conversation's key show that it belongs to the session though
    // `agents` has no entry for it. It gets no prompt number, so its requests are closed, and it
    // rests unless this event is work.
    if (context.turns && TRY(context.turns->find(threadKey(speaker), event.arena))) {
        const auto agent = admit(event.state, speaker, std::nullopt);
        if (agent) {
            (*agent)->isWorking = false;
            return readKnown(event, context, speaker, **agent);
        }
        // Work without a place for it is an error. Other events go through a hidden entry that
        // isn't stored, so that an end or a `message.updated` is still read.
        if (isWork(event.type))
            return agent.error();
        SubAgent hidden{.session = key, .isHidden = true};
        return readKnown(event, context, speaker, hidden);
    }
    // The notice comes once while the key is remembered. After eight newer foreign conversations
    // the key is dropped, and the notice can come again.
    remember(event.state.foreign, State::mostForeign, key);
    ProviderRecord record = event.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    record.name = "provider_foreign_thread";
    record.text = foreignNotice;
    return event.records.add(record);
}

Outcome followTask(const Event& event, const LineContext& context, std::string_view caller)
{
    const json::Value part = event.member("part");
    if (TRY(requiredStringMember(part, "type")) != "tool" || TRY(requiredStringMember(part, "tool")) != "task")
        return {};
    const std::string_view status = TRY(requiredStringMember(TRY(requiredObject(part, "state")), "status"));
    const std::string_view call = TRY(requiredIdentifier(part, "callID"));
    follow(event.state, call, status);
    const std::string_view session = status == "running" ? TRY(readStarted(event, part, caller)) : std::string_view();
    if (session.empty())
        return {};

    const SubAgent* const parent = caller == event.session ? nullptr : find(event.state, caller);
    if (caller != event.session && !parent)
        return {};
    const SubAgent* const known = find(event.state, session);
    // These are read before `admit`, which resets `isWorking` in the same entry and can invalidate
    // both `known` and `parent`.
    const bool isNew = !known, wasWorking = known && known->isWorking, isFirst = isTheFirstTime(event.state, call);
    SubAgent* const agent =
        TRY(admit(event.state, session, parent ? parent->prompt : std::optional(event.state.prompts)));
    // A repeated update of a call already told mustn't wake an agent that has gone idle meanwhile.
    if (!isNew && !isFirst)
        agent->isWorking = wasWorking;

    const auto tell = [&](std::string_view name, std::string_view text) {
        ProviderRecord record = event.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
        record.parentToolId = session;
        record.name = name;
        record.text = text;
        if (name == "subAgentThread") {
            record.nativeThread = session;
            record.lifecycleDigest = std::array<char, 32>();
        }
        return event.records.add(record);
    };
    // A new agent is told as a thread and, on the first update of its call, as a turn. When a
    // second call names a known agent at rest, only the turn is told.
    if (isNew && !(context.turns && TRY(context.turns->find(threadKey(session), event.arena))))
        TRY(tell("subAgentThread", "started"));
    if (!wasWorking && isFirst)
        TRY(tell("subAgentTurn", "started"));
    return isNew && agent->isHidden ? tell("provider_subagent_limit", limitNotice) : Outcome();
}

// `follow` ignores these calls from now on. Sixteen running ones fill `endedTasks` and push out
// all older keys.
void endTasks(State& state)
{
    for (const TaskCall& task : state.tasks)
        remember(state.endedTasks, State::mostTasks, task.call);
    state.tasks.clear();
}

} // namespace korvo::host::opencode
