/*
 * Keeps the session's list of children in step with what an agent program reports of its
 * sub-agents and background tasks. `followChildWork` first looks whether the records concern
 * children at all, then loads the stored list and passes the records to `ChildFollower` in order.
 * The follower changes its own copy of the list and applies a session event for each change, so
 * that a later record of the same batch sees what an earlier one did. Children of the kind
 * `KorvoChild` are left alone throughout.
 */
#include "host/ingest/ChildWork.h"

#include "base/Text.h"
#include "host/ingest/TurnMoves.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/claude/Words.h"
#include "host/session/SessionTransitions.h"

#include <algorithm>

namespace korvo::host {
namespace {

using claude::SystemSubtype;

constexpr std::size_t longestName = 512;

bool endsTool(const ProviderRecord& record)
{
    return record.toolId && record.toolStatus && isFinal(*record.toolStatus);
}

// The call has its data once it's whole: what the sub-agent is to do stands there.
bool startsSubAgent(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::ToolCall && protocolOf(record.provider).hasTasks && record.toolId &&
           record.hasData() && (record.name == "Agent" || record.name == "Task") && !endsTool(record);
}

// Of the background events only a task's start and update count here. Another subtype gives
// nothing, though a record with a final status still ends its child through `endsTool`.
std::optional<SystemSubtype> taskEvent(const ProviderRecord& record)
{
    const bool isTask = record.kind == ProviderRecordKind::ToolCall && protocolOf(record.provider).hasTasks &&
                        record.origin == RecordOrigin::Background && record.toolId && record.name;
    const auto subtype = isTask ? valueNamed<SystemSubtype>(*record.name) : std::nullopt;
    return subtype == SystemSubtype::TaskStarted || subtype == SystemSubtype::TaskUpdated ? subtype : std::nullopt;
}

// How Codex and OpenCode tell of a sub-agent: it has a conversation of its own.
bool isSubAgentTurn(const ProviderRecord& record)
{
    return record.kind == ProviderRecordKind::Status && record.name == "subAgentTurn" && record.nativeThread;
}

bool losesSight(const ProviderRecord& record)
{
    return record.name == outputLostRecordName;
}

class ChildFollower {
public:
    ChildFollower(Store& store, const core::SessionTarget& session, std::int64_t now, Arena& arena)
        : store_(store), session_(session), now_(now), arena_(arena), host_(session.host.text())
    {
    }

    // Without a stored state, or with that of another incarnation, the list stays empty, so that
    // children of an earlier run aren't ended or doubted in this one.
    Outcome begin()
    {
        if (const auto state = TRY(readSessionState(store_, session_.session, arena_));
            state && state->incarnation == session_.incarnation)
            children_ = state->facts.children;
        return {};
    }

    // The order of the checks matters. A task event with a final status has to pass by
    // `followTask` and reach the end below, or its child would stay listed.
    Outcome follow(const ProviderRecord& record)
    {
        if (isSubAgentTurn(record))
            return record.text == "started" ? start(*record.nativeThread, "Sub-agent", ChildKind::HarnessSubagent)
                                            : end(*record.nativeThread);
        if (losesSight(record))
            return doubtAll();
        if (endsTurn(record))
            return endDoubted();
        if (startsSubAgent(record))
            return start(*record.toolId, textIn(record, "description").value_or(*record.name),
                         ChildKind::HarnessSubagent);
        if (taskEvent(record) && !endsTool(record))
            return followTask(record);
        if (!endsTool(record))
            return {};
        // A task is listed under its own id when it runs in the background, and otherwise under
        // the call that began it, so both are ended. If task "t" of call "c" never left the
        // foreground, ending "t" finds nothing and ending "c" removes the child.
        TRY(end(*record.toolId));
        return taskEnds(record) ? end(record.parentToolId.value_or("")) : Outcome();
    }

private:
    // A call that goes on in the background lives on as its task. Where nothing says so, it ends with its result.
    Outcome followTask(const ProviderRecord& task)
    {
        const std::string_view call = task.parentToolId.value_or("");
        const SessionChild* const caller = find(call);
        const std::string_view name = caller ? caller->name : textIn(task, "description").value_or("Background task");
        const ChildKind kind = caller ? caller->kind : ChildKind::BackgroundTask;
        const auto background = isInBackground(task);
        // The child moves from the call's id to the task's and keeps its name and kind. These are
        // read beforehand because `caller` points into the list, and ending the call removes that
        // entry. When the same is reported again, the call is no longer found and the task is
        // already listed, so nothing changes.
        if (background == true) {
            TRY(end(call));
            return start(*task.toolId, name, kind);
        }
        // Nothing is known of the background here, so the child goes under the call, where its
        // result will end it. An explicit false starts nothing, and neither does a call that is
        // listed already.
        const bool isNew = !background && !caller && taskEvent(task) == SystemSubtype::TaskStarted;
        return isNew ? start(call.empty() ? *task.toolId : call, name, kind) : Outcome();
    }

