/*
 * Picks in SQL who is to be told of which attention, and writes the rows that wait to be sent. The
 * id from `latestAttention`, taken before new ones are raised, serves as `after` for
 * `queueAttentionPushes`, which runs one statement for the older devices and one for each
 * generation of trust. `noticeHeldDelivery` goes the other way and raises an attention itself, of
 * the kind 'notify', which neither statement sends.
 */
#include "host/ingest/AttentionPushes.h"

#include "base/Hash.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectLatest = "SELECT COALESCE(MAX(id),0) FROM attention";
// The kinds are bits of `preferences`: 15 asks for all four, 5 for 'question' and 'finished'.
// Another kind gives 0 and so matches no device. `OR IGNORE` passes over a delivery that is
// already there, so queueing again from the same `after` adds nothing.
constexpr Sql queueForOlderDevices =
    "INSERT OR IGNORE INTO push_deliveries(device,attention,key_id,created_at,next_at) SELECT p.device,a.id,p.key_id,"
    "?2,?2 FROM attention a JOIN push_registrations p JOIN remote_devices d ON d.key=p.device WHERE a.id>?1 AND "
    "p.state='active' AND d.state='approved' AND p.expires_at>?2 AND a.handled=0 AND (p.preferences & CASE a.kind WHEN "
    "'question' THEN 1 WHEN 'approval' THEN 2 WHEN 'finished' THEN 4 WHEN 'failed' THEN 8 ELSE 0 END)<>0 AND (SELECT "
    "COUNT(*) FROM push_deliveries WHERE state='pending')<4096";
constexpr Sql queueForGeneration =
    "INSERT OR IGNORE INTO trust_push_deliveries(generation,device,attention,key_id,created_at,next_at) SELECT "
    "p.generation,p.device,a.id,p.key_id,?2,?2 FROM attention a JOIN trust_push_registrations p JOIN trust_devices d "
    "ON d.generation=p.generation AND d.key=p.device WHERE a.id>?1 AND p.generation=?3 AND p.state='active' AND "
    "d.state='approved' AND p.expires_at>?2 AND a.handled=0 AND (p.preferences & CASE a.kind WHEN 'question' THEN 1 "
    "WHEN 'approval' THEN 2 WHEN 'finished' THEN 4 WHEN 'failed' THEN 8 ELSE 0 END)<>0 AND (SELECT COUNT(*) FROM "
    "trust_push_deliveries WHERE state='pending')<4096";

constexpr Sql selectCursor = "SELECT cursor FROM sessions WHERE id=?";
constexpr Sql insertNotice = "/* overview */ INSERT INTO attention(key,session,incarnation,kind,sequence,summary,"
                             "created_at) VALUES(?,?,?,'notify',?,?,?)";

} // namespace

Result<std::int64_t> latestAttention(Store& store)
{
    return store.queryInteger(selectLatest);
}

Result<std::int64_t> queueAttentionPushes(Store& store, const PushAudience& audience, std::int64_t after,
                                          std::int64_t seconds)
{
    std::int64_t queued = 0;
    if (audience.olderDevices)
        queued += TRY(store.execute(queueForOlderDevices, after, seconds));
    // A failure returns at once and leaves the rows of earlier statements inserted; the
    // surrounding transaction has to undo them.
    for (const std::string& generation : audience.generations)
        queued += TRY(store.execute(queueForGeneration, after, seconds, generation));
    return queued;
}

Outcome noticeHeldDelivery(Store& store, const core::SessionTarget& receiver, std::string_view task,
                           std::string_view message, std::int64_t seconds)
{
    const std::string session = receiver.session.text();
    const std::string summary =
        fmt::format("A2A delivery held (data)\ntarget: {}\ntaskId: {}\nmessageId: {}", session, task, message);
    auto row = TRY(store.prepare(selectCursor, session));
    if (!TRY(row.step()))
        return Error::SessionNotFound;
    const std::int64_t cursor = row.columnInteger(0);
    row.release();
    // The key comes from the summary alone, so the same receiver, task and message give the same
    // key, whatever the time or incarnation.
    const auto key = digest<Sha256>(summary);
    TRY(store.execute(insertNotice, Bytes(key), session, receiver.incarnation.text(), cursor, summary, seconds));
    return {};
}

} // namespace korvo::host
