/*
 * Reads the links from sessions to their parents and carries a child's state up along them.
 * propagateToAncestors walks the links from the nearest parent on, describes the child as a
 * ChildView and hands it to mirrorChildIntoParent, which loads the parent's state and lets a
 * Mirror apply the steps that are missing. The state that comes out is then the child's state for
 * the next level, so the order from near to far matters. The walk ends at the first parent that
 * doesn't change.
 */
#include "host/session/SessionFamily.h"

#include "base/Arena.h"
#include "database/Store.h"
#include "host/session/StateStep.h"

namespace korvo::host {
namespace {

// The columns come in the same order as in selectAncestry, so that readLink can read the rows of
// both.
constexpr Sql selectParent = "SELECT parent,parent_incarnation,name,outlive FROM session_parents WHERE child=?";

// Nearest first, with whether the child's run is over for good.
constexpr Sql selectAncestry =
    "WITH RECURSIVE up(child,parent,incarnation,name,outlive,n) AS (SELECT child,parent,parent_incarnation,name,"
    "outlive,0 FROM session_parents WHERE child=?1 UNION ALL SELECT g.child,g.parent,g.parent_incarnation,g.name,"
    "g.outlive,n+1 FROM session_parents g JOIN up ON g.child=up.parent WHERE n<8) SELECT parent,incarnation,name,"
    "outlive,EXISTS(SELECT 1 FROM sessions s WHERE s.id=up.child AND s.state='ended') FROM up ORDER BY n";

struct Ancestor {
    ParentLink link;
    bool childHasEnded;
};

// Refuses an empty name, one of more than 32 bytes and any other character: "child-2" passes,
// "Child" doesn't.
bool isChildName(std::string_view name)
{
    return !name.empty() && name.size() <= 32 &&
           name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") == std::string_view::npos;
}

// Checks what the store gives before anyone uses it: both ids must parse, the name must be a
// child's name, and outlive must be 0 or 1. One bad link fails the whole ancestry.
Result<ParentLink> readLink(const StoreStatement& row)
{
    const auto parent = SessionId::fromHex(row.columnText(0));
    const auto incarnation = core::IncarnationId::fromHex(row.columnText(1));
    const std::int64_t outlive = row.columnInteger(3);
    if (!parent || !incarnation || !isChildName(row.columnText(2)) || outlive < 0 || outlive > 1)
        return Error::CorruptStorage;
    return ParentLink{*parent, *incarnation, std::string(row.columnText(2)), outlive == 1};
}

// The query counts n from 0 and goes on only while n is below 8, so there are at most nine rows.
// This bound also ends the walk should links ever form a circle. Each row's childHasEnded speaks
// of the session below the link, not of the parent.
Result<std::vector<Ancestor>> readAncestry(Store& store, const SessionId& session)
{
    const std::string child = session.text();
    std::vector<Ancestor> ancestry;
    auto rows = TRY(store.prepare(selectAncestry, child));
    while (TRY(rows.step()))
        ancestry.push_back({TRY(readLink(rows)), rows.columnInteger(4) != 0});
    return ancestry;
}

// One child of one parent, while the parent's state is brought in line.
class Mirror {
public:
    // Keeps references to all four arguments, so they have to outlive the object.
    Mirror(const StepContext& context, const core::SessionTarget& parent, SessionState& state, const ChildView& child)
        : context_(context), parent_(parent), state_(state), child_(child)
    {
    }

    // The three names are copied first, since listChild and isFromChild compare against them. Old
    // requests are dropped even when the child isn't at work, which is why dropOldRequests stands
    // first in the condition. If the child asked r1 before and asks r2 now, r1 is resolved,
    // nothing counts as mirrored, and r2 is opened.
    Result<bool> bringInLine()
    {
        // The state outlives this: what it names lies in the arena, like everything else in it.
        session_ = TRY(context_.arena.copy(child_.target.session.text()));
        host_ = TRY(context_.arena.copy(child_.target.host.text()));
        name_ = TRY(context_.arena.copy(child_.name));
        TRY(listChild());
        if (!TRY(dropOldRequests()) && atWork() && child_.request)
            TRY(step({.cause = SessionCause::RequestOpened, .request = requestInParent(*child_.request)}));
        return changed_;
    }

private:
    // A child out of sight still counts as at work, so it stays listed and is only marked as
    // uncertain.
    bool atWork() const
    {
        return child_.activity != SessionActivity::Idle && child_.activity != SessionActivity::Ended;
    }

    Outcome step(const CauseEvent& event)
    {
        // Gathers over all steps: one that changes nothing must not hide an earlier one that did.
        changed_ |= TRY(stepKnownState(context_, parent_, state_, event));
        return {};
    }

