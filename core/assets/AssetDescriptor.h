#pragma once

#include "core/SessionTarget.h"

#include <span>
#include <string_view>

// Files that are attached to a session. Client and host agree on what such a file may be, and on the digests that bind
// it to the session and to the message that it goes with.
namespace korvo::core {

using AssetId = Identifier<struct AssetTag, 16>;
using AssetDigest = std::array<Byte, 32>;

inline constexpr std::uint64_t largestAsset = 67'108'864;
inline constexpr std::size_t mostAttachments = 10;
inline constexpr std::size_t longestMessageWithAssets = 65'536;

struct AssetDescriptor {
    std::uint32_t version = 1;
    SessionTarget target;
    AssetId id;
    AssetDigest sha256{}; // of the file's content
    std::uint64_t size = 0;
    std::string_view name;
    std::string_view mime;
};

// `UnsupportedVersion`, `AssetLimit`, `InvalidIdentity`, `InvalidName` or `InvalidMIME`, in this order.
Outcome checkAsset(const AssetDescriptor& asset);

// All that one message takes along: besides, `AssetLimit`, `WrongTarget` or `DuplicateAsset`.
Outcome checkAttachments(const SessionTarget& target, std::span<const AssetDescriptor> assets);

Result<AssetDigest> assetDigest(const AssetDescriptor& asset);

// `AssetLimit` for a text that is too long, or for nothing at all; `InvalidText` when it isn't UTF-8.
Result<AssetDigest> messageDigest(const SessionTarget& target, std::string_view text,
                                  std::span<const AssetDescriptor> assets);

} // namespace korvo::core
