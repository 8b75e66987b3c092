#pragma once

#include "base/testing/TemporaryFolder.h"
#include "core/SessionTarget.h"
#include "database/Database.h"
#include "database/Store.h"
#include "host/request/Command.h"

#include <functional>
#include <gtest/gtest.h>

namespace korvo::host::testing {

// A host's real store, encrypted and with today's schema, to be filled with sessions.
class SessionTest : public ::testing::Test {
protected:
    SessionTest();

    static constexpr std::int64_t now = 1'800'000'000'000; // milliseconds since 1970

    // Always the same for the same number. Sessions differ from each other, and runs of one session by `run`.
    static core::SessionTarget target(Byte session, Byte run = 1);

    // A running session's row, as a start writes it. `parent` began it and calls it `name`.
    core::SessionTarget addSession(Byte number, std::string_view provider = "claude");
    core::SessionTarget addChild(Byte number, const core::SessionTarget& parent, std::string_view name);

    static NewCommand command(std::string_view id, const core::SessionTarget& session);

    // What a query gives: "a|b\nc|-", where "-" is NULL and blobs are in hexadecimal.
    template <class... Values>
    std::string rows(Sql sql, const Values&... values)
    {
        return textOf(store->prepare(sql, values...).value());
    }

    // Everything in the store that tells of sessions, to see that something changed nothing.
    std::string everything();

    template <class Function>
    auto inTransaction(Function&& function)
    {
        auto change = Transaction::begin(*store).value();
        auto result = function();
        if (result)
            change.commit().value();
        return result;
    }

    // Lets processes of their own make a change, the first killed before its first statement, the next before its
    // second, until one gets through. What the store holds after that one is returned; after all others it must be as
    // before.
    std::string killBetweenStatements(const std::function<void(Store&)>& change);

    korvo::testing::TemporaryFolder folder;
    Database database;
    std::vector<std::string> log; // lines of committed transactions
    std::unique_ptr<Store> store;

private:
    static std::string textOf(StoreStatement rows);
    void changeAndDie(const std::function<void(Store&)>& change, int statement);
};

} // namespace korvo::host::testing
