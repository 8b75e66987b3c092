/*
 * Runs createWorkspaceFolder against a real store and a real folder, once with success and then
 * with two ways to fail, and looks at what is left in the meta table.
 */
#include "host/request/WorkspaceRecord.h"

#include "base/JsonRecord.h"
#include "host/store/Meta.h"
#include "host/store/testing/StoreTest.h"

namespace korvo::host {
namespace {

class WorkspaceFolder : public testing::StoreTest {
protected:
    // The store starts without tables, so the one that the records go into is made here.
    void SetUp() override { store->runScript("CREATE TABLE meta(key TEXT PRIMARY KEY,value TEXT)").value(); }

    std::unique_ptr<Store> store = open();
    WorkspaceRecord record{.mode = WorkspaceMode::Clone, .path = folder / "workspace", .branch = "b"};
};

TEST_F(WorkspaceFolder, IsKeptWithItsIdentity)
{
    ASSERT_TRUE(createWorkspaceFolder(*store, "agent-workspace/v1/session/a", record));
    // Mode 0700: the owner may do everything and nobody else anything.
    EXPECT_EQ(std::filesystem::status(record.path).permissions(), std::filesystem::perms::owner_all);

    Arena arena;
    const std::string text = readMetaText(*store, "agent-workspace/v1/session/a").value().value();
    const auto kept = json::read<WorkspaceRecord>(text, arena);
    ASSERT_TRUE(kept) << text;
    EXPECT_EQ(kept->path, record.path);
    // The record that went in had no inode, so this one was taken from the new folder.
    EXPECT_TRUE(kept->inode);
}

TEST_F(WorkspaceFolder, ThatCannotBeMadeLeavesNoRecord)
{
    // Stands for a record that was announced before the folder was made; the failure has to remove
    // it.
    writeMetaText(*store, "key", "announced").value();
    std::filesystem::create_directory(record.path);
    EXPECT_EQ(createWorkspaceFolder(*store, "key", record).error(), Error::WorkspaceExists);
    EXPECT_EQ(readMetaText(*store, "key").value(), std::nullopt);

    // Only the last part of a path is made, so a missing parent is a failure of storage.
    record.path = folder / "missing/workspace";
    EXPECT_EQ(createWorkspaceFolder(*store, "key", record).error(), Error::StorageFailed);
}

} // namespace
} // namespace korvo::host
