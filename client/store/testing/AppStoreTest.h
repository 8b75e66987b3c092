/*
 * Gives each test a fresh database file in a temporary folder, and restart() closes and reopens it
 * on the same path.
 */
#pragma once

#include "base/testing/TemporaryFolder.h"
#include "client/store/testing/AppStore.h"

#include <gtest/gtest.h>

namespace korvo::testing {

class AppStoreTest : public ::testing::Test {
protected:
    // The order matters: path is built from folder and store opens path, and on destruction the
    // store goes before the folder.
    TemporaryFolder folder;
    const std::string path = folder / "client/sessions.sqlite";
    std::optional<AppStore> store{std::in_place, path};

    // As after the end of the app.
    void restart()
    {
        store.reset();
        store.emplace(path);
    }

    void SetUp() override { ASSERT_TRUE(store->opened()); }
};

} // namespace korvo::testing
