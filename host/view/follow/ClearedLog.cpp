/*
 * Reads the log of settled attentions onwards from the entry that a client knows last. The ends of
 * the log are looked up first: they tell whether the client can go on without a gap, and whether
 * there is anything to read. Then up to 256 entries are copied into the arena, together with the
 * place from which the next call goes on.
 */
#include "host/view/follow/ClearedLog.h"

#include "base/Arena.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

// Must match the LIMIT in selectCleared: the array has this many places and the loop doesn't check
// for more rows.
constexpr std::size_t mostCleared = 256;

// Each end for itself comes from the key; both at once would read the whole log.
constexpr Sql selectReach =
    "SELECT (SELECT MIN(sequence) FROM attention_cleared),(SELECT MAX(sequence) FROM attention_cleared),(SELECT seq "
    "FROM sqlite_sequence WHERE name='attention_cleared')";
constexpr Sql selectCleared = "SELECT sequence,attention,session,incarnation,resolution,device,at FROM "
                              "attention_cleared WHERE sequence>? ORDER BY sequence LIMIT 256";

struct Reach {
    std::uint64_t oldest = 0; // 0: nothing is kept
    std::uint64_t newest = 0;

    // The entry after the known one must still be there. With 5 to 9 kept, 4 will do, as 5 comes
    // next; 3 won't, as 4 is gone, and neither will 10, which was never given out.
    bool covers(std::uint64_t since) const { return since <= newest && (oldest == 0 || since + 1 >= oldest); }
};

Result<Reach> readReach(Store& store)
{
    auto row = TRY(store.prepare(selectReach));
    if (!TRY(row.step()))
        return Error::CorruptStorage;
    const std::int64_t oldest = row.columnInteger(0);
    // SQLite keeps the greatest number ever given out in sqlite_sequence, so the newest is still
    // known when its row has been deleted.
    const std::int64_t newest = std::max(row.columnInteger(1), row.columnInteger(2));
    if (oldest < 0 || newest < 0)
        return Error::CorruptStorage;
    return Reach{static_cast<std::uint64_t>(oldest), static_cast<std::uint64_t>(newest)};
}

} // namespace

Result<std::uint64_t> newestClearing(Store& store)
{
    return TRY(readReach(store)).newest;
}

Result<ClearedList> readClearings(Store& store, std::string_view host, std::uint64_t since, Arena& arena)
{
    const Reach reach = TRY(readReach(store));
    // The client is sent on to the newest entry and told that its list isn't complete, instead of
    // being given a list with a silent gap.
    if (!reach.covers(since))
        return ClearedList{.host = host, .cleared = {}, .next = reach.newest, .complete = false};
    if (since == reach.newest)
        return ClearedList{.host = host, .cleared = {}, .next = since};

    ClearedAttention* const cleared = arena.tryArray<ClearedAttention>(mostCleared);
    if (!cleared)
        return Error::OutOfMemory;
    std::size_t count = 0;
    // The cast can't overflow: the number is at most the newest, which came from a signed column.
    auto rows = TRY(store.prepare(selectCleared, static_cast<std::int64_t>(since)));
    while (TRY(rows.step())) {
        ClearedAttention& entry = *std::construct_at(&cleared[count++]);
        entry.sequence = static_cast<std::uint64_t>(rows.columnInteger(0));
        entry.attention = static_cast<std::uint64_t>(rows.columnInteger(1));
        // The texts of a row last only until the next step, so they are copied. The host is the
        // caller's and has to outlive the list.
        entry.target = {host, TRY(arena.copy(rows.columnText(2))), TRY(arena.copy(rows.columnText(3)))};
        entry.resolution = TRY(arena.copy(rows.columnText(4)));
        if (!rows.columnText(5).empty())
            entry.by = TRY(arena.copy(rows.columnText(5)));
        entry.at = rows.columnInteger(6);
    }
    // Without rows the place stays where it was. A full read counts as having more, even if it was
    // exactly the last 256; the call after it then finds nothing new and returns early.
    return ClearedList{.host = host, .cleared = {cleared, count},
                       .next = count == 0 ? since : cleared[count - 1].sequence,
                       .more = count == mostCleared};
}

} // namespace korvo::host
