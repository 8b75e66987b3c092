#pragma once

#include "base/FileDescriptor.h"
#include "host/request/StoredAsset.h"

#include <functional>

// The files that are attached to sessions lie in the state directory, in its folder "assets": there a folder for each
// session, in it one for each asset. All of it is closed to everyone else.
namespace korvo::host {

enum class MissingAsset : std::uint8_t { IsAnError, IsMade };

// `AssetMissing`, `AssetStorage`, `UnsafeAssetFile` for what others could reach or what is a link.
Result<FileDescriptor> openPrivateFolder(int parent, const std::string& name, MissingAsset missing);

// Made where missing, and then on the disk itself: `StorageFull`, `AssetFlushFailed`.
Result<FileDescriptor> openAssetsFolder(int stateFolder);

// For reading and writing. Besides the above, what `decodeAsset` says of the descriptor.
Result<FileDescriptor> openAssetFile(int assetsFolder, const AssetDescriptor& asset, MissingAsset missing);

// Hands out every asset that has a file, in the order of their ids, for a copy of the host. `BackupAssetBusy` as long
// as one is being brought in or thrown away, `CorruptStorage`.
Outcome forEachStoredAsset(Store& store, const std::function<Outcome(const StoredAsset&)>& take);

} // namespace korvo::host
