/*
 * Checks the descriptors of attached assets and derives digests from them. checkAsset judges one
 * descriptor and checkAttachments a whole list for one session; the digest functions run these
 * checks first, so that nothing refused gets a digest. FieldDigest feeds the fields into SHA-256,
 * and a message's digest takes in those of its assets.
 */
#include "core/assets/AssetDescriptor.h"

#include "base/Hash.h"

#include <algorithm>

namespace korvo::core {
namespace {

bool isFileName(std::string_view name)
{
    const auto isRefused = [](char character) {
        // Where char is signed, the bytes of UTF-8 from 0x80 on are negative. Without the first
        // comparison they would count as control characters.
        return (character >= 0 && character < ' ') || character == '\x7f' || character == '/' || character == '\\';
    };
    // The limit of 255 counts bytes, not characters.
    return !name.empty() && name.size() <= 255 && name != "." && name != ".." && isUtf8(name) &&
           std::ranges::none_of(name, isRefused);
}

bool isMime(std::string_view mime)
{
    // Has no capitals, blanks or semicolons: "image/png" passes, "Image/png" and "text/plain;
    // charset=utf-8" don't.
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789/!#$&^_.+-";
    return mime.size() >= 3 && mime.size() <= 127 && mime.find_first_not_of(allowed) == std::string_view::npos &&
           std::ranges::count(mime, '/') == 1 && mime.front() != '/' && mime.back() != '/';
}

// Hashes fields so that no two lists of fields give the same bytes: each with its length before it.
class FieldDigest {
public:
    // The purpose goes in first, so an asset and a message never hash the same bytes, even with
    // like fields.
    explicit FieldDigest(std::string_view purpose) { field(asBytes(purpose)); }

    FieldDigest& number(std::uint64_t value)
    {
        // Always 8 bytes in big-endian order, so a number needs no length before it and hashes
        // alike on every machine.
        std::array<Byte, 8> bytes;
        storeBigEndian(bytes.data(), value);
        hash_.add(bytes);
        return *this;
    }

    FieldDigest& field(Bytes bytes)
    {
        // Without the length, "ab" and "c" would hash like "a" and "bc".
        number(bytes.size());
        hash_.add(bytes);
        return *this;
    }

    FieldDigest& target(const SessionTarget& target)
    {
        return field(target.host.bytes()).field(target.session.bytes()).field(target.incarnation.bytes());
    }

    AssetDigest finish() { return hash_.finish(); }

private:
    Sha256 hash_;
};

} // namespace

Outcome checkAsset(const AssetDescriptor& asset)
{
    if (asset.version != 1)
        return Error::UnsupportedVersion;
    if (asset.size == 0 || asset.size > largestAsset)
        return Error::AssetLimit;
    if (asset.id.isZero())
        return Error::InvalidIdentity;
    if (!isFileName(asset.name))
        return Error::InvalidName;
    if (!isMime(asset.mime))
        return Error::InvalidMIME;
    return {};
}

Outcome checkAttachments(const SessionTarget& target, std::span<const AssetDescriptor> assets)
{
    if (assets.size() > mostAttachments)
        return Error::AssetLimit;
    for (std::size_t index = 0; index < assets.size(); ++index) {
        const AssetDescriptor& asset = assets[index];
        TRY(checkAsset(asset));
        if (asset.target != target)
            return Error::WrongTarget;
        // Looks only at the assets before this one, which is enough to compare each pair once.
        if (std::ranges::count(assets.first(index), asset.id, &AssetDescriptor::id) != 0)
            return Error::DuplicateAsset;
    }
    return {};
}

Result<AssetDigest> assetDigest(const AssetDescriptor& asset)
{
    // The version isn't hashed as a field: only 1 passes this check.
    TRY(checkAsset(asset));
    return FieldDigest("korvo.asset.descriptor.v1")
        .target(asset.target)
        .field(asset.id.bytes())
        .field(asset.sha256)
        .number(asset.size)
        .field(asBytes(asset.name))
        .field(asBytes(asset.mime))
        .finish();
}

Result<AssetDigest> messageDigest(const SessionTarget& target, std::string_view text,
                                  std::span<const AssetDescriptor> assets)
{
    TRY(checkAttachments(target, assets));
    // Either the text or the list may be empty, but not both.
    if (text.size() > longestMessageWithAssets || (text.empty() && assets.empty()))
        return Error::AssetLimit;
    if (!isUtf8(text))
        return Error::InvalidText;
    FieldDigest message("korvo.message.assets.v1");
    // The count comes before the assets, whose digests then follow in the order of the list, so
    // another order gives another digest.
    message.target(target).field(asBytes(text)).number(assets.size());
    for (const AssetDescriptor& asset : assets)
        message.field(TRY(assetDigest(asset)));
    return message.finish();
}

} // namespace korvo::core
