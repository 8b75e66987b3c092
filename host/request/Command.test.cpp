/*
 * Checks against a temporary database what inserting and settling a command leaves behind: its
 * row, its log lines, its grant decisions and its fleet receipt. Each test starts from the same
 * plain command without session, grant or fleet, and adds the part it is about.
 */
#include "host/request/Command.h"

#include "host/request/GrantDecisions.h"
#include "host/store/Meta.h"
#include "host/store/Schema.h"
#include "host/store/testing/StoreTest.h"

namespace korvo::host {
namespace {

struct Commands : ::testing::Test {
    std::int64_t decisions() { return store->queryInteger("SELECT COUNT(*) FROM grant_decisions").value(); }

    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", testing::pageKey()};
    std::unique_ptr<Store> store = migrateSchema(database, SchemaCheck::full).value();
    NewCommand command{.id = "one", .op = Method::SessionMessage, .digest = {}, .correlation = {}};
};

TEST_F(Commands, GoFromPendingToTheirOutcome)
{
    std::vector<std::string> log;
    database.log = [&](std::string_view line) { log.emplace_back(line); };
    ASSERT_TRUE(insertCommand(*store, command));
    EXPECT_FALSE(insertCommand(*store, command)) << "an id is used once";
    ASSERT_TRUE(setCommandState(*store, "one", CommandState::Partial));
    ASSERT_TRUE(setCommandState(*store, "unknown", CommandState::Failed));
    // Without a session the column holds empty text, and a correlation of 16 zero bytes reads as
    // 32 zeros.
    EXPECT_EQ(store->queryInteger("SELECT COUNT(*) FROM commands WHERE id='one' AND state='partial' AND session='' AND "
                                  "correlation='00000000000000000000000000000000'").value(),
              1);
    // Four calls but two lines: the repeated insert failed, and the unknown id matched no row.
    ASSERT_EQ(log.size(), 2u);
    EXPECT_TRUE(log[0].starts_with(R"({"event":"receipt_reserved","operation":"session.message",)")) << log[0];
    EXPECT_TRUE(log[1].starts_with(R"({"event":"receipt_settled","operation":"session.message",)")) << log[1];
}

TEST_F(Commands, KeepWhichGrantLetThemThrough)
{
    command.grant = GrantCover{"sender", "grant", "rule"};
    ASSERT_TRUE(insertCommand(*store, command));
    // The insert has already recorded this grant, so saying it again leaves the count at 1.
    ASSERT_TRUE(recordDeliveredGrant(*store, "one", *command.grant));
    EXPECT_EQ(decisions(), 1) << "the same again";
    ASSERT_TRUE(recordDeliveredGrant(*store, "one", {"sender", "grant", "another rule"}));
    // A repeat is measured against the latest decision, not against all earlier ones: returning to
    // the first rule after another counts anew, so 1 becomes 3 over these two calls.
    ASSERT_TRUE(recordDeliveredGrant(*store, "one", *command.grant));
    EXPECT_EQ(decisions(), 3) << "another rule, and back";
}

TEST_F(Commands, ForAnotherHostLeaveAReceipt)
{
    const std::string id(32, 'a');
    // The verb isn't given, so the stored receipt shows its default, "run".
    command.fleet = FleetReceipt{{id, id, id}, "here", "home", "one"};
    ASSERT_TRUE(insertCommand(*store, command));
    EXPECT_EQ(
        readMetaText(*store, fleetReceiptKey("one")).value(),
        fmt::format(R"({{"source":{{"host":"{0}","session":"{0}","incarnation":"{0}"}},"destination_host":"here",)"
                    R"("destination_home":"home","remote_command":"one","verb":"run"}})",
                    id));
}

} // namespace
} // namespace korvo::host
