/*
 * Exercises the asset files in a real folder on disk, and the walk over stored assets with rows
 * written straight into the table. The file tests go through `openAssetsFolder` first and pass its
 * descriptor on; the walk needs no files at all.
 */
#include "host/view/AssetFiles.h"

#include "base/JsonRecord.h"
#include "host/session/testing/SessionTest.h"

#include <fcntl.h>
#include <filesystem>

namespace korvo::host {
namespace {

class AssetFiles : public testing::SessionTest {
protected:
    AssetDescriptor asset(const std::string& id, std::string_view name = "picture.png") const
    {
        return {.target = {host, session, run}, .id = id, .sha256 = digest, .size = 3, .name = name, .mime = "image/png"};
    }

    // Size and offset are both 3, in line with the size that `asset` puts into the descriptor.
    void addAsset(const std::string& id, std::string_view state)
    {
        store->execute("INSERT INTO assets(id,session,incarnation,descriptor,size,state,offset) VALUES(?,?,?,?,3,?,3)", id,
                       session, run, json::toText(asset(id)).value(), state)
            .value();
    }

    const std::string host = target(1).host.text();
    const std::string session = target(1).session.text();
    const std::string run = target(1).incarnation.text();
    // A SHA-256 in hex has 64 digits. No test compares it with the content of a file.
    const std::string digest = std::string(64, 'a');
    const std::string one = std::string(32, '1');
    const std::string two = std::string(32, '2');
    const FileDescriptor state{::open((folder / ".").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
};

TEST_F(AssetFiles, KeepFilesOfOneNameApart)
{
    const FileDescriptor assets = openAssetsFolder(state.get()).value();
    EXPECT_EQ(openAssetFile(assets.get(), asset(one), MissingAsset::IsAnError).error(), Error::AssetMissing);
    // Both files are called picture.png, and each holds its own id, so reading one back tells
    // which of them was opened.
    for (const std::string& id : {one, two})
        writeAll(openAssetFile(assets.get(), asset(id), MissingAsset::IsMade).value().get(), asBytes(id)).value();
    std::string content(32, ' ');
    const FileDescriptor again = openAssetFile(assets.get(), asset(one), MissingAsset::IsAnError).value();
    readUpTo(again.get(), {reinterpret_cast<Byte*>(content.data()), content.size()}).value();
    EXPECT_EQ(content, one);
}

TEST_F(AssetFiles, TrustNothingThatOthersCouldHavePutThere)
{
    const FileDescriptor assets = openAssetsFolder(state.get()).value();
    EXPECT_EQ(openAssetFile(assets.get(), asset(one, "../x"), MissingAsset::IsMade).error(), Error::InvalidName);
    // Makes the folder that the link below points to, so the link isn't refused merely for leading
    // nowhere.
    openAssetFile(assets.get(), asset(one), MissingAsset::IsMade).value();
    const std::filesystem::path ofSession = std::filesystem::path(folder / "assets") / session;
    // The link stays within the session and leads to a good file, yet opening through it has to
    // fail.
    std::filesystem::create_directory_symlink(ofSession / one, ofSession / two);
    EXPECT_EQ(openAssetFile(assets.get(), asset(two), MissingAsset::IsAnError).error(), Error::UnsafeAssetFile);
    // The asset's own folder and file stay private; group access to the session folder above them
    // is enough for a refusal.
    std::filesystem::permissions(ofSession, std::filesystem::perms::group_read, std::filesystem::perm_options::add);
    EXPECT_EQ(openAssetFile(assets.get(), asset(one), MissingAsset::IsAnError).error(), Error::UnsafeAssetFile);
}

TEST_F(AssetFiles, AreCopiedOnlyWhileNoneIsOnTheMove)
{
    std::string seen;
    const auto walk = [&] {
        seen.clear();
        return forEachStoredAsset(*store, [&](const StoredAsset& each) -> Outcome {
            // The first digit stands for the whole id, since each id repeats one digit.
            seen += each.descriptor.id.front();
            return {};
        });
    };
    // Added in the wrong order, so that "12" below proves the sorting by id.
    addAsset(two, "ready");
    addAsset(one, "ready");
    // This one would come first by its id, but it's passed over and doesn't end the walk.
    addAsset(std::string(32, '0'), "failed");
    EXPECT_TRUE(walk());
    EXPECT_EQ(seen, "12");
    // The highest id is met last, when `take` has already had the other two, and the walk still
    // fails as a whole.
    addAsset(std::string(32, '3'), "importing");
    EXPECT_EQ(walk().error(), Error::BackupAssetBusy);
}

} // namespace
} // namespace korvo::host
