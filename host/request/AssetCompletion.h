#pragma once

#include "host/request/CompletionTries.h"
#include "host/request/StoredAsset.h"

#include <string>

// Attachments are received, fetched and thrown away by workers. What came of that gets into the store here: the asset's
// row and the receipt of the command that asked for it, both or neither.
namespace korvo::host {

// "asset.begin", "asset.chunk", "asset.finish", "asset.import" or "asset.discard", with its pending command.
struct AssetOrder {
    Method operation;
    std::string command;
    Correlation correlation;
    core::SessionTarget target;
    core::AssetId asset;
};

// How far an asset has come, as its row tells it.
struct AssetProgress {
    std::string descriptor; // an `AssetDescriptor` in JSON
    std::int64_t size = 0;
    std::int64_t offset = 0;
    AssetState state = AssetState::Uploading;
};

// What a worker has done about an order.
struct AssetWork {
    std::optional<AssetProgress> progress;
    std::uint32_t written = 0; // bytes of a chunk
    std::optional<Error> error;

    // Nobody wanted it any more before it was begun. An asset that was to be thrown away is again what it was before.
    bool isAbandoned = false;
    std::optional<AssetState> stateBefore;

    // What the files of a failed asset take on the disk still counts against the limits; as much as it can be, until
    // somebody has measured it.
    std::int64_t bytesHeld = core::largestAsset;
};

// Takes the result of such work:
//
//     TRY(workers.submit(WorkerLane::Assets, [chunk] { return receive(chunk); }, AssetCompletion(store, order)));
//
// The client, there or gone, finds the outcome in the command's receipt. While the store is busy or full it is tried
// again; after `CompletionTries::most` times the command ends as uncertain, as soon as that can be written.
class AssetCompletion {
public:
    AssetCompletion(Store& store, AssetOrder order) : store_(store), order_(std::move(order)) {}

    Taken operator()(const AssetWork& work);

private:
    struct Receipt;
    Receipt receiptOf(const AssetWork& work) const;
    Outcome settle(const AssetWork& work);
    Outcome changeAsset(const AssetWork& work);

    Store& store_;
    AssetOrder order_;
    CompletionTries tries_;
};

// The reply to "asset.read", for `Answers::tell`. The worker that has read the bytes makes it: there can be a million.
Result<std::string> writeAssetBytes(std::string_view request, const StoredAsset& asset, std::uint64_t offset,
                                    Bytes bytes);

} // namespace korvo::host
