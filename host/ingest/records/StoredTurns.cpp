/*
 * Looks up one turn or thread by its key within a single session and incarnation, and gives back
 * its owner with the digests of its start and end. Rows are found by the SHA-256 of the key, so
 * the key has to match byte for byte.
 */
#include "host/ingest/records/StoredTurns.h"

#include "base/Hash.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectTurn =
    "SELECT command,started,completed FROM codex_turns WHERE session=? AND incarnation=? AND provider_turn=?";

} // namespace

Result<std::optional<KnownTurn>> StoredTurns::find(std::string_view key, Arena& arena) const
{
    const std::string session = session_.session.text();
    const std::string incarnation = session_.incarnation.text();
    const auto digest = korvo::digest<Sha256>(key);
    auto row = TRY(store_.prepare(selectTurn, session, incarnation, digest));
    if (!TRY(row.step()))
        return std::nullopt;
    KnownTurn turn{.owner = TRY(arena.copy(row.columnText(0)))};
    const Bytes started = row.columnBlob(1), completed = row.columnBlob(2);
    // The start has to fill its array exactly. The end may be empty, which leaves `completed`
    // unset, but otherwise has to have the same size.
    if (started.size() != turn.started.size() || (!completed.empty() && completed.size() != turn.started.size()))
        return Error::CorruptStorage;
    std::ranges::copy(asText(started), turn.started.begin());
    if (!completed.empty())
        std::ranges::copy(asText(completed), turn.completed.emplace().begin());
    return turn;
}

} // namespace korvo::host
