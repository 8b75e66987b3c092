/*
 * Collects the statements that read back what a command wrote, and folds their names, arguments
 * and present rows into one digest. `add` notes a statement within fixed limits and runs nothing;
 * `addTo` later goes through the notes in order and queries the store for each. The digest
 * therefore depends on the order of the `add` calls as well as on the rows. Each number is hashed
 * at a fixed width and each text or blob behind its length, so that neighbouring values can't run
 * into each other.
 */
#include "host/session/StatementTranscript.h"

#include "base/Hash.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

struct CatalogueRow {
    ReservationStatement statement;
    std::string_view name; // part of the chain: never change one
    Sql sql;
};

constexpr std::array catalogue = {
    CatalogueRow{ReservationStatement::CommandReceipt, "command_receipt",
                 "SELECT digest,session,incarnation,op FROM commands WHERE id=?"},
    CatalogueRow{ReservationStatement::Session, "reservation_session",
                 "SELECT incarnation,provider,state FROM sessions WHERE id=?"},
    CatalogueRow{
        ReservationStatement::ProviderRecord, "provider_record",
        "SELECT first_sequence,last_sequence,digest FROM provider_records WHERE session=? AND incarnation=? AND key=?"},
};

// The enum's value is the index into the catalogue. The assertion below stops the build when a row
// stands at another place than its statement's value.
constexpr const CatalogueRow& rowFor(ReservationStatement statement)
{
    return catalogue[static_cast<std::size_t>(statement)];
}
static_assert(std::ranges::all_of(catalogue, [](const auto& row) { return &row == &rowFor(row.statement); }));

constexpr std::size_t mostEntries = 16;
constexpr std::size_t mostArguments = 3;
constexpr std::size_t longestArgument = 256;
constexpr std::size_t mostRows = 16;

// Only for text and bytes: `std::get` throws for a number, so both callers look for `std::int64_t`
// first.
Bytes bytesOf(const ReservationArgument& argument)
{
    if (const auto* text = std::get_if<std::string>(&argument))
        return asBytes(*text);
    return std::get<ByteVector>(argument);
}

Argument bindable(const ReservationArgument& argument)
{
    return std::visit([](const auto& value) { return Argument(value); }, argument);
}

Result<StoreStatement> prepare(Store& store, Sql sql, std::span<const ReservationArgument> arguments)
{
    // The store takes as many arguments as the call names; what a statement lacks is simply not asked for.
    switch (arguments.size()) {
    case 0:
        return store.prepare(sql);
    case 1:
        return store.prepare(sql, bindable(arguments[0]));
    case 2:
        return store.prepare(sql, bindable(arguments[0]), bindable(arguments[1]));
    default:
        return store.prepare(sql, bindable(arguments[0]), bindable(arguments[1]), bindable(arguments[2]));
    }
}

// A column is hashed as type, size and content. The integer 5 takes 24 bytes: its type, the size
// 8, then 5, each as an 8-byte number. The type keeps a null apart from an empty text or blob.
void addColumn(Sha256& hash, const StoreStatement& row, int column)
{
    const ColumnType type = row.columnType(column);
    addNumber(hash, static_cast<std::uint64_t>(type));
    if (type == ColumnType::integer) {
        addNumber(hash, sizeof(std::int64_t));
        addNumber(hash, static_cast<std::uint64_t>(row.columnInteger(column)));
    } else {
        addSized(hash, row.columnBlob(column));
    }
}

// What the statement reads now. The number of rows comes first, so they are hashed on their own until it is known.
Result<std::array<Byte, 32>> digestRows(Store& store, Sql sql, std::span<const ReservationArgument> arguments)
{
    Sha256 columns;
    std::uint64_t count = 0;
    auto rows = TRY(prepare(store, sql, arguments));
    for (; TRY(rows.step()); ++count) {
        // Sixteen rows pass; a seventeenth is an error instead of being cut off, since a shortened
        // digest would hide the rest. No rows at all is no error: the count 0 is hashed.
        if (count == mostRows)
            return Error::CorruptStorage;
        for (int column = 0; column < rows.columnCount(); ++column)
            addColumn(columns, rows, column);
    }
    Sha256 hash;
    addNumber(hash, count);
    hash.add(columns.finish());
    return hash.finish();
}

} // namespace

// The order is that of the question marks in `provider_record`: session, incarnation, key. The key
// is bound as its bytes, not as hexadecimal text.
std::vector<ReservationArgument> ledgerRow(const core::SessionTarget& session, const StoredDigest& key)
{
    return {session.session.text(), session.incarnation.text(), ByteVector(key.value.begin(), key.value.end())};
}

// 258 becomes the bytes 0 0 0 0 0 0 1 2. Stored digests depend on this form.
void addNumber(Sha256& hash, std::uint64_t number)
{
    std::array<Byte, 8> bytes;
    storeBigEndian(bytes.data(), number);
    hash.add(bytes);
}

// Without the length, "ab" and "c" would hash like "a" and "bc".
void addSized(Sha256& hash, Bytes bytes)
{
    addNumber(hash, bytes.size());
    hash.add(bytes);
}

Outcome StatementTranscript::add(ReservationStatement statement, std::vector<ReservationArgument> arguments,
                                 const std::array<Byte, 32>& reference)
{
    const auto isTooLong = [](const ReservationArgument& argument) {
        return !std::holds_alternative<std::int64_t>(argument) && bytesOf(argument).size() > longestArgument;
    };
    // An argument of 256 bytes still fits, one of 257 doesn't. When a limit is passed, nothing is
    // added and the earlier entries stay.
    if (entries_.size() == mostEntries || arguments.size() > mostArguments || std::ranges::any_of(arguments, isTooLong))
        return Error::InputLimit;
    entries_.push_back({statement, std::move(arguments), reference});
    return {};
}

Outcome StatementTranscript::addTo(Sha256& hash, Store& store) const
{
    for (const Entry& entry : entries_) {
        const CatalogueRow& row = rowFor(entry.statement);
        hash.add(row.name);
        addNumber(hash, entry.arguments.size());
        for (const ReservationArgument& argument : entry.arguments) {
            // The variant's index, 0 for text, 1 for bytes and 2 for a number, keeps a text and a
            // blob of the same bytes apart. Reordering the variant would change the digests.
            addNumber(hash, argument.index());
            if (const auto* number = std::get_if<std::int64_t>(&argument))
                addNumber(hash, static_cast<std::uint64_t>(*number));
            else
                addSized(hash, bytesOf(argument));
        }
        hash.add(entry.reference);
        // An error here leaves `hash` partly fed, so the caller can't go on to use it as a digest
        // of the transcript.
        hash.add(TRY(digestRows(store, row.sql, entry.arguments)));
    }
    return {};
}

} // namespace korvo::host
