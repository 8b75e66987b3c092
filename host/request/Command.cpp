/*
 * Writes a command's row, first as pending and later with its outcome, along with the grant
 * decision or fleet receipt that belongs to it. Inserting and changing the state each run in a
 * transaction that joins an open one, so the row and what goes with it are kept together or not at
 * all. Their log lines are handed to the store for the commit.
 */
#include "host/request/Command.h"

#include "base/JsonRecord.h"
#include "host/request/GrantDecisions.h"
#include "host/store/Meta.h"

#include <cassert>

namespace korvo::host {
namespace {

constexpr Sql insertPending =
    "INSERT INTO commands(id,digest,session,incarnation,op,state,correlation) VALUES(?,?,?,?,?,'pending',?)";
// Naming `bytes_written` makes the store give a grant back the turn that a failed command had taken from it.
constexpr Sql updateState =
    "UPDATE commands SET state=?,bytes_written=bytes_written WHERE id=? RETURNING op,correlation";

constexpr std::size_t longestReceipt = 2'101'248;

void logReceipt(Store& store, std::string_view event, std::string_view operation, std::string_view correlation)
{
    std::string line;
    json::Writer writer(line);
    writer.beginObject().member("event", event).member("operation", operation).member("correlation", correlation);
    writer.member("failure", "none").member("value", 0).endObject();
    // A line that can't be written is left out; the command doesn't fail for it.
    if (writer.finish())
        store.logOnCommit(line + '\n');
}

Outcome writeFleetReceipt(Store& store, const FleetReceipt& receipt)
{
    // Text over the limit is an error, which also ends `insertCommand` before its commit.
    const std::string text = TRY(json::toText(receipt, {.limit = longestReceipt}));
    return writeMetaText(store, fleetReceiptKey(receipt.remoteCommand), text);
}

} // namespace

std::string fleetReceiptKey(std::string_view command)
{
    return fmt::format("fleet/receipt/v1/{}", command);
}

Outcome insertCommand(Store& store, const NewCommand& command)
{
    assert(!command.id.empty());
    auto change = TRY(Transaction::begin(store));
    // A command for the whole host gets empty texts here; the journal takes an empty session to
    // mean that there is no target.
    const std::string session = command.session ? command.session->session.text() : "";
    const std::string incarnation = command.session ? command.session->incarnation.text() : "";
    const std::string correlation = command.correlation.text();
    // An id that is already taken fails here, before a grant or a receipt is written.
    TRY(store.execute(insertPending, command.id, Bytes(command.digest), session, incarnation, methodName(command.op),
                      correlation));
    if (command.grant)
        TRY(recordDeliveredGrant(store, command.id, *command.grant));
    if (command.fleet)
        TRY(writeFleetReceipt(store, *command.fleet));
    logReceipt(store, "receipt_reserved", methodName(command.op), correlation);
    return change.commit();
}

Outcome setCommandState(Store& store, std::string_view command, CommandState state)
{
    auto change = TRY(Transaction::begin(store));
    {
        // The block ends the statement before the commit. An unknown id returns no row, so nothing
        // is logged and the call still succeeds.
        auto row = TRY(store.prepare(updateState, nameOf(state), command));
        if (TRY(row.step()))
            logReceipt(store, "receipt_settled", row.columnText(0), row.columnText(1));
    }
    return change.commit();
}

Outcome recordDeliveredGrant(Store& store, std::string_view request, const GrantCover& cover)
{
    return addGrantDecision(store, {cover.session, request, cover.grant, cover.rule, "delivered"});
}

} // namespace korvo::host
