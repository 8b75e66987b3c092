/*
 * Binds each Codex turn and sub-agent thread to its owner, and refuses records that contradict
 * what is bound. `identityOf` finds what a record is about, `compare` holds it against the stored
 * row without changing anything, and `bindCodexTurn` then writes the start or the end. The digest
 * of the source line tells a repeated line, which passes, from a second and different one, which
 * is an error.
 */
#include "base/Hash.h"
#include "host/ingest/records/RecordPass.h"

// Codex has ids of its own for turns, and for the threads of its sub-agents and their turns. Each is bound once to what
// it belongs to here, and begins and ends once.
namespace korvo::host {
namespace {

constexpr std::int64_t mostOfSession = 65'536;
constexpr std::int64_t mostOfHost = 262'144;

// Made of subqueries alone, so it gives one row even when nothing is bound. Column 0 is then null;
// 1 and 2 are the counts of the session and the host, 3 and 4 the digests of start and end.
constexpr Sql selectIdentity =
    "SELECT (SELECT command FROM codex_turns WHERE session=?1 AND incarnation=?2 AND provider_turn=?3),"
    "COALESCE((SELECT count FROM provider_authority_counts WHERE kind='codex' AND session=?1 AND incarnation=?2),0),"
    "COALESCE((SELECT count FROM provider_authority_totals WHERE kind='codex'),0),"
    "(SELECT started FROM codex_turns WHERE session=?1 AND incarnation=?2 AND provider_turn=?3),"
    "(SELECT completed FROM codex_turns WHERE session=?1 AND incarnation=?2 AND provider_turn=?3)";
constexpr Sql completeIdentity =
    "UPDATE codex_turns SET completed=?4 WHERE session=?1 AND incarnation=?2 AND provider_turn=?3 AND completed IS "
    "NULL";
constexpr Sql insertIdentity =
    "INSERT INTO codex_turns(session,incarnation,provider_turn,command,started) VALUES(?,?,?,?,?)";

struct Identity {
    std::string key;
    std::string_view owner; // the command, tool or thread that it belongs to
    bool opens = false;
    bool isThread = false; // those have no end
};

Result<std::optional<Identity>> identityOf(const ProviderRecord& record)
{
    const bool isTurn = protocolOf(record.provider).namesItsTurns && record.kind == ProviderRecordKind::Turn;
    const bool isOfSubAgent = record.kind == ProviderRecordKind::Status && record.nativeThread;
    if (isOfSubAgent && record.name == "subAgentThread")
        return Identity{.key = threadKey(*record.nativeThread),
                        .owner = record.parentToolId.value_or(*record.nativeThread),
                        .opens = true,
                        .isThread = true};
    const bool isSubAgentTurn = isOfSubAgent && record.name == "subAgentTurn";
    if (!isTurn && !isSubAgentTurn)
        return std::nullopt;
    if (!record.eventId || (isTurn && !record.turnId))
        return Error::MissingProviderIdentity;
    if (isTurn)
        return Identity{.key = std::string(*record.eventId),
                        .owner = *record.turnId,
                        .opens = record.name == "turn/started"};
    // The thread is part of the key, so event x1 of a sub-agent and event x1 of the main
    // conversation are bound apart.
    return Identity{.key = threadTurnKey(*record.nativeThread, *record.eventId),
                    .owner = *record.nativeThread,
                    .opens = record.text == "started"};
}

enum class Binding : std::uint8_t { Known, Begins, Ends };

Result<Binding> compare(RecordPass& pass, const Identity& identity, const std::array<Byte, 32>& key, Bytes digest)
{
    auto row = TRY(pass.store.prepare(selectIdentity, pass.session, pass.incarnation, key));
    if (!TRY(row.step()))
        return Error::CorruptStorage;
    if (row.columnIsNull(0)) {
        if (!identity.opens)
            return Error::ProviderTurnMismatch;
        // Only a new binding needs room. Repeats and ends pass even when the session or the host
        // is full.
        const bool hasRoom = row.columnInteger(1) < mostOfSession && row.columnInteger(2) < mostOfHost;
        return hasRoom ? Result<Binding>(Binding::Begins) : Error::ProviderIdentityLimit;
    }
    // Neither owner nor digest is compared for a thread, since another tool may name it later. The
    // first owner stays.
    if (identity.isThread)
        return Binding::Known;
    if (row.columnText(0) != identity.owner)
        return Error::ProviderTurnMismatch;
    if (!identity.opens && row.columnIsNull(4))
        return Binding::Ends;
    // A start is held against the stored start and an end against the stored end. A start that
    // comes again after the end is still known if its digest is the same.
    const bool isSame = std::ranges::equal(row.columnBlob(identity.opens ? 3 : 4), digest);
    return isSame ? Result<Binding>(Binding::Known) : Error::ProviderTurnMismatch;
}

} // namespace

Result<Next> bindCodexTurn(RecordPass& pass, ProviderRecord& record)
{
    const auto identity = record.lifecycleDigest ? TRY(identityOf(record)) : std::nullopt;
    if (!identity)
        return Next::Continue;
    // Takes the digest out of the record, so what handles the record next no longer sees it.
    // `digest` below only points into this copy, which has to live until the row is written.
    const auto lifecycle = *std::exchange(record.lifecycleDigest, std::nullopt);
    const Bytes digest = asBytes(std::string_view(lifecycle.data(), lifecycle.size()));
    const auto key = korvo::digest<Sha256>(identity->key);
    switch (TRY(compare(pass, *identity, key, digest))) {
    case Binding::Known: break;
    case Binding::Begins:
        TRY(pass.store.execute(insertIdentity, pass.session, pass.incarnation, key, identity->owner, digest));
        break;
    case Binding::Ends:
        TRY(pass.store.execute(completeIdentity, pass.session, pass.incarnation, key, digest));
        break;
    }
    return Next::Continue;
}

} // namespace korvo::host
