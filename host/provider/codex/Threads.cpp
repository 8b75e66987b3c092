/*
 * Deals with lines from threads other than the session's own. `readOtherThread` finds the
 * sub-agent that speaks, or admits it, and lets `SubAgentLine` translate the line; what belongs to
 * no known sub-agent goes to `passOver`. `followSubAgents` works from the other side: it reads the
 * items by which a thread starts or addresses sub-agents, and notes which own turn they work for.
 * Both rely on the limited list of places in the state, where a newcomer may take over the place
 * of one that rests.
 */
#include "host/provider/codex/Threads.h"

#include "base/Text.h"
#include "host/provider/RequestIds.h"
#include "host/provider/codex/Items.h"
#include "host/provider/codex/Notifications.h"
#include "host/provider/codex/ServerRequests.h"
#include "host/provider/codex/Turns.h"

namespace korvo::host::codex {
namespace {

// Counted in `State::tick`: one that last spoke at tick 20 may give way from tick 29 on.
constexpr std::uint32_t longRest = 9; // lines of other sub-agents, after which one may give way

constexpr std::string_view limitNotice =
    "This session has more sub-agents than Korvo shows at once. Korvo still counts this one's usage and can interrupt "
    "it, declines its requests and does not keep its messages.";
constexpr std::string_view foreignNotice =
    "Korvo ignored records from another Codex conversation that this session did not start. The session continues.";
constexpr std::string_view turnNotice =
    "Korvo ignored a sub-agent turn that started while its earlier turn was still running, or for another turn of the "
    "session.";
constexpr std::string_view hiddenAsks =
    "Korvo declined a sub-agent's request because this session has more sub-agents than Korvo shows at once.";
constexpr std::string_view idleAsks =
    "Korvo declined a sub-agent's request because no turn was running to show it under.";
constexpr std::string_view strangeTurnAsks =
    "Korvo declined a sub-agent's request because it named a turn the sub-agent is not running.";
constexpr std::string_view foreignAsks =
    "Korvo declined a request from another Codex conversation that this session did not start.";

// The limit is the capacity of `ShortId` in bytes, so ids from outside have to pass this before
// they are stored in one.
bool fits(std::string_view id)
{
    return !id.empty() && id.size() <= 64 && isUtf8(id) && !id.contains('\0');
}

std::string_view threadOf(const Line& line)
{
    if (const std::string_view thread = textIn(line.params, "threadId"); !thread.empty())
        return thread;
    // This notification carries its id within the `thread` object, so the look at `threadId` above
    // finds nothing.
    const json::Value* const thread = line.method == "thread/started" ? line.params.find("thread") : nullptr;
    return thread ? textIn(*thread, "id") : std::string_view();
}

// The pointer leads into the vector and is good only until another sub-agent is admitted, which
// may move the entries.
SubAgent* find(State& state, std::string_view thread)
{
    const auto found =
        std::ranges::find_if(state.agents, [&](const SubAgent& agent) { return agent.thread.view() == thread; });
    return found == state.agents.end() ? nullptr : &*found;
}

// ---- Who is known ---------------------------------------------------------------------------------------------------

// The one that has rested longest enough, from where the last search ended.
SubAgent* findResting(State& state, bool isShown)
{
    // The search goes once round from the cursor: with 48 places and the cursor at 47 it looks at
    // 47, 0, 1 and so on, so that it isn't always the first places that are given away. One with a
    // turn under way is never taken. With `isShown`, hidden ones are passed over, as their place
    // wouldn't make room among the shown.
    for (std::size_t step = 0; step < state.agents.size(); ++step) {
        SubAgent& agent = state.agents[(state.cursor + step) % state.agents.size()];
        if (agent.turn.view().empty() && state.tick - agent.seen >= longRest && !(isShown && agent.isHidden))
            return &agent;
    }
    return nullptr;
}

std::size_t countShown(const State& state)
{
    return static_cast<std::size_t>(
        std::ranges::count_if(state.agents, [](const SubAgent& agent) { return !agent.isHidden; }));
}

// Finds a place in three steps: once 32 are shown, that of a shown one at rest; otherwise a new
// place while there are fewer than 48; at last that of any one at rest. If all of them are busy or
// spoke too recently, it fails with `ProviderSubagentLimit`.
Result<SubAgent*> admit(State& state, std::string_view thread, std::string_view tool)
{
    if (!fits(thread))
        return Error::InvalidIdentifier;
    // Two sub-agents never share a tool id here. If one call starts the threads "t1" and "t2", the
    // first gets the id of the call and the second uses "t2" as its own.
    const auto hasTool = [&](const SubAgent& agent) { return agent.tool.view() == tool; };
    const bool isOwnTool = fits(tool) && std::ranges::none_of(state.agents, hasTool);
    SubAgent* place = countShown(state) >= State::mostShown ? findResting(state, true) : nullptr;
    if (!place && state.agents.size() < State::mostAgents)
        place = &state.agents.emplace_back(SubAgent{.isHidden = true}); // until it's counted
    if (!place)
        place = findResting(state, false);
    if (!place)
        return Error::ProviderSubagentLimit;
    // Takes the former holder out of the count below. If 32 were shown and one of them gives way,
    // 31 are left and the newcomer is shown; without this line the count would stay at 32 and hide
    // it. The assignment also clears the former holder's turn, root and notice mark.
    place->isHidden = true;
    *place = {.thread = ShortId(thread),
              .tool = ShortId(isOwnTool ? tool : thread),
              .seen = state.tick,
              .isHidden = countShown(state) >= State::mostShown};
    // The next search begins behind this place; after place 47 it wraps to 0.
    state.cursor = static_cast<std::uint8_t>((place - state.agents.data() + 1) % State::mostAgents);
    return place;
}

// Tells of it once, also to the store, which knows it again when its place here was taken.
Result<SubAgent*> registerThread(const Line& line, std::string_view thread, std::string_view tool)
{
    if (SubAgent* const known = find(line.state, thread))
        return known;
    const TurnLookup* const turns = line.context.turns;
    // A thread that lost its place is still in the store, with the call it belongs to. That owner
    // goes before the `tool` passed in, and the start isn't told a second time.
    const auto stored = turns ? TRY(turns->find(threadKey(thread), line.arena)) : std::nullopt;
    SubAgent* const agent = TRY(admit(line.state, thread, stored ? stored->owner : tool));
    if (stored)
        return agent;
    ProviderRecord record = line.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    record.name = "subAgentThread";
    record.text = "started";
    record.nativeThread = thread;
    // Taken from the entry, not from the parameter, since `admit` may have replaced the tool id by
    // the thread's.
    record.parentToolId = TRY(line.arena.copy(agent->tool.view()));
    record.lifecycleDigest = LineDigest();
    TRY(line.records.add(record));
    return agent;
}

// ---- What a sub-agent says ------------------------------------------------------------------------------------------

class SubAgentLine {
public:
    // Meant for one line only: it keeps references to the line and to the sub-agent's place in the
    // state.
    SubAgentLine(const Line& line, SubAgent& agent) : line_(line), agent_(agent) {}

