/*
 * Settles an asset command once its work has ended. The command's receipt and the asset's row
 * change in one transaction, so neither is stored without the other. receiptOf chooses the
 * receipt, settle writes it and has changeAsset update the asset, and the event is logged after
 * the commit. When storing fails, tries_ decides what the caller hears, and another call goes
 * through the whole settlement again.
 */
#include "host/request/AssetCompletion.h"

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "database/Store.h"
#include "host/request/Command.h"
#include "host/request/HostEvent.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

// A receipt that was given stays: the commit of an earlier try may have succeeded without saying so.
constexpr Sql settlePending = "UPDATE commands SET state=?,bytes_written=? WHERE id=? AND state='pending'";
constexpr Sql storeProgress =
    "UPDATE assets SET descriptor=?,size=?,offset=?,state=? WHERE id=? AND session=? AND incarnation=?";
constexpr Sql failAsset = "UPDATE assets SET state='failed',size=? WHERE id=? AND session=? AND incarnation=?";
constexpr Sql restoreState = "UPDATE assets SET state=? WHERE id=? AND session=? AND incarnation=?";
constexpr Sql removeAsset =
    "DELETE FROM assets WHERE id=? AND session=? AND incarnation=? AND referenced=0 AND state<>'importing'";

} // namespace

struct AssetCompletion::Receipt {
    CommandState state;
    std::uint32_t written = 0;
    // Goes into the logged event alone; the row in `commands` gets the state and the bytes.
    FailureCategory failure = FailureCategory::none;
};

Taken AssetCompletion::operator()(const AssetWork& work)
{
    const Outcome settled = settle(work);
    return settled ? Taken::yes : tries_.failed(settled.error(), order_.operation, order_.correlation);
}

// The tests come in the same order as in changeAsset: abandoned, tries over, error. Keep the two
// in step, or receipt and asset will contradict each other. A chunk that wrote 4096 bytes gets
// Dispatched with 4096, a finished discard Dispatched with 0.
AssetCompletion::Receipt AssetCompletion::receiptOf(const AssetWork& work) const
{
    if (work.isAbandoned)
        return {CommandState::Failed};
    // Even work that succeeded ends as Uncertain here, since its result couldn't be recorded.
    if (tries_.areOver())
        return {CommandState::Uncertain, 0, FailureCategory::storageFailed};
    if (work.error)
        return {CommandState::Failed, 0, errorCategory(*work.error)};
    return {CommandState::Dispatched, order_.operation == Method::AssetChunk ? work.written : 0};
}

Outcome AssetCompletion::settle(const AssetWork& work)
{
    const Receipt receipt = receiptOf(work);
    auto change = TRY(Transaction::begin(store_));
    // No pending row means that the command is settled already. Returning before changeAsset keeps
    // a repeated call from changing the asset twice.
    if (TRY(store_.execute(settlePending, nameOf(receipt.state), receipt.written, order_.command)) == 0)
        return {};
    TRY(changeAsset(work));
    TRY(change.commit());
    logHostEvent({.kind = HostEventKind::receiptSettled,
                  .operation = order_.operation,
                  .correlation = order_.correlation,
                  .failure = receipt.failure,
                  .value = receipt.written});
    return {};
}

Outcome AssetCompletion::changeAsset(const AssetWork& work)
{
    const std::string asset = order_.asset.text();
    const std::string session = order_.target.session.text();
    const std::string run = order_.target.incarnation.text();
    const bool isDiscarded = order_.operation == Method::AssetDiscard;
    const auto fail = [&]() -> Outcome {
        TRY(store_.execute(failAsset, work.bytesHeld, asset, session, run));
        return {};
    };

    // An abandoned begin or import leaves a failed asset, an abandoned discard gives back the
    // earlier state if it is known, and an abandoned chunk changes nothing.
    if (work.isAbandoned) {
        if (order_.operation == Method::AssetBegin || order_.operation == Method::AssetImport)
            return fail();
        if (isDiscarded && work.stateBefore)
            TRY(store_.execute(restoreState, nameOf(*work.stateBefore), asset, session, run));
        return {};
    }
    if (tries_.areOver())
        return isDiscarded ? Outcome() : fail();
    // Comes before the test for an error, so progress that was reported along with a failure is
    // kept.
    if (const auto& now = work.progress)
        TRY(store_.execute(storeProgress, now->descriptor, now->size, now->offset, nameOf(now->state), asset, session,
                           run));
    // A failed chunk doesn't fail the asset; a failure of any other operation does.
    if (work.error)
        return order_.operation == Method::AssetChunk ? Outcome() : fail();
    if (isDiscarded)
        TRY(store_.execute(removeAsset, asset, session, run));
    return {};
}

Result<std::string> writeAssetBytes(std::string_view request, const StoredAsset& asset, std::uint64_t offset,
                                    Bytes bytes)
{
    std::string reply;
    // Base64 makes 4 characters of 3 bytes, so the text outgrows the data by a third. An error
    // from the writer surfaces at finish(), before the reply is handed out.
    json::Writer writer(reply, {.limit = largestReply});
    writer.beginObject().member("id", request).member("ok", true).member("target", asset.descriptor.target);
    writer.member("asset", asset.descriptor).member("state", asset.state).member("offset", offset);
    TRY(writer.member("data_base64", base64Text(bytes)).endObject().finish());
    return reply;
}

} // namespace korvo::host
