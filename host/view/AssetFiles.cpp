/*
 * Opens the folders and files of assets one level at a time, each relative to the descriptor of
 * the folder above it. Each is checked through its own descriptor after opening, so the check and
 * the later use concern the same object, whatever happens to the path. `forEachStoredAsset` works
 * on the store alone and opens no file.
 */
#include "host/view/AssetFiles.h"

#include "base/JsonRecord.h"
#include "base/PrivateFile.h"
#include "database/Store.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

constexpr Sql selectAssets = "SELECT descriptor,state,offset,id FROM assets ORDER BY id";

Error missingOr(int number, Error otherwise)
{
    return number == ENOENT ? Error::AssetMissing : otherwise;
}

// Where a link stands in the way, opening fails with one of these.
Error openingError(int number)
{
    const bool isLink = number == ELOOP || number == ENOTDIR;
    return isLink ? Error::UnsafeAssetFile : missingOr(number, Error::AssetStorage);
}

} // namespace

Result<FileDescriptor> openPrivateFolder(int parent, const std::string& name, MissingAsset missing)
{
    // A folder that is there already, or that somebody else made just now, is fine: it passes the
    // same check below as a new one.
    if (missing == MissingAsset::IsMade && ::mkdirat(parent, name.c_str(), 0700) != 0 && errno != EEXIST)
        return Error::AssetStorage;
    FileDescriptor folder = openEntry(parent, name, O_RDONLY | O_DIRECTORY);
    if (!folder)
        return openingError(errno);
    struct stat status {};
    if (::fstat(folder.get(), &status) != 0 || !isPrivateFolder(status))
        return Error::UnsafeAssetFile;
    return folder;
}

Result<FileDescriptor> openAssetsFolder(int stateFolder)
{
    FileDescriptor folder = TRY(openPrivateFolder(stateFolder, "assets", MissingAsset::IsMade));
    // A new name lasts only once the folder that holds it is flushed, so it's the parent that is
    // flushed here.
    TRY(flushToDisk(stateFolder));
    return folder;
}

Result<FileDescriptor> openAssetFile(int assetsFolder, const AssetDescriptor& asset, MissingAsset missing)
{
    // This comes before the names become parts of a path: a name such as "../x" ends here with
    // `InvalidName`.
    TRY(decodeAsset(asset));
    const FileDescriptor session = TRY(openPrivateFolder(assetsFolder, std::string(asset.target.session), missing));
    const FileDescriptor folder = TRY(openPrivateFolder(session.get(), std::string(asset.id), missing));
    const int create = missing == MissingAsset::IsMade ? O_CREAT : 0;
    FileDescriptor file = openEntry(folder.get(), std::string(asset.name), O_RDWR | O_NONBLOCK | create);
    if (!file)
        return openingError(errno);
    struct stat status {};
    if (::fstat(file.get(), &status) != 0 || !isPrivateFile(status))
        return Error::UnsafeAssetFile;
    return file;
}

Outcome forEachStoredAsset(Store& store, const std::function<Outcome(const StoredAsset&)>& take)
{
    Arena arena;
    auto row = TRY(store.prepare(selectAssets));
    while (TRY(row.step())) {
        const std::string_view state = row.columnText(1);
        // Checked before the state, so that a broken id is reported even in a failed row.
        if (!core::AssetId::fromHex(row.columnText(3)))
            return Error::CorruptStorage;
        // `take` may have had assets with smaller ids by now, so its caller must drop them on an
        // error.
        if (state == "importing" || state == "discarding")
            return Error::BackupAssetBusy;
        if (state == "failed")
            continue;
        const auto descriptor = json::read<AssetDescriptor>(row.columnText(0), arena);
        const auto known = valueNamed<AssetState>(state);
        if (!descriptor || !known || !decodeAsset(*descriptor) || descriptor->id != row.columnText(3))
            return Error::CorruptStorage;
        TRY(take({*descriptor, *known, static_cast<std::uint64_t>(row.columnInteger(2))}));
        // `take` must copy what it wants to keep, for the descriptor was read into this arena.
        arena.reset();
    }
    return {};
}

} // namespace korvo::host