    Outcome read()
    {
        // Having just spoken, this sub-agent doesn't count as resting, so it can't lose its place
        // to one that its own line brings in.
        agent_.seen = ++line_.state.tick;
        const OwnTurn& own = line_.state.own;
        // Copies, because records outlive the entry's present contents. The turn is the one before
        // this line, also after `readTurn` has changed the entry. An empty command means that no
        // own turn is active.
        speaker_ = {.thread = TRY(copy(agent_.thread)),
                    .turn = TRY(copy(agent_.turn)),
                    .tool = TRY(copy(agent_.tool)),
                    .command = own.running().empty() ? std::string_view() : TRY(copy(own.command))};
        // A message with an id waits for an answer, so it is handled before anything else, also
        // for a hidden sub-agent.
        if (optionalMember(line_.message, "id"))
            return readRequest();
        // `exchange` sets the mark and gives back the old one, so the notice comes once for as
        // long as the sub-agent holds its place.
        if (agent_.isHidden && !std::exchange(agent_.isNoted, true))
            TRY(tell("provider_subagent_limit", limitNotice));
        // Hidden ones get here too; only their requests, edits and items are held back.
        if (const Notification* const known = findNotification(line_.method))
            return readNotification(line_, *known, &speaker_);
        if (const Notification* const known = findProgress(line_.method))
            return readEdit(*known);
        return readLifecycle();
    }

private:
    Result<std::string_view> copy(const ShortId& id) const { return line_.arena.copy(id.view()); }

