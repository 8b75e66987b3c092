/*
 * Writes a session's state changes to the store and to the host's log, and reads the stored ones
 * back. Accepted changes go to both places, refused ones to the log alone. Keys end in a
 * zero-padded sequence, so key order is the order of the changes, and each write removes the entry
 * that has grown too old.
 */
#include "host/session/StateLog.h"

#include "base/Arena.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql deleteEntry = "DELETE FROM meta WHERE key=?";
constexpr Sql selectEntries = "SELECT value FROM meta WHERE key>=? AND key<? ORDER BY key";

constexpr std::size_t longestLine = 383; // without its newline

// `next` is "/", or "0", the character after it, for the end of the session's entries.
std::string entriesOf(const SessionId& session, char next)
{
    return fmt::format("session-state-log/v1/{}{}", session.text(), next);
}

// As many digits as the largest number has, so that the entries sort.
std::string entryKey(const SessionId& session, std::uint64_t sequence)
{
    // Sequence 34 ends in eighteen zeros and "34"; unpadded, "100" would sort before "34".
    return fmt::format("{}{:020}", entriesOf(session, '/'), sequence);
}

Outcome logChange(Store& store, std::string_view event, const StateChange& change)
{
    std::string line;
    // A longer line fails with `InvalidStateRecord` instead of being cut off.
    json::Writer writer(line, {.limit = longestLine, .tooLarge = Error::InvalidStateRecord});
    writer.beginObject().member("event", event);
    json::writeMembers(writer, change);
    writer.endObject();
    TRY(writer.finish());
    store.logOnCommit(line += '\n');
    return {};
}

} // namespace

Outcome writeStateChange(Store& store, const StateChange& change)
{
    TRY(writeMetaText(store, entryKey(change.session, change.sequence), TRY(json::toText(change))));
    // Change 129 deletes 1 and change 161 deletes 33. Sequences rise by one, so one deletion per
    // write is enough. The test also keeps the unsigned subtraction from wrapping.
    if (change.sequence > keptStateChanges)
        TRY(store.execute(deleteEntry, entryKey(change.session, change.sequence - keptStateChanges)));
    return logChange(store, "session_state_change", change);
}

Outcome logRefusedChange(Store& store, const StateChange& change)
{
    return logChange(store, "invalid_transition", change);
}

Result<std::vector<StateChange>> readStateLog(Store& store, const SessionId& session, Arena& arena)
{
    const std::string from = entriesOf(session, '/');
    const std::string to = entriesOf(session, '0');
    std::vector<StateChange> changes;
    auto rows = TRY(store.prepare(selectEntries, from, to));
    while (TRY(rows.step()))
        changes.push_back(TRY(json::read<StateChange>(rows.columnText(0), arena)));
    return changes;
}

} // namespace korvo::host
