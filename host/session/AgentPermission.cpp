/*
 * Keeps a session's permission record as JSON in `meta` and works out from it the mode that its
 * agent runs in. Reading and writing share one key and one size limit, so a record that was
 * written here can also be read back.
 */
#include "host/session/AgentPermission.h"

#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestRecord = 4096;
constexpr Sql touchOverview = "/* overview */ UPDATE overview_clock SET revision=revision+1 WHERE id=1";

} // namespace

std::string agentPermissionKey(const SessionId& session)
{
    return "session-permission/v1/" + session.text();
}

Result<std::optional<AgentPermission>> readAgentPermission(Store& store, const SessionId& session, Arena& arena)
{
    const auto stored = TRY(readMetaText(store, agentPermissionKey(session)));
    if (!stored)
        return std::nullopt;
    if (stored->size() > longestRecord)
        return Error::CorruptStorage;
    // The record's texts point into what was parsed, and `stored` ends with this function, so the
    // JSON is copied to the arena first.
    return std::optional(TRY(json::read<AgentPermission>(TRY(arena.copy(*stored)), arena)));
}

Outcome writeAgentPermission(Store& store, const SessionId& session, const AgentPermission& permission)
{
    const std::string text = TRY(json::toText(permission, {.limit = longestRecord}));
    // The record and the overview's revision change together or not at all.
    auto change = TRY(Transaction::begin(store));
    TRY(writeMetaText(store, agentPermissionKey(session), text));
    TRY(store.execute(touchOverview));
    return change.commit();
}

Result<std::optional<std::string_view>> effectivePermissionMode(Store& store, const SessionId& session,
                                                                std::optional<std::string_view> asked, Arena& arena)
{
    const auto stored = TRY(readAgentPermission(store, session, arena));
    if (!stored)
        return asked;
    if (stored->inherited.value_or(false))
        return std::nullopt;
    // With `inherited` absent, an asked mode only lets the call go on: the result still comes from
    // the record.
    if (!stored->inherited && !asked)
        return Error::PermissionProvenanceUnknown;
    // With mode "a" and requested "b", `NextTurn` gives "b" and every other phase, `Awaiting` too,
    // gives "a".
    return stored->phase == PermissionPhase::NextTurn ? stored->requested : stored->mode;
}

} // namespace korvo::host