    static bool taskEnds(const ProviderRecord& record)
    {
        return record.origin == RecordOrigin::Background && record.kind == ProviderRecordKind::ToolCall;
    }

    Outcome start(std::string_view id, std::string_view name, ChildKind kind)
    {
        // A repeated start is no error and keeps the first name and time.
        if (find(id))
            return {};
        const SessionChild child{.id = id,
                                 .name = name.empty() ? id : utf8Prefix(name, longestName),
                                 .kind = kind,
                                 .host = host_,
                                 .startedAt = now_};
        children_.push_back(child);
        return applySessionEvent(store_, session_, {.cause = SessionCause::ChildStarted, .child = child}, now_);
    }

    Outcome end(std::string_view id)
    {
        const SessionChild* const known = find(id);
        if (!known)
            return {};
        // The copy is needed for the event: `known` points into the list and is no longer valid
        // once the entry is erased.
        const SessionChild child = *known;
        children_.erase(children_.begin() + (known - children_.data()));
        return applySessionEvent(store_, session_, {.cause = SessionCause::ChildEnded, .child = child}, now_);
    }

    // Their ends may have been lost.
    Outcome doubtAll()
    {
        for (SessionChild& child : children_) {
            // `exchange` marks the child and gives the earlier mark, so that one already in doubt
            // causes no second event. The kind is tested first, which keeps the mark off a
            // `KorvoChild`.
            if (child.kind == ChildKind::KorvoChild || std::exchange(child.uncertain, true))
                continue;
            const CauseEvent doubt{.cause = SessionCause::ChildUncertainty, .child = child};
            TRY(applySessionEvent(store_, session_, doubt, now_));
        }
        return {};
    }

    // A session that has gone on without another word of them doesn't wait for them.
    Outcome endDoubted()
    {
        const auto children = children_; // ending one changes the list
        // Children that aren't in doubt stay: background work may outlast the turn.
        for (const SessionChild& child : children)
            if (child.kind != ChildKind::KorvoChild && child.uncertain)
                TRY(end(child.id));
        return {};
    }

    // The pointer holds until the list next changes. A `KorvoChild` is skipped even when its id is
    // the same, so no report of the agent program can end it.
    const SessionChild* find(std::string_view id) const
    {
        const auto found = std::ranges::find_if(children_, [&](const SessionChild& child) {
            return child.kind != ChildKind::KorvoChild && child.id == id;
        });
        return found == children_.end() ? nullptr : &*found;
    }

    std::optional<std::string_view> textIn(const ProviderRecord& record, std::string_view member)
    {
        const auto data = json::parse(record.data.text, arena_);
        return data ? textAt(*data, member) : std::nullopt;
    }

    // There are three answers: yes, no, and nothing when the flag is missing or the data can't be
    // parsed. An update carries the flag within "patch", as in {"patch":{"is_backgrounded":true}};
    // when there is a patch, the outer object isn't asked.
    std::optional<bool> isInBackground(const ProviderRecord& task)
    {
        const auto data = json::parse(task.data.text, arena_);
        const json::Value* const patch = data ? data->find("patch") : nullptr;
        const json::Value* const value = !data ? nullptr : (patch ? *patch : *data).find("is_backgrounded");
        return value ? value->boolean() : std::nullopt;
    }

    Store& store_;
    const core::SessionTarget& session_;
    const std::int64_t now_;
    Arena& arena_;
    const std::string host_;
    std::vector<SessionChild> children_;
};

} // namespace

Outcome followChildWork(Store& store, const core::SessionTarget& session, std::span<const ProviderRecord> records,
                        std::int64_t now)
{
    // This spares reading the session's state for output without news of children. It has to name
    // every kind of record that `follow` acts on: one that is left out would be missed whenever it
    // came without the others.
    const bool concerns = std::ranges::any_of(records, [](const ProviderRecord& record) {
        return startsSubAgent(record) || taskEvent(record) || endsTool(record) || isSubAgentTurn(record) ||
               losesSight(record) || endsTurn(record);
    });
    if (!concerns)
        return {};
    // The follower keeps a reference to the arena, so the arena is declared first and outlives it.
    Arena arena;
    ChildFollower follower(store, session, now, arena);
    // Without the stored list, the end of a child from an earlier batch would find nothing and be
    // passed over.
    TRY(follower.begin());
    for (const ProviderRecord& record : records)
        TRY(follower.follow(record));
    return {};
}

} // namespace korvo::host
