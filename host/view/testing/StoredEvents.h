/*
 * Writes and deletes event rows directly in SQL, to give a session a history of a chosen length.
 * Both functions also update the session's own row, because its cursor and `retained_from` must
 * agree with the events that are there.
 */
#pragma once

#include "base/Text.h"
#include "core/SessionTarget.h"
#include "database/Store.h"

namespace korvo::host::testing {

// Adds events to a session as ingestion does: the next sequences, and the session's cursor with them.
inline void storeEvents(Store& store, const core::SessionTarget& session, std::int64_t count, Bytes data = {},
                        std::string_view kind = "structured")
{
    const std::string id = session.session.text();
    const std::string run = session.incarnation.text();
    const std::string text = base64Text(data);
    const core::MessageId message{{1, 2, 3}};
    // The rows and the cursor are committed together, so the cursor can't point past events that
    // weren't stored.
    auto change = Transaction::begin(store).value();
    const std::int64_t last = store.queryInteger("SELECT cursor FROM sessions WHERE id=?", id).value();
    // With the cursor at 5 and a count of 3, `n` runs through 6, 7 and 8, and the cursor becomes
    // 8. The first row comes before the limit is tested, so the count must be at least 1.
    store.execute("WITH RECURSIVE next(n) AS (SELECT ?1+1 UNION ALL SELECT n+1 FROM next WHERE n<?1+?2) INSERT INTO "
                  "events(session,incarnation,sequence,kind,data,message) SELECT ?3,?4,n,?5,?6,?7 FROM next",
                  last, count, id, run, kind, text, message.bytes())
        .value();
    store.execute("UPDATE sessions SET cursor=? WHERE id=?", last + count, id).value();
    change.commit().value();
}

// The session's history now begins after this event.
inline void pruneEvents(Store& store, const core::SessionTarget& session, std::int64_t upTo)
{
    const std::string id = session.session.text();
    store.execute("DELETE FROM events WHERE session=? AND sequence<=?", id, upTo).value();
    // Pruning up to 4 makes 5 the first retained sequence. The cursor stays, so new events go on
    // from the old numbers.
    store.execute("UPDATE sessions SET retained_from=? WHERE id=?", upTo + 1, id).value();
}

} // namespace korvo::host::testing
