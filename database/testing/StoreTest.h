/*
 * Gives each test a database file of its own, with a key of equal bytes and a table of notes that
 * `open` makes when it creates.
 */
#pragma once

#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "database/Store.h"

#include <gtest/gtest.h>

namespace korvo::testing {

inline PageKey pageKey(Byte value = 7)
{
    PageKey key;
    std::ranges::fill(key.mutableBytes(), value);
    return key;
}

// A database in a folder of its own, with a table of notes.
class StoreTest : public ::testing::Test {
protected:
    static constexpr Sql insertNote = "INSERT INTO notes(text) VALUES(?)";
    static constexpr Sql countNotes = "SELECT COUNT(*) FROM notes";

    std::unique_ptr<Store> open(Store::Access access = Store::Access::create,
                                Store::Commits commits = Store::Commits::waitForDisk)
    {
        auto store = Store::open(database, access, commits).value();
        // A second `open` with `create` on the same file finds the table there and leaves its rows
        // alone.
        if (access == Store::Access::create)
            store->runScript("CREATE TABLE IF NOT EXISTS notes(id INTEGER PRIMARY KEY,text TEXT)").value();
        return store;
    }

    // The database takes its path from the folder, so the folder has to be declared first; it is
    // also destroyed last.
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", pageKey()};
};

} // namespace korvo::testing
