/*
 * Reads the row of an attachment and hands it out only if it belongs to the session named and
 * agrees with itself. `readStoredAsset` checks the arguments first, then the owner, the state and
 * last the descriptor, which `readDescriptor` parses and has `decodeAsset` check.
 */
#include "host/request/StoredAsset.h"

#include "base/JsonRecord.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectAsset = "SELECT session,incarnation,descriptor,state,offset FROM assets WHERE id=?";

// A descriptor that the host itself has written: whatever is wrong with it is the store's fault.
Result<AssetDescriptor> readDescriptor(std::string_view text, const SessionReference& target, std::string_view id,
                                       Arena& arena)
{
    const auto descriptor = json::read<AssetDescriptor>(text, arena);
    if (!descriptor || !decodeAsset(*descriptor) || descriptor->target != target || descriptor->id != id)
        return Error::CorruptStorage;
    return *descriptor;
}

} // namespace

Result<core::AssetDescriptor> decodeAsset(const AssetDescriptor& asset)
{
    const auto target = asset.target.target();
    const auto id = core::AssetId::fromHex(asset.id);
    core::AssetDescriptor decoded{.version = asset.version, .size = asset.size, .name = asset.name, .mime = asset.mime};
    if (!target || !id || !readHex(asset.sha256, decoded.sha256))
        return Error::InvalidAsset;
    decoded.target = *target;
    decoded.id = *id;
    TRY(core::checkAsset(decoded));
    return decoded;
}

Result<StoredAsset> readStoredAsset(Store& store, const HostId& host, const SessionReference& target,
                                    std::string_view asset, Arena& arena)
{
    if (target.host != host.text())
        return Error::WrongHost;
    if (!target.target() || !core::AssetId::fromHex(asset))
        return Error::InvalidAsset;
    auto row = TRY(store.prepare(selectAsset, asset));
    if (!TRY(row.step()))
        return Error::AssetNotFound;
    // Comes before the state is looked at, so for another session's attachment the answer is
    // `WrongTarget` whatever its state.
    if (row.columnText(0) != target.session || row.columnText(1) != target.incarnation)
        return Error::WrongTarget;
    const std::string_view state = row.columnText(3);
    if (state == "discarding")
        return Error::AssetDiscardPending;
    // Without a descriptor only `failed` is told apart; any other state counts as pending.
    if (row.columnText(2).empty())
        return state == "failed" ? Error::AssetImportFailed : Error::AssetImportPending;

    // The result outlives `row`, so its texts must be in the arena before the descriptor is
    // parsed.
    const std::string_view text = TRY(arena.copy(row.columnText(2)));
    const AssetDescriptor descriptor = TRY(readDescriptor(text, target, asset, arena));
    const auto known = valueNamed<AssetState>(state);
    const std::int64_t offset = row.columnInteger(4);
    // With a size of 100, an offset of 40 is fine during the upload but corrupt once the state is
    // `Ready`. Since negative offsets end here, the cast below keeps the value.
    if (!known || offset < 0 || std::cmp_greater(offset, descriptor.size) ||
        (*known == AssetState::Ready && std::cmp_not_equal(offset, descriptor.size)))
        return Error::CorruptStorage;
    return StoredAsset{descriptor, *known, static_cast<std::uint64_t>(offset)};
}

} // namespace korvo::host
