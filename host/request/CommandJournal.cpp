/*
 * Runs commands so that each id takes effect once, and tells later what became of them. `begin`
 * looks the id up and compares digests: a known command yields its receipt, a new one is handed
 * back ready to be inserted. `run` then stores the command, its effect and its new state in one
 * transaction and answers with the receipt read back from the store. Receipts are put together
 * from the command's row, its asset and the details in `meta`, with their text copied into the
 * call's arena.
 */
#include "host/request/CommandJournal.h"

#include "core/protocol/HostRequest.h"
#include "host/request/CommandDetails.h"
#include "host/request/CommandDigest.h"
#include "host/request/Reply.h"
#include "host/request/StoredAsset.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr Sql selectCommand =
    "SELECT digest,session,incarnation,state,bytes_written,correlation,asset,op FROM commands WHERE id=?";
constexpr Sql selectResult = "SELECT result FROM admin_results WHERE command=?";

// Gathers what a receipt tells, of which each kind of command has its own part.
class ReceiptReader {
public:
    ReceiptReader(Store& store, const HostId& host, Arena& arena) : store_(store), host_(host), arena_(arena) {}

    // The receipt points at `id` and at the texts of `command` without copying them, so both must
    // outlive it. Any detail that can't be read fails the whole receipt, while one that was never
    // stored is just left out.
    Result<Receipt> read(std::string_view id, const StoredCommand& command)
    {
        Receipt receipt{.command = id,
                        .state = command.state,
                        .bytesWritten = command.bytesWritten,
                        .correlation = command.correlation};
        // The row names no host, because its commands are this host's own.
        if (!command.session.empty())
            receipt.target = {TRY(arena_.copy(host_.text())), command.session, command.incarnation};
        // The asset is looked up under the receipt's target, so a command without a session tells
        // of none.
        if (receipt.target && !command.asset.empty())
            TRY(addAsset(receipt, command.asset));

        const bool isStart = command.op == methodName(Method::SessionStart);
        const bool isResume = command.op == methodName(Method::SessionResume);
        // Failure details are told only in this state, even if some are stored.
        const bool hasFailed = command.state == nameOf(CommandState::Failed);
        if (command.op == methodName(Method::RepoShip) && !command.isPending())
            receipt.ship = TRY(rawOf(TRY(shipResult(id))));
        if (command.op == methodName(Method::AgentA2a) || isStart)
            TRY(addFleet(receipt));
        if (isResume)
            receipt.accountFailover = TRY(detail<SessionOrigin>(accountFailoverKey(id)));
        if (command.op == methodName(Method::HostAccountsLogin) && hasFailed)
            receipt.accountFailure = TRY(detail<LoginFailure>(loginFailureKey(id)));
        if (isStart || isResume)
            receipt.executable = TRY(text(launchExecutableKey(id)));
        // Unlike the other details, a launch failure may have members that this reader doesn't
        // know.
        if ((isStart || isResume) && hasFailed)
            receipt.failure = TRY(detail<LaunchFailure>(launchFailureKey(id), Accept::UnknownMembers));
        return receipt;
    }

private:
    using Text = std::optional<std::string_view>;

    Result<Text> text(const std::string& key)
    {
        const auto value = TRY(readMetaText(store_, key));
        // Copied because `value` ends with this function, while the receipt is used after it.
        return value ? Text(TRY(arena_.copy(*value))) : Text();
    }

    template <class Type>
    Result<std::optional<Type>> detail(const std::string& key, Accept accept = Accept::Nothing)
    {
        // A missing key gives an empty optional; text that is there but doesn't parse is an error.
        const Text stored = TRY(text(key));
        if (!stored)
            return std::optional<Type>();
        return std::optional<Type>(TRY(json::read<Type>(*stored, arena_, {.accept = accept | Accept::NullAsAbsent})));
    }

    Result<std::optional<json::Raw>> rawOf(Text stored)
    {
        if (!stored)
            return std::optional<json::Raw>();
        return std::optional<json::Raw>(TRY(json::read<json::Raw>(*stored, arena_)));
    }

    Result<Text> shipResult(std::string_view id)
    {
        auto row = TRY(store_.prepare(selectResult, id));
        // The column's text is good only as long as the row, hence the copy.
        return TRY(row.step()) ? Text(TRY(arena_.copy(row.columnText(0)))) : Text();
    }

    Outcome addFleet(Receipt& receipt)
    {
        const Text stored = TRY(text(fleetReceiptKey(receipt.command)));
        // Anything that doesn't begin as a JSON object is passed over without an error.
        if (stored && stored->starts_with('{'))
            receipt.fleet = TRY(rawOf(stored));
        return {};
    }

