/*
 * Keeps what belongs to a session's start in the store: its parent, its origin, its settings and
 * the defaults for later sessions. Parent and origin have tables of their own, while settings and
 * defaults are JSON text in `meta`, under a key made from the session or the provider. Errors go
 * straight back to the caller, who owns the transaction and so decides whether earlier writes are
 * undone.
 */
#include "host/provider/programs/SessionStartRecords.h"

#include "base/JsonRecord.h"
#include "host/session/SessionLookups.h"
#include "host/store/Meta.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr Sql insertParent = "/* overview */ INSERT INTO session_parents(child,parent,parent_incarnation,name,outlive) "
                             "VALUES(?,?,?,?,?)";
// The root is the parent's root, else the parent itself, else the session. If a person starts A, A
// starts B and B starts C, all three get root A; had B no row here, C would get B.
constexpr Sql insertOrigin =
    "INSERT INTO session_origins(session,origin,root) SELECT ?1,CASE WHEN ?2='' THEN 'human' ELSE 'agent' END,"
    "COALESCE((SELECT root FROM session_origins WHERE session=?2),NULLIF(?2,''),?1)";
constexpr Sql insertMeta = "INSERT INTO meta(key,value) VALUES(?,?)";
constexpr Sql deleteMeta = "DELETE FROM meta WHERE key=?";
constexpr Sql resetSession =
    "/* overview */ UPDATE sessions SET provider=?,executable=?,arguments='[]' WHERE id=? AND state='ended'";
constexpr Sql resetConversation =
    "/* overview */ UPDATE provider_sessions SET provider_id='',turn_id='' WHERE session=?";

// One key for each provider's name, so writing and reading must both go through here to meet at
// the same row.
std::string startDefaultsKey(ProviderKind provider)
{
    return fmt::format("start-defaults/v1/{}", nameOf(provider));
}

} // namespace

Outcome insertSessionParent(Store& store, const SessionId& child, const ParentRecord& parent)
{
    const auto id = child.text();
    const auto parentId = parent.parent.session.text();
    const auto incarnation = parent.parent.incarnation.text();
    TRY(store.execute(insertParent, id, parentId, incarnation, parent.name, int{parent.outlive}));
    return {};
}

Outcome insertSessionOrigin(Store& store, const SessionId& session, const std::optional<SessionId>& parent)
{
    const auto id = session.text();
    // A missing parent becomes empty text, which the statement takes as the sign of a session
    // started by a human.
    const std::string parentId = parent ? parent->text() : std::string();
    TRY(store.execute(insertOrigin, id, parentId));
    return {};
}

Outcome insertSessionSettings(Store& store, const SessionId& session, const ProviderSettings& settings)
{
    const std::string key = sessionSettingsKey(session);
    const std::string value = TRY(json::toText(settings));
    TRY(store.execute(insertMeta, key, value));
    return {};
}

Outcome writeSessionSettings(Store& store, const SessionId& session, const ProviderSettings& settings)
{
    return writeMetaText(store, sessionSettingsKey(session), TRY(json::toText(settings)));
}

Outcome resetEndedSessionProvider(Store& store, const SessionId& session, ProviderKind provider,
                                  std::string_view executable, const ProviderSettings& settings)
{
    // Several statements follow, and a failure in a later one must also take back the new provider
    // in `sessions`.
    assert(store.inTransaction());
    const auto id = session.text();
    const std::string_view name = nameOf(provider);
    // The state is tested inside the UPDATE itself, so no check made earlier can go stale. A count
    // of 0 also comes from an id that has no row, and gives the same error.
    if (TRY(store.execute(resetSession, name, executable, id)) != 1)
        return Error::SessionRunning;
    TRY(store.execute(resetConversation, id));
    // The old settings must go first, because insertSessionSettings refuses a session that has
    // some.
    const std::string key = sessionSettingsKey(session);
    TRY(store.execute(deleteMeta, key));
    return insertSessionSettings(store, session, settings);
}

Outcome writeStartDefaults(Store& store, ProviderKind provider, const std::optional<ProviderSettings>& settings)
{
    const std::string key = startDefaultsKey(provider);
    if (settings)
        return writeMetaText(store, key, TRY(json::toText(*settings)));
    // No settings means no row, which readStartDefaults gives back as nullopt. The number of
    // deleted rows is ignored, so clearing twice is fine.
    TRY(store.execute(deleteMeta, key));
    return {};
}

Result<std::optional<ProviderSettings>> readStartDefaults(Store& store, ProviderKind provider, Arena& arena)
{
    const auto stored = TRY(readMetaText(store, startDefaultsKey(provider)));
    if (!stored)
        return std::nullopt;
    // The text is copied into the arena before it is parsed, so that whatever the settings refer
    // to in it outlives this call.
    const auto settings = json::read<ProviderSettings>(TRY(arena.copy(*stored)), arena);
    if (!settings)
        return Error::CorruptStorage;
    return *settings;
}

} // namespace korvo::host
