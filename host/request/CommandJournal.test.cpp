/*
 * Sends commands through a journal over a real store in a temporary folder and compares the
 * replies with the expected text, whole or in part. Renames go through `run` with an effect that
 * counts its runs, which tells a command that was carried out from one that was answered with its
 * receipt. The other kinds of command are written into the store as finished rows, together with
 * the meta texts, results and assets that belong to them, and then only asked about through
 * `receipt`.
 */
#include "host/request/CommandJournal.h"

#include "host/request/CommandDetails.h"
#include "host/request/testing/TestCall.h"
#include "host/store/Meta.h"
#include "host/store/Schema.h"
#include "host/store/testing/StoreTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using testing::TestCall;
using testing::textOf;
using ::testing::HasSubstr;
using ::testing::Not;

// `add` gives both to each row, so they come back as the target in the receipts.
const std::string session(32, 'b');
const std::string run(32, 'c');

class Journal : public ::testing::Test {
protected:
    static HostId hostId()
    {
        HostId host;
        host.value.fill(0xaa);
        return host;
    }

    // `id` names the request and `command` the command: a client that tries again may change the
    // first but must keep the second. The name "bad" makes the effect fail.
    std::string rename(std::string_view command, std::string_view name, std::string_view id = "a")
    {
        TestCall call(
            fmt::format(R"({{"id":"{}","op":"host.rename","command_id":"{}","name":"{}"}})", id, command, name));
        const std::string text = textOf(journal.run(call, [&](Store& changed) {
            // Counted before the outcome is chosen, so an effect that is refused counts as a run
            // too.
            ++runs;
            return name == "bad" ? Outcome(Error::InvalidComputerName) : writeMetaText(changed, "computer_name", name);
        }));
        // The call ends with this method, so its flag is copied for the tests to look at.
        dispatched = call.call.dispatched;
        return text;
    }

    std::string receipt(std::string_view command)
    {
        TestCall call(R"({"id":"r","op":"command.receipt"})");
        const auto found = journal.receipt(call, command);
        if (!found)
            return std::string(errorName(found.error()));
        // Three results can be told apart: the name of an error, "none" for an unknown command,
        // and the reply itself.
        return *found ? std::string((*found)->reply()) : "none";
    }

    void add(std::string_view id, std::string_view op, std::string_view state, std::string_view asset = "")
    {
        // One byte does as a digest, because these rows are never sent through `run`, where a
        // command is compared with its earlier try.
        store
            ->execute("INSERT INTO commands(id,digest,session,incarnation,op,state,asset) VALUES(?,x'00',?,?,?,?,?)",
                      id, session, run, op, state, asset)
            .value();
    }

    // The order matters: the database lies in the folder, the store is made from the database, and
    // the journal keeps references to the store and the host. Each is built after what it needs
    // and destroyed before it.
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", testing::pageKey()};
    std::unique_ptr<Store> store = migrateSchema(database, SchemaCheck::full).value();
    const HostId host = hostId();
    CommandJournal journal{*store, host};
    int runs = 0;
    bool dispatched = false;
};

TEST_F(Journal, RunsACommandOnceAndAnswersTheSameEverAfter)
{
    const std::string first = rename("one", "desk");
    EXPECT_EQ(first, R"({"id":"a","ok":true,"command_id":"one","state":"dispatched","bytes_written":0,)"
                     R"("correlation":"00000000000000000000000000000000"})");
    ASSERT_TRUE(rename("two", "tower").starts_with(R"({"id":"a","ok":true)"));
    // The computer is called "tower" by now, yet the reply is the first one to the byte.
    EXPECT_EQ(rename("one", "desk"), first);
    EXPECT_THAT(rename("one", "desk", "b"), HasSubstr(R"({"id":"b","ok":true,"command_id":"one")")) << "another try";
    EXPECT_EQ(readMetaText(*store, "computer_name").value(), "tower") << "not renamed again";
    // The same command id with another name is another command. The effect isn't reached, so the
    // count below stays at two: one run for "one" and one for "two".
    EXPECT_EQ(rename("one", "cellar"), "CommandConflict");
    EXPECT_TRUE(dispatched);
    EXPECT_EQ(runs, 2);
}