    // An attachment that is gone or never came leaves the rest of the receipt as it is.
    Outcome addAsset(Receipt& receipt, std::string_view id)
    {
        const auto asset = readStoredAsset(store_, host_, *receipt.target, id, arena_);
        if (!asset) {
            // These four mean that the asset isn't there to be told of, now or yet. Any other
            // error, such as one from the store itself, is passed on.
            const bool isAway = asset.error() == Error::AssetNotFound || asset.error() == Error::AssetDiscardPending ||
                                asset.error() == Error::AssetImportFailed || asset.error() == Error::AssetImportPending;
            return isAway ? Outcome() : asset.error();
        }
        receipt.asset = asset->descriptor;
        receipt.assetState = asset->state;
        receipt.offset = asset->offset;
        return {};
    }

    Store& store_;
    const HostId& host_;
    Arena& arena_;
};

} // namespace

Result<std::optional<StoredCommand>> findCommand(Store& store, std::string_view id, Arena& arena)
{
    auto row = TRY(store.prepare(selectCommand, id));
    if (!TRY(row.step()))
        return std::optional<StoredCommand>();
    // The numbers are places in `selectCommand`: 0 is the digest and 7 the operation, so a column
    // moved there has to be moved here too. Texts are copied because they end with the row.
    StoredCommand command{.session = TRY(arena.copy(row.columnText(1))),
                          .incarnation = TRY(arena.copy(row.columnText(2))),
                          .op = TRY(arena.copy(row.columnText(7))),
                          .state = TRY(arena.copy(row.columnText(3))),
                          .bytesWritten = row.columnInteger(4),
                          .correlation = TRY(arena.copy(row.columnText(5))),
                          .asset = TRY(arena.copy(row.columnText(6)))};
    // Zeros are no request's digest: a command without a whole one belongs to nobody who asks.
    if (const Bytes digest = row.columnBlob(0); digest.size() == command.digest.size())
        std::ranges::copy(digest, command.digest.begin());
    return std::optional(command);
}

// An id that nobody has used gives an empty optional, not an error, so callers can tell it from a
// failed read.
Result<std::optional<Answer>> CommandJournal::receipt(const Call& call, std::string_view id)
{
    if (!isSafeName(id))
        return Error::InvalidCommandID;
    const auto command = TRY(findCommand(store_, id, call.arena));
    if (!command)
        return std::optional<Answer>();
    const Receipt receipt = TRY(ReceiptReader(store_, host_, call.arena).read(id, *command));
    return std::optional(TRY(Reply(call).members(receipt).finish()));
}

// Writes nothing. It ends in an error, the receipt of a command that is already known, or a
// command for `insertCommand`.
Result<CommandJournal::Begun> CommandJournal::begin(Call& call)
{
    // Nothing has been done so far, so a client that is refused for its id may send the command
    // again.
    call.dispatched = false;
    const auto id = call.request.commandId;
    if (!id)
        return Error::MissingCommandID;
    if (!isSafeName(*id))
        return Error::InvalidCommandID;
    const auto known = TRY(findCommand(store_, *id, call.arena));
    // Set before the digest is computed, since that can fail, for instance when an attachment is
    // gone. By then a refusal must already say that an earlier try under this id may have had an
    // effect.
    call.dispatched = known.has_value();
    const CommandDigest digest = TRY(digestOf(call.request, store_, host_));
    // The same id with other content is a different command, and gets neither the old receipt nor
    // a run.
    if (known && known->digest != digest)
        return Error::CommandConflict;
    return Begun{.receipt = known ? TRY(receipt(call, *id)) : std::nullopt,
                 .command = {.id = *id, .op = call.request.op, .digest = digest, .correlation = call.correlation}};
}

// A repeated command returns before the transaction and never reaches `effect`, which is why
// sending it twice is harmless to the result.
Result<Answer> CommandJournal::run(Call& call, const Effect& effect)
{
    const Begun begun = TRY(begin(call));
    if (begun.receipt)
        return *begun.receipt;
    // The transactions inside `insertCommand` and `setCommandState` join this one. If the effect
    // fails, the command's row goes with it, and the same id can be tried afresh; the pending
    // state isn't stored on its own.
    auto change = TRY(Transaction::begin(store_));
    TRY(insertCommand(store_, begun.command));
    TRY(effect(store_));
    TRY(setCommandState(store_, begun.command.id, CommandState::Dispatched));
    const Outcome committed = change.commit();
    // Until here `dispatched` is false for a new command, so a failed insert or effect tells the
    // client that it may try again. Other commit errors keep it that way.
    call.dispatched = committed || committed.error() == Error::StorageFlushFailed; // then nobody can know
    TRY(committed);
    // Read back the way a repeat would read it, so the first answer and later ones are built
    // alike.
    const auto receipt = TRY(this->receipt(call, begun.command.id));
    // The row was committed just now; if it can't be found, the store doesn't hold what it
    // confirmed.
    if (!receipt)
        return Error::CorruptStorage;
    return *receipt;
}

} // namespace korvo::host