    bool isShownNow() const { return !agent_.isHidden && !speaker_.command.empty(); }
    // A line without a turn id reads as empty text, which would match a resting sub-agent if the
    // second test weren't there.
    bool isOfPresentTurn() const { return textIn(line_.params, "turnId") == speaker_.turn && !speaker_.turn.empty(); }

    ProviderRecord record(ProviderRecordKind kind = ProviderRecordKind::Status) const
    {
        ProviderRecord record = line_.record(kind, ProviderRecordScope::Session);
        record.nativeThread = speaker_.thread;
        record.parentToolId = speaker_.tool;
        // The record belongs to the own turn while one is active, otherwise to the session alone.
        if (!speaker_.command.empty()) {
            record.scope = ProviderRecordScope::Turn;
            record.turnId = speaker_.command;
        }
        return record;
    }

    Outcome tell(std::string_view name, std::string_view text) const
    {
        ProviderRecord notice = line_.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
        notice.name = name;
        notice.text = text;
        notice.nativeThread = speaker_.thread;
        notice.parentToolId = speaker_.tool;
        return line_.records.add(notice);
    }

    Outcome readRequest()
    {
        if (agent_.isHidden)
            return declineServerRequest(line_, hiddenAsks);
        // The sub-agent must work for the present own turn, not just during it. One noted for
        // prompt 3 is declined while prompt 4 runs, and so is one whose prompt isn't known.
        if (speaker_.command.empty() || agent_.prompt != line_.state.prompts)
            return declineServerRequest(line_, idleAsks);
        if (!isOfPresentTurn())
            return declineServerRequest(line_, strangeTurnAsks);
        return line_.records.add(TRY(readServerRequest(line_, &speaker_)));
    }

    // Approvals are asked for by naming an edit, so those have to be known.
    Outcome readEdit(const Notification& known)
    {
        if (known.method != "item/fileChange/patchUpdated" || !isShownNow() || !isOfPresentTurn())
            return {};
        ProviderRecord edit = TRY(readProgress(line_, known));
        edit.turnId = speaker_.command;
        speaker_.sign(edit);
        return line_.records.add(edit);
    }

    Outcome readLifecycle()
    {
        const std::string_view method = line_.method;
        if (method == "turn/started" || method == "turn/completed")
            return readTurn();
        if (method == "item/started" || method == "item/completed")
            return readItemOf();
        if (method == "item/agentMessage/delta")
            return {};
        if (method == "thread/started")
            return tellWith("thread/started", TRY(requiredMember(line_.params, "thread")));
        if (method == "error")
            return tellWith("error", line_.params,
                            TRY(optionalString(TRY(requiredMember(line_.params, "error")), "message")));
        if (method != "serverRequest/resolved")
            return Error::UnsupportedProviderVariant;
        // The key is built just as in `readServerRequest`, so the cancellation names the same
        // request as the record that asked.
        ProviderRecord closing = record(ProviderRecordKind::ApprovalCancelled);
        closing.requestId = TRY(providerRequestKey(TRY(requiredMember(line_.params, "requestId")), line_.arena));
        closing.controlStatus = ControlStatus::Cancelled;
        return line_.records.add(closing);
    }

    Outcome tellWith(std::string_view name, const json::Value& data, ProviderRecord::Text text = {}) const
    {
        ProviderRecord told = record();
        told.name = name;
        told.text = text;
        told.data = wholeLine(data);
        return line_.records.add(told);
    }

