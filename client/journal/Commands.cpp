/*
 * Stores each command as a record in `client_commands` and mirrors what is searched for in
 * `receipt_index`. A command enters through `reserve` and moves on through `saveCommand`; when
 * either writes, it finishes with `index`, so that record and index row change in the same
 * transaction. Pages and lookups go through `Search`, whose queries join both tables, so a command
 * without an index row appears in neither until `completeReceiptIndex` has added it.
 */
#include "client/journal/Commands.h"

#include <algorithm>
#include <limits>

namespace korvo::journal {
namespace {

using State = core::Delivery::State;

constexpr std::size_t pageEntries = 128;
constexpr std::size_t pageBytes = 1 << 20;

constexpr Sql selectCommand = "SELECT host,record FROM client_commands WHERE id=?";
constexpr Sql insertCommand = "INSERT INTO client_commands(id,host,record) VALUES(?,?,?)";
constexpr Sql updateCommand = "UPDATE client_commands SET record=? WHERE id=?";
constexpr Sql addProgress = "INSERT OR IGNORE INTO receipt_index_progress(host,through,ceiling) "
                            "SELECT ?,COALESCE(MAX(rowid),0),COALESCE(MAX(rowid),0) FROM client_commands";
// The rowid becomes the ordinal and thereby the place of an entry. Updating a record leaves its
// rowid alone, so a command keeps its place through all its states.
constexpr Sql indexCommand =
    "INSERT INTO receipt_index(command,ordinal,host,target,logical_target,operation,state) "
    "SELECT id,rowid,?,?,?,?,? FROM client_commands WHERE id=? ON CONFLICT(command) DO UPDATE SET "
    "ordinal=excluded.ordinal,host=excluded.host,target=excluded.target,logical_target=excluded.logical_target,"
    "operation=excluded.operation,state=excluded.state";
constexpr Sql forgetDirty = "DELETE FROM receipt_index_dirty WHERE command=?";
constexpr Sql selectUnindexed = "SELECT c.record FROM client_commands c LEFT JOIN receipt_index i ON i.command=c.id "
                                "WHERE i.command IS NULL ORDER BY c.rowid LIMIT 128";
constexpr Sql finishProgress = "UPDATE receipt_index_progress SET through=ceiling WHERE through<>ceiling";

// Call it after the command's own row is written: the index row is selected from there, and
// without it nothing would be inserted. Running it again replaces the same index row, so it serves
// new, changed and unindexed commands alike.
Outcome index(Store& store, const SavedCommand& command)
{
    if (command.target && command.target->host != command.host)
        return Error::IdentityMismatch;
    const std::string id = command.id.upperText();
    // A command without a target gets an empty target and session here, so it is found by its host
    // alone.
    const Bytes target = command.target ? command.target->bytes() : Bytes();
    const Bytes session = command.target ? command.target->session.bytes() : Bytes();
    TRY(store.execute(addProgress, command.host.bytes()));
    TRY(store.execute(indexCommand, command.host.bytes(), target, session, asBytes(command.operation),
                      static_cast<std::int64_t>(command.delivery.state), asBytes(id)));
    TRY(store.execute(forgetDirty, asBytes(id)));
    return {};
}

// A start learns only from its receipt which session it has begun.
bool isSameCommand(const SavedCommand& known, const SavedCommand& next)
{
    // A target may be filled in once but not changed afterwards. What isn't compared here, such as
    // the launch failure, may differ between the two.
    return known.host == next.host && known.digest == next.digest && known.operation == next.operation &&
           known.delivery.total == next.delivery.total && (!known.target || known.target == next.target);
}

// One statement for each scope and direction, so that each goes along an index. States are bits; operations stand between
// bars, and no bar stands for any.
#define KORVO_RECEIPTS(scope, place, order)                                                                            \
    "SELECT i.ordinal,c.id,c.host,c.record FROM receipt_index i JOIN client_commands c ON c.id=i.command WHERE i." scope     \
    "=? AND (1<<i.state)&? AND (?='' OR instr(?,'|'||CAST(i.operation AS TEXT)||'|')) AND i.ordinal" place                  \
    "? ORDER BY i.ordinal " order

// Both directions leave out the bound itself, so the place of a page's last entry can be passed on
// without getting that entry twice.
struct Scope {
    Sql older;
    Sql newer;
};
constexpr Scope ofHost{KORVO_RECEIPTS("host", "<", "DESC"), KORVO_RECEIPTS("host", ">", "ASC")};
constexpr Scope ofTarget{KORVO_RECEIPTS("target", "<", "DESC"), KORVO_RECEIPTS("target", ">", "ASC")};
constexpr Scope ofSession{KORVO_RECEIPTS("logical_target", "<", "DESC"), KORVO_RECEIPTS("logical_target", ">", "ASC")};
#undef KORVO_RECEIPTS

// Turns a query into the values that each of the statements binds, in this order: key, states,
// operations twice, place.
class Search {
public:
    // The narrowest scope decides alone: with a target, neither the session nor the host of the
    // query is looked at.
    explicit Search(const ReceiptQuery& query)
        : scope_(query.target ? ofTarget : query.session ? ofSession : ofHost),
          key_(query.target ? query.target->bytes() : query.session ? query.session->bytes() : query.host.bytes())
    {
        // States numbered 1 and 3 give 2+8=10. A row in state 3 passes, as 8&10 isn't 0; one in
        // state 2 doesn't, as 4&10 is.
        for (const State state : query.states)
            states_ |= std::int64_t{1} << static_cast<unsigned>(state);
        // A mask of 0 would match no row, so an empty list sets every bit instead.
        if (query.states.empty())
            states_ = ~std::int64_t{0};
        // Two operations become `|session.message||session.input|`. With bars on both sides, a
        // name can't match as a part of a longer one.
        for (const std::string& operation : query.operations)
            operations_ += "|" + operation + "|";
    }

