/*
 * Inserts attentions under unique keys and marks them as handled. Who settled one, and how, goes
 * into a context row that must be there before the statement that sets `handled` runs;
 * `clearAttentionWithContext` does both in one transaction and removes the context again when
 * nothing changed.
 */
#include "host/session/Attention.h"

namespace korvo::host {
namespace {

constexpr Sql insertRow =
    "/* overview */ INSERT OR IGNORE INTO attention(key,session,incarnation,kind,sequence) VALUES(?,?,?,?,?)";
// A repeated request rewrites its own value and counts as one changed row. Another request under
// the same key fails the WHERE and counts as none.
constexpr Sql insertRequest =
    "INSERT INTO attention_request_ids(key,request_id) VALUES(?,?) ON CONFLICT(key) DO UPDATE SET "
    "request_id=excluded.request_id WHERE request_id=excluded.request_id";
// The fixed id leaves room for one context: a new one replaces the old.
constexpr Sql writeContext = "INSERT OR REPLACE INTO attention_clear_context(id,resolution,device) VALUES(1,?,?)";
constexpr Sql deleteContext = "DELETE FROM attention_clear_context";
constexpr Sql handleByKey = "/* overview */ UPDATE attention SET handled=1 WHERE key=?";

} // namespace

Result<bool> insertAttention(Store& store, const core::SessionTarget& target, AttentionTopic topic,
                             const AttentionKey& key, std::int64_t sequence, std::optional<std::string_view> request)
{
    const std::int64_t inserted = TRY(store.execute(insertRow, key.bytes(), target.session.text(),
                                                    target.incarnation.text(), nameOf(topic), sequence));
    // Key K with "r1" gives 1 however often it comes; K with "r2" then gives 0, which is the
    // conflict.
    if (request && TRY(store.execute(insertRequest, key.bytes(), *request)) != 1)
        return Error::ProviderRequestConflict;
    return inserted == 1;
}

Outcome beginClearing(Store& store, const AttentionClearing& clearing)
{
    const std::string device = clearing.device ? hexText(*clearing.device) : "";
    TRY(store.execute(writeContext, nameOf(clearing.resolution), device));
    return {};
}

Outcome endClearing(Store& store)
{
    TRY(store.execute(deleteContext));
    return {};
}

Result<std::int64_t> clearAttention(Store& store, const AttentionClearing& clearing, const AttentionKey& key)
{
    return clearAttentionWithContext(store, clearing, handleByKey, key.bytes());
}

} // namespace korvo::host