    Outcome readTurn()
    {
        const json::Value turn = TRY(requiredObject(line_.params, "turn"));
        const std::string_view id = TRY(requiredIdentifier(turn, "id"));
        const auto end = TRY(readTurnEnd(line_, turn));
        // Passes over an end that was told before, and the end of a turn that `takeTurn` didn't
        // accept.
        if (end && agent_.turn.view() != id)
            return {};
        if (!end && !TRY(takeTurn(turn, id)))
            return {};
        if (end) {
            // Drops the oldest of the four tags: a, b, c, d turns into b, c, d, a, and the last is
            // then overwritten with the new one.
            std::ranges::rotate(agent_.ended, agent_.ended.begin() + 1);
            agent_.ended.back() = tagOf(id);
            // From here on the sub-agent rests, which is what lets `findResting` give its place
            // away.
            agent_.turn = {};
        }
        ProviderRecord told = record();
        told.name = "subAgentTurn";
        told.text = end ? textIn(turn, "status") : "started";
        told.eventId = id;
        told.lifecycleDigest = line_.digest();
        if (const json::Value* const error = optionalMember(turn, "error"))
            told.data = wholeLine(*error);
        return line_.records.add(told);
    }

    // False when it was told before, or can't be a turn of this session's.
    Result<bool> takeTurn(const json::Value& turn, std::string_view id)
    {
        if (!fits(id))
            return Error::InvalidIdentifier;
        if (agent_.turn.view() == id || std::ranges::find(agent_.ended, tagOf(id)) != agent_.ended.end())
            return false;
        const TurnLookup* const turns = line_.context.turns;
        const auto known = turns ? TRY(turns->find(threadTurnKey(speaker_.thread, id), line_.arena)) : std::nullopt;
        // The store knows turns that the four tags no longer cover. A stored turn is taken up
        // again only if it hasn't ended and its start was this very line.
        if (known && (known->completed || known->started != line_.digest()))
            return false;
        const std::string_view root = TRY(optionalString(turn, "rootTurnId")).value_or("");
        const bool isOfPresent = !root.empty() && root == line_.state.own.running();
        // Say the sub-agent is noted for root A while B runs. A turn with root B moves it over to
        // B. One with root A, or with none, is taken but leaves its root and prompt alone, so its
        // requests are declined. One with root C is ignored with a notice.
        const bool isWelcome = root.empty() || agent_.root == 0 || isOfPresent || agent_.root == tagOf(root);
        if (!agent_.turn.view().empty() || !isWelcome) {
            TRY(tell("provider_subagent_turn_ignored", turnNotice));
            return false;
        }
        // Only a turn that names the active own turn renews the prompt number, and `readRequest`
        // asks for that number.
        if (isOfPresent) {
            agent_.root = tagOf(root);
            agent_.prompt = line_.state.prompts;
        }
        agent_.turn = ShortId(id);
        return true;
    }

    Outcome readItemOf()
    {
        if (!isOfPresentTurn())
            return {};
        const SubAgent caller = agent_; // its place may move when others come
        // Comes before the test for hidden ones, so that their sub-agents are followed as well. It
        // may enlarge the vector, after which `agent_` can dangle: below, only `caller` and
        // `speaker_` may be used.
        TRY(followSubAgents(line_, &caller));
        if (caller.isHidden)
            return {};
        ProviderRecord base = record();
        speaker_.sign(base);
        if (!speaker_.command.empty())
            return readItem(line_, base);

        // No turn is under way to show it in: a word on what was done has to do.
        RecordList items(line_.arena);
        // The same line and state, but with a list of its own: `readItem` does its work as usual,
        // while its records stay out of the real list.
        const Line apart{line_.message, line_.method, line_.params, line_.context, line_.state, line_.arena, items};
        TRY(readItem(apart, base));
        for (const ProviderRecord& item : items.records()) {
            // The item was read in any case, but only its completion is told, so that each item
            // isn't mentioned twice.
            if (line_.method != "item/completed")
                break;
            ProviderRecord told = record();
            told.name = item.name.value_or(nameOf(item.kind));
            told.text = item.text;
            told.eventId = item.eventId;
            TRY(line_.records.add(told));
        }
        return {};
    }

