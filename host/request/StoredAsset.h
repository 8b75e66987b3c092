#pragma once

#include "base/Record.h"
#include "core/assets/AssetDescriptor.h"
#include "core/protocol/Receipt.h"

namespace korvo {
class Arena;
class Store;
}

// What the store knows of an attachment while it is being received and after.
namespace korvo::host {

using namespace protocol;


// Texts lie in the arena.
struct StoredAsset {
    AssetDescriptor descriptor;
    AssetState state = AssetState::Uploading;
    std::uint64_t offset = 0; // bytes received so far
};

// The values that a descriptor's texts spell, checked as `core::checkAsset` does; `InvalidAsset` when they spell none.
Result<core::AssetDescriptor> decodeAsset(const AssetDescriptor& asset);

// `WrongHost`, `InvalidAsset`, `AssetNotFound`, `WrongTarget`, `AssetDiscardPending`, `AssetImportFailed` or
// `AssetImportPending` when there's no descriptor yet, `CorruptStorage`.
Result<StoredAsset> readStoredAsset(Store& store, const HostId& host, const SessionReference& target,
                                    std::string_view asset, Arena& arena);

} // namespace korvo::host