    Outcome listChild()
    {
        // A start time below 1 counts as unknown and gives way to the current time.
        const SessionChild child{.id = session_,
                                 .name = name_,
                                 .kind = ChildKind::KorvoChild,
                                 .host = host_,
                                 .startedAt = child_.startedAt >= 1 ? child_.startedAt : context_.now,
                                 .uncertain = child_.activity == SessionActivity::Uncertain};
        // A reference into the state that the steps change. The entry found is used only before a
        // step, and each step below is returned from at once.
        const auto& children = state_.facts.children;
        const auto listed =
            std::ranges::find_if(children, [&](const auto& entry) { return isSameChild(entry, child); });
        // A child that isn't listed and isn't at work leaves nothing to do; it must not be started
        // just to be ended.
        if (listed == children.end())
            return atWork() ? step({.cause = SessionCause::ChildStarted, .child = child}) : Outcome();
        if (!atWork())
            return step({.cause = SessionCause::ChildEnded, .child = child});
        if (listed->uncertain != child.uncertain)
            return step({.cause = SessionCause::ChildUncertainty, .child = child});
        return {};
    }

    // Whether the child's request is there already; what it asked before goes.
    Result<bool> dropOldRequests()
    {
        bool mirrored = false;
        const auto requests = state_.facts.requests; // a copy: the steps change the list
        for (const AttentionRequest& request : requests) {
            // Requests of the parent itself and of its other children stay as they are.
            if (!isFromChild(request))
                continue;
            if (atWork() && child_.request && request.kind == child_.request->kind && request.id == child_.request->id)
                mirrored = true;
            else
                TRY(step({.cause = SessionCause::RequestResolved, .request = request}));
        }
        return mirrored;
    }

    bool isFromChild(const AttentionRequest& request) const
    {
        // A request without a host counts as one from the parent's own host, so it matches only a
        // child on that host.
        return request.source == RequestSourceKind::KorvoChild && request.sourceId == session_ &&
               (request.sourceHost ? *request.sourceHost == host_ : parent_.host == child_.target.host);
    }

    // Keeps the id and the kind but names the direct child as the source. A request of C below B
    // below A thus shows in B as coming from C, and in A as coming from B.
    AttentionRequest requestInParent(const AttentionRequest& request) const
    {
        return {.id = request.id,
                .kind = request.kind,
                .source = RequestSourceKind::KorvoChild,
                .sourceId = session_,
                .sourceHost = host_,
                .sourceName = name_};
    }

    const StepContext& context_;
    const core::SessionTarget& parent_;
    SessionState& state_;
    const ChildView& child_;
    std::string_view session_;
    std::string_view host_;
    std::string_view name_;
    bool changed_ = false;
};

} // namespace

Result<std::optional<ParentLink>> readSessionParent(Store& store, const SessionId& session)
{
    const std::string child = session.text();
    auto row = TRY(store.prepare(selectParent, child));
    // No row means a session without a parent, which is not an error.
    if (!TRY(row.step()))
        return std::optional<ParentLink>();
    return std::optional(TRY(readLink(row)));
}

Result<bool> isInTreeOf(Store& store, const SessionId& ancestor, const SessionId& session)
{
    if (session == ancestor)
        return true;
    const auto ancestry = TRY(readAncestry(store, session));
    // Compares ids alone, so a link made by an earlier run of the ancestor counts as well.
    return std::ranges::any_of(ancestry, [&](const Ancestor& above) { return above.link.parent == ancestor; });
}

Result<std::optional<SessionState>> mirrorChildIntoParent(Store& store, const core::SessionTarget& parent,
                                                          const ChildView& child, std::int64_t now, Arena& arena)
{
    auto state = TRY(readSessionState(store, parent.session, arena));
    // A parent without a state, in another run than the link names, or already ended is left
    // alone. To the caller this looks the same as no change.
    if (!state || state->incarnation != parent.incarnation || state->facts.ended)
        return std::optional<SessionState>();
    const StepContext context{store, arena, now, {}};
    if (!TRY(Mirror(context, parent, *state, child).bringInLine()))
        return std::optional<SessionState>();
    return state;
}

Outcome propagateToAncestors(Store& store, const core::SessionTarget& target, SessionState state, std::int64_t now,
                             Arena& arena)
{
    core::SessionTarget child = target;
    for (const auto& [link, childHasEnded] : TRY(readAncestry(store, target.session))) {
        // A child that was lost without an exit status stays "uncertain" itself; its parent must not wait for it.
        const SessionActivity activity = childHasEnded ? SessionActivity::Ended : activityOf(state.facts);
        ChildView view{.target = child, .name = link.name, .activity = activity, .startedAt = state.startedAt};
        // Only the first request goes up; the next one follows when the state changes again and is
        // carried up anew.
        if (!state.facts.requests.empty())
            view.request = state.facts.requests.front();
        // Links hold no host, so the sessions above are taken to be on the host of the target.
        const core::SessionTarget parent{target.host, link.parent, link.parentIncarnation};
        auto changed = TRY(mirrorChildIntoParent(store, parent, view, now, arena));
        // What this parent shows to those above is unchanged, so going further would bring them
        // nothing new.
        if (!changed)
            return {};
        child = parent;
        // From here on the parent plays the child's part, and its activity, start time and
        // requests are what the next level sees.
        state = std::move(*changed);
    }
    return {};
}

} // namespace korvo::host