    const Line& line_;
    SubAgent& agent_;
    Speaker speaker_;
};

// ---- Threads of nobody here -----------------------------------------------------------------------------------------

// A sub-agent may speak before the call that started it has told its thread.
bool beginsForOwnTurn(const Line& line)
{
    const json::Value* const turn = line.method == "turn/started" ? line.params.find("turn") : nullptr;
    // Without an active turn this is empty and would equal a missing `rootTurnId`, hence the test
    // below.
    const std::string_view running = line.state.own.running();
    return turn && !running.empty() && textIn(*turn, "rootTurnId") == running;
}

Outcome passOver(const Line& line, std::string_view thread)
{
    // Codex waits for an answer even when the thread is nobody's here.
    if (optionalMember(line.message, "id"))
        return declineServerRequest(line, foreignAsks);
    // How it stands is told of sub-agents, too, before anybody can know that they are.
    if (findNotification(line.method) || line.method == "thread/started")
        return {};
    // An id that doesn't fit can't be remembered, so its notice comes each time. Others are told
    // of once while they are among the latest 8.
    if (fits(thread)) {
        std::vector<ShortId>& foreign = line.state.foreign;
        if (std::ranges::any_of(foreign, [&](const ShortId& known) { return known.view() == thread; }))
            return {};
        remember(foreign, State::mostForeign, ShortId(thread));
    }
    ProviderRecord record = line.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    record.name = "provider_foreign_thread";
    record.text = foreignNotice;
    return line.records.add(record);
}

} // namespace

Result<bool> readOtherThread(const Line& line)
{
    const std::string_view thread = threadOf(line);
    const std::string_view own = line.context.nativeSession;
    // False hands the line back to the caller as one for the own thread. That includes lines that
    // name no thread, and all lines before the session's id is known.
    if (own.empty() || thread.empty() || thread == own)
        return false;
    SubAgent* agent = find(line.state, thread);
    // The store is asked only when the state doesn't have the thread, as for one whose place was
    // taken.
    const bool isKnown = line.context.turns && !agent && TRY(line.context.turns->find(threadKey(thread), line.arena));
    // The latest spawning call is taken as the parent. If there is none, its id is empty and
    // `admit` falls back on the thread's own id.
    if (isKnown || (!agent && beginsForOwnTurn(line)))
        agent = TRY(registerThread(line, thread, line.state.spawning.view()));
    TRY(agent ? SubAgentLine(line, *agent).read() : passOver(line, thread));
    return true;
}

Outcome followSubAgents(const Line& line, const SubAgent* caller)
{
    const json::Value* const item = optionalMember(line.params, "item");
    if (!item)
        return {};
    const std::string_view type = textIn(*item, "type"), id = textIn(*item, "id");
    // Registers the thread in any case, but notes whom it works for only if it is new and has no
    // root yet. An older one that is merely spoken to gets that from its next turn, in `takeTurn`.
    const auto follow = [&](std::string_view thread, bool isNew) -> Outcome {
        SubAgent* const agent = TRY(registerThread(line, thread, id));
        if (!isNew || agent->root != 0)
            return {};
        // A sub-agent's own sub-agents inherit its root, so all of them lead back to the turn of
        // the session that began the work.
        agent->root = caller ? caller->root : tagOf(line.state.own.running());
        agent->prompt = caller ? caller->prompt : line.state.prompts;
        return {};
    };
    if (type == "subAgentActivity") {
        const std::string_view kind = textIn(*item, "kind");
        return kind == "started" || kind == "interacted" ? follow(textIn(*item, "agentThreadId"), kind == "started")
                                                         : Outcome();
    }
    const std::string_view tool = textIn(*item, "tool");
    if (type != "collabAgentToolCall" || (tool != "spawnAgent" && tool != "resumeAgent" && tool != "sendInput"))
        return {};
    const bool isNew = tool == "spawnAgent";
    // Remembered while the call runs, for a thread that speaks before the call has named it. The
    // completed item clears it, since the threads are then listed below.
    if (isNew)
        line.state.spawning = line.method == "item/started" && fits(id) ? ShortId(id) : ShortId();
    if (textIn(*item, "status") != "completed")
        return {};
    // An entry that isn't text becomes an empty id, which `admit` refuses, so the whole line
    // fails.
    for (const json::Value& thread : TRY(requiredMember(*item, "receiverThreadIds")).elements())
        TRY(follow(thread.string().value_or(""), isNew));
    return {};
}

} // namespace korvo::host::codex