    Result<StoreStatement> older(Store& store, std::int64_t than) const { return run(store, scope_.older, than); }
    Result<StoreStatement> newer(Store& store, std::int64_t than) const { return run(store, scope_.newer, than); }

private:
    Result<StoreStatement> run(Store& store, Sql sql, std::int64_t place) const
    {
        return store.prepare(sql, key_, states_, operations_, operations_, place);
    }

    const Scope& scope_;
    const Bytes key_;
    std::int64_t states_ = 0;
    std::string operations_;
};

// The record repeats the id and the host that have columns of their own. A row where they differ
// gives an error, and with it the whole page fails.
Result<ReceiptEntry> readEntry(const StoreStatement& row)
{
    ReceiptEntry entry{row.columnInteger(0), TRY(SavedCommand::read(asText(row.columnBlob(3))))};
    const bool isSound = entry.command.id.upperText() == asText(row.columnBlob(1)) &&
                         std::ranges::equal(entry.command.host.bytes(), row.columnBlob(2));
    return isSound ? Result<ReceiptEntry>(std::move(entry)) : Error::IdentityMismatch;
}

// Stands in for an absent `before`, as the older query needs some upper bound.
constexpr std::int64_t everything = std::numeric_limits<std::int64_t>::max();

} // namespace

Result<std::optional<SavedCommand>> findCommand(Store& store, const Uuid& id)
{
    const std::string key = id.upperText();
    auto row = TRY(store.prepare(selectCommand, asBytes(key)));
    if (!TRY(row.step()))
        return std::nullopt;
    SavedCommand command = TRY(SavedCommand::read(asText(row.columnBlob(1))));
    const bool isSound = command.id == id && std::ranges::equal(command.host.bytes(), row.columnBlob(0)) &&
                         (!command.target || command.target->host == command.host);
    if (!isSound)
        return Error::IdentityMismatch;
    return command;
}

Result<bool> reserve(Store& store, const SavedCommand& command)
{
    if (command.delivery.state != State::Uncertain || command.delivery.written != 0)
        return Error::IncompatibleStorage;
    // The same id is enough for false; the two commands aren't compared.
    if (TRY(findCommand(store, command.id)))
        return false;
    const std::string id = command.id.upperText(), record = TRY(command.json());
    TRY(store.execute(insertCommand, asBytes(id), command.host.bytes(), asBytes(record)));
    TRY(index(store, command));
    return true;
}

Outcome saveCommand(Store& store, const SavedCommand& command)
{
    const std::optional<SavedCommand> known = TRY(findCommand(store, command.id));
    if (!known)
        return Error::IncompatibleStorage;
    // Saving the same again is no transition, so nothing is written or indexed.
    if (*known == command)
        return {};
    // A step that `reconciled` refuses ends here with its error, before the commands are compared.
    // If it gives another delivery than the one passed in, that is refused below, so the record
    // never differs from what the caller asked for.
    const core::Delivery next = TRY(known->delivery.reconciled(command.delivery.state, command.delivery.written));
    if (!isSameCommand(*known, command) || next != command.delivery)
        return Error::IncompatibleStorage;
    const std::string id = command.id.upperText(), record = TRY(command.json());
    // Only the record is rewritten. The host column stays right because `isSameCommand` has ruled
    // out another host.
    TRY(store.execute(updateCommand, asBytes(record), asBytes(id)));
    return index(store, command);
}

Result<ReceiptPage> receipts(Store& store, const ReceiptQuery& query)
{
    if (query.before && query.after)
        return Error::InvalidArgument;
    const Search search(query);
    ReceiptPage page;
    std::size_t bytes = 0;
    {
        auto row = TRY(query.after ? search.newer(store, *query.after) : search.older(store, query.before.value_or(everything)));
        while (page.entries.size() < pageEntries && TRY(row.step())) {
            // With records of 700 and 400 KiB the sum passes 1024 KiB at the second, so the page
            // ends with one entry and the second is left for the next. A first record over the
            // limit is still taken, or paging could never get past it.
            bytes += row.columnBlob(3).size();
            if (bytes > pageBytes && !page.entries.empty())
                break;
            page.entries.push_back(TRY(readEntry(row)));
        }
    }
    // The newer query ascends, so that the entries nearest to `after` fill the page. Reversing
    // them restores newest first.
    if (query.after)
        std::ranges::reverse(page.entries);
    if (page.entries.empty()) {
        page.hasNewer = query.before || query.after;
        return page;
    }
    // The entries now run from newest to oldest, so the back asks for older ones and the front for
    // newer ones, under the same filters.
    page.hasOlder = TRY(TRY(search.older(store, page.entries.back().place)).step());
    page.hasNewer = TRY(TRY(search.newer(store, page.entries.front().place)).step());
    return page;
}

// Looks from the top with the query's scope, states and operations; `before` and `after` play no
// part.
Result<bool> hasReceipt(Store& store, const ReceiptQuery& query)
{
    const Search search(query); // its texts are read by the step
    return TRY(search.older(store, everything)).step();
}

Outcome completeReceiptIndex(Store& store)
{
    while (true) {
        // Each round reads up to 128 commands and closes the statement before it writes to the
        // table that the statement joins. With 300 unindexed, the rounds take 128, 128 and 44, and
        // a fourth finds none and ends the loop.
        std::vector<SavedCommand> left;
        {
            auto row = TRY(store.prepare(selectUnindexed));
            while (TRY(row.step()))
                left.push_back(TRY(SavedCommand::read(asText(row.columnBlob(0)))));
        }
        for (const SavedCommand& command : left)
            TRY(index(store, command));
        if (left.empty())
            break;
    }
    TRY(store.execute(finishProgress));
    return {};
}

} // namespace korvo::journal
