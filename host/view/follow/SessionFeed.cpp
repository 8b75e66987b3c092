/*
 * Feeds one client the events of one session. A commit that touches the session makes the feed
 * due, and next() then gives a page at a time until the client has everything. A session that
 * started anew or a pruned cursor ends the feed with an answer instead of a page.
 */
#include "host/view/follow/SessionFeed.h"

#include "base/JsonRecord.h"
#include "host/view/SessionTexts.h"

namespace korvo::host {
namespace {

Result<std::string_view> writeWrongTarget(Arena& arena, const core::SessionTarget& session)
{
    json::Writer writer(arena);
    writer.beginObject().key("id").null().member("ok", false).member("error", errorName(Error::WrongTarget));
    writer.member("target", textsOf(session));
    return writer.endObject().finish();
}

} // namespace

void SessionFeed::sessionChanged(const SessionId& session, std::int64_t now, std::uint64_t generation)
{
    if (session != session_.session)
        return;
    generation_ = generation;
    // While the client is still catching up, the next page is old to it and gets no time.
    if (!mayHaveMore_)
        newsSince_ = now;
    mayHaveMore_ = true;
}

Push SessionFeed::lastWord(std::string_view text)
{
    // due() isn't changed by this, so the caller has to ask hasEnded().
    hasEnded_ = true;
    return {.kind = Push::Kind::answer, .correlation = correlation_, .payload = text, .generation = generation_};
}

Result<std::optional<Push>> SessionFeed::next(const EventPages& pages, Arena& arena)
{
    const auto page = pages.read(session_, cursor_, arena);
    // Other errors go to the caller and don't end the feed.
    if (!page && page.error() == Error::WrongTarget)
        return lastWord(TRY(writeWrongTarget(arena, session_)));
    if (!page)
        return page.error();
    if (page->history.arePruned(cursor_))
        return lastWord(TRY(writeHistoryPruned(arena, std::nullopt, session_, cursor_, page->history)));

    // Set before the return below, so that an empty page also puts the feed to rest.
    mayHaveMore_ = page->hasMore();
    if (page->batch.empty())
        return std::optional<Push>();
    cursor_ = page->cursor;
    // The exchange gives the time to the first page of the news alone; those that follow it have
    // 0.
    return Push{.kind = Push::Kind::events,
                .correlation = correlation_,
                .payload = asText(page->batch),
                .generation = generation_,
                .since = std::exchange(newsSince_, 0)};
}

} // namespace korvo::host
