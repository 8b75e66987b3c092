#pragma once

#include "host/store/StoreKeyProviders.h"

#include <functional>

namespace korvo::host {

// Where a new store key goes, as `--store-key` says.
enum class StoreKeyRequest : std::uint8_t { Os, File };

constexpr auto names(Enumeration<StoreKeyRequest>)
{
    return enumeration<StoreKeyRequest>({{"os", StoreKeyRequest::Os}, {"file", StoreKeyRequest::File}});
}

struct OpenedStoreKey {
    StoreHeader header;
    StoreKeyMaterial keys;
};

// The keys of this state directory, made when it has neither header nor database. `announce` gets what a person needs
// to know about a new key.
//
// A new key is made in four steps, each on the disk before the next: a record that names the key, "host.store.pending";
// the key itself; the header; the record's removal. So a start that was cut short leaves at most one key that nobody
// uses, and the next start finds and removes it. The key's id is derived from the state directory, so that a record
// copied or planted from elsewhere can't have another directory's key removed: it is `StorePendingUnbound`.
Result<OpenedStoreKey> ensureStoreKey(const StoreKeyContext& context, StoreKeyRequest request,
                                      const std::function<void(std::string_view)>& announce);

// The id of the key that this state directory makes from a nonce.
Result<KeyId> pendingKeyBinding(int stateFolder, std::span<const Byte, 16> nonce);

struct PendingStoreKey {
    StoreKeyProvider provider;
    KeyId keyId;
    bool bound; // to this state directory
};

// `InvalidStateRecord` when the record isn't one.
Result<PendingStoreKey> parsePendingKey(int stateFolder, std::string_view text);

} // namespace korvo::host
