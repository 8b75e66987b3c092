/*
 * Decides when a following client is owed a page and builds that page from the store. Notices of
 * change only set marks; due() turns these into a time, and next() reads the present state, writes
 * it and takes the marks back. Open attentions are read anew for each page from the last
 * acknowledged one, while settled ones are followed by their place in the log. A failed page
 * leaves the marks and that place as they were, so it stays due.
 */
#include "host/view/follow/AttentionFeed.h"

#include "base/JsonRecord.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/Reply.h"
#include "host/session/Access.h"
#include "host/session/SessionFamily.h"
#include "host/view/AttentionItems.h"
#include "host/view/AttentionList.h"
#include "host/view/OverviewRevision.h"
#include "host/view/OwnerConfirmationRequests.h"
#include "host/view/SessionTexts.h"
#include "host/view/follow/ClearedLog.h"

namespace korvo::host {
namespace {

// Drops the middle and keeps the order. Of 8 ids with room for 5, the first 2 and the last 3
// remain; with room for 1 it is the last, and with 0 none.
void keepBothEnds(std::vector<std::int64_t>& ids, std::size_t most)
{
    if (ids.size() <= most)
        return;
    const auto middle = ids.begin() + static_cast<std::ptrdiff_t>(most / 2);
    ids.erase(middle, ids.end() - static_cast<std::ptrdiff_t>(most - most / 2));
}

} // namespace

// A session's turn is over only when those that it has started are done: then it wants the person, for what they did.
bool AttentionFeed::covers(const SessionId& session, Store& store) const
{
    // The scope goes before the agent. When the lookup fails the session counts as covered: a
    // needless page costs less than a missed one.
    if (wish_.scope)
        return isInTreeOf(store, wish_.scope->session, session).value_or(true);
    return !wish_.by.agent || isInTreeOf(store, wish_.by.agent->session, session).value_or(true);
}

void AttentionFeed::attentionChanged(std::uint64_t generation)
{
    generation_ = generation;
    hasNews_ = true;
}

void AttentionFeed::confirmationsChanged()
{
    // Only feeds without a scope and without an agent can have confirmations in their pages. The
    // mark is added to, so news that is already waiting isn't lost.
    hasNews_ |= !wish_.scope && !wish_.by.agent;
}

void AttentionFeed::overviewMoved(std::int64_t revision, std::uint64_t generation)
{
    // next() notes the revision that it has read, so a notice of that same revision brings no
    // second page.
    if (!wish_.wantsOverview || revision == overview_)
        return;
    generation_ = generation;
    overviewMoved_ = true;
}

std::int64_t AttentionFeed::due() const
{
    if (hasNews_)
        return atOnce;
    // News goes at once; a moved overview alone waits. After a page at 1,000,000,000 the next is
    // due at 1,250,000,000, and moves in between share it.
    return overviewMoved_ ? lastPage_ + overviewInterval : never;
}

Result<std::vector<std::int64_t>> AttentionFeed::findOpen(Store& store) const
{
    const auto after = static_cast<std::int64_t>(acknowledged_);
    if (wish_.by.agent && !wish_.scope)
        return findOpenInTree(store, after, wish_.by.agent->session);
    return findOpenAttention(store, after, wish_.scope);
}

// What has been settled elsewhere is nobody's business who couldn't have seen it wait.
Result<bool> AttentionFeed::concerns(Store& store, std::string_view session, std::string_view run) const
{
    // Stricter than covers(): the session itself in this very run, not those below it.
    if (wish_.scope)
        return session == wish_.scope->session.text() && run == wish_.scope->incarnation.text();
    if (!wish_.by.agent)
        return true;
    // For an agent the tree decides and the run isn't compared. An id in the log that can't be
    // read is an error rather than a no.
    const auto id = SessionId::fromHex(session);
    return id ? isInTreeOf(store, wish_.by.agent->session, *id) : Result<bool>(Error::CorruptStorage);
}

Result<Push> AttentionFeed::next(const AttentionSources& sources, std::int64_t now, Arena& arena)
{
    // Read before the contents. A later change has another revision and so brings another page.
    if (wish_.wantsOverview)
        overview_ = TRY(readOverviewRevision(sources.store));
    // Kept in a variable because the list of clearings refers to this text until the page is
    // written.
    const std::string host = sources.host.text();
    const ClearedList cleared = TRY(readClearings(sources.store, host, wish_.cleared, arena));
    std::vector<std::int64_t> open = TRY(findOpen(sources.store));
    keepBothEnds(open, mostAttentions);
    auto text = write(sources, now, open, cleared, arena);
    // Too large a page is tried again with half the attentions, from 256 to 128 and so on down to
    // none. If it is still too large then, the error is returned.
    while (!text && text.error() == Error::ResponseTooLarge && !open.empty()) {
        keepBothEnds(open, open.size() / 2);
        text = write(sources, now, open, cleared, arena);
    }
    const Push page{.kind = Push::Kind::notice,
                    .correlation = wish_.correlation,
                    .payload = TRY(std::move(text)),
                    .generation = generation_};
    // Reached only when the page was written, so a failure skips no clearings. If the log has more
    // than one read holds, the feed is due again at once.
    wish_.cleared = cleared.next;
    hasNews_ = cleared.more;
    overviewMoved_ = false;
    lastPage_ = now;
    return page;
}

Result<std::string_view> AttentionFeed::write(const AttentionSources& sources, std::int64_t now,
                                              const std::vector<std::int64_t>& attentions,
                                              const ClearedList& cleared, Arena& arena) const
{
    AttentionPage page{
        .after = acknowledged_, .clearedNext = cleared.next, .clearedComplete = cleared.complete};
    AttentionItems items(sources.store, sources.host);
    for (const std::int64_t id : attentions)
        if (auto item = TRY(items.read(id)))
            page.attention.push_back(std::move(*item));
    if (wish_.scope)
        page.scope = textsOf(*wish_.scope);
    // Entries of others are left out, but clearedNext has moved past them already, so they aren't
    // read again.
    for (const ClearedAttention& entry : cleared.cleared)
        if (TRY(concerns(sources.store, entry.target.session, entry.target.incarnation)))
            page.cleared.push_back(entry);
    if (!wish_.scope && sources.access.isOwner(wish_.by))
        page.confirmations = viewsOf(sources.confirmations, now);
    // Going over the limit is the error that makes next() try with fewer attentions.
    return stringifyJsonLimited(arena, page, {}, largestReply);
}

} // namespace korvo::host