TEST_F(Journal, LeavesTheIdOfARefusedCommandFree)
{
    EXPECT_EQ(rename("one", "bad"), "InvalidComputerName");
    EXPECT_FALSE(dispatched);
    // The effect's error took the command's row with it, which is why the same id can be used for
    // "desk" below.
    EXPECT_EQ(receipt("one"), "none");
    EXPECT_EQ(rename("o.ne", "desk"), "InvalidCommandID");
    EXPECT_EQ(rename(std::string(65, 'x'), "desk"), "InvalidCommandID");
    EXPECT_THAT(rename("one", "desk"), HasSubstr("dispatched"));

    TestCall nameless(R"({"id":"a","op":"host.rename","name":"desk"})");
    // The effect would succeed, so the error can only come from the absent id.
    EXPECT_EQ(textOf(journal.run(nameless, [](Store&) { return Outcome(); })), "MissingCommandID");
}

TEST_F(Journal, TellsWhatBecameOfEachKindOfCommand)
{
    add("start", "session.start", "failed");
    // The member `later` is missing from the receipt expected below: known members are picked out
    // of the stored text, and the error's name is put before them.
    writeMetaText(*store, launchFailureKey("start"), R"({"exit_status":137,"stderr":"","later":1})").value();
    writeMetaText(*store, launchExecutableKey("start"), "/usr/bin/agent").value();
    writeMetaText(*store, fleetReceiptKey("start"), R"({"verb":"run"})").value();
    add("resume", "session.resume", "dispatched");
    writeMetaText(*store, accountFailoverKey("resume"), R"({"from":"a","source_run":"b","reason":"c"})").value();
    add("login", "host.accounts.login", "failed");
    writeMetaText(*store, loginFailureKey("login"), R"({"reason":"denied","provider_message":"no"})").value();
    add("ship", "repo.ship", "dispatched");
    store->execute("INSERT INTO admin_results VALUES('ship','',?)", R"({"pushed":true})").value();

    // Host, session and incarnation in one object, as the receipt and the asset's descriptor both
    // spell it.
    const std::string target = fmt::format(R"("target":{{"host":"{}","session":"{}","incarnation":"{}"}})", host.text(),
                                           session, run);
    EXPECT_THAT(receipt("start"),
                HasSubstr(target + R"(,"fleet":{"verb":"run"},"executable":"/usr/bin/agent",)"
                                   R"("failure":{"error":"AgentExitedAtLaunch","exit_status":137,"stderr":""}})"));
    EXPECT_THAT(receipt("resume"), HasSubstr(R"("account_failover":{"from":"a","source_run":"b","reason":"c"}})"));
    EXPECT_THAT(receipt("login"), HasSubstr(R"("account_failure":{"reason":"denied","provider_message":"no"}})"));
    EXPECT_THAT(receipt("ship"), HasSubstr(R"("ship":{"pushed":true}})"));
    EXPECT_EQ(receipt("o.ne"), "InvalidCommandID");
}

TEST_F(Journal, TellsOfAnAttachmentAsFarAsItIsThere)
{
    const std::string asset(32, 'd');
    const std::string descriptor = fmt::format(
        R"({{"version":1,"target":{{"host":"{}","session":"{}","incarnation":"{}"}},"asset_id":"{}","sha256":"{}","size":9,)"
        R"("name":"a.txt","mime":"text/plain"}})",
        host.text(), session, run, asset, std::string(64, '1'));
    // The command names an asset that has no row yet; the receipt then leaves the asset out
    // instead of failing.
    add("upload", "asset.begin", "dispatched", asset);
    EXPECT_THAT(receipt("upload"), Not(HasSubstr("asset"))) << "it is gone";

    store
        ->execute(
            "INSERT INTO assets(id,session,incarnation,descriptor,size,state,offset) VALUES(?,?,?,?,9,'uploading',4)",
            asset, session, run, descriptor)
        .value();
    EXPECT_THAT(receipt("upload"), HasSubstr(R"("asset":)" + descriptor + R"(,"asset_state":"uploading","offset":4})"));
    // The offset is still 4 of 9 bytes, which contradicts the new state, so the whole receipt is
    // refused.
    store->execute("UPDATE assets SET state='ready'").value();
    EXPECT_EQ(receipt("upload"), "CorruptStorage") << "ready, but not whole";
}

} // namespace
} // namespace korvo::host
