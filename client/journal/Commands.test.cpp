/*
 * Checks the command journal against a real store: that a command is reserved once and moves only
 * along permitted transitions, that pages and filters find the right entries, and that the index
 * can be completed afterwards. Each test gets its commands from `reserved` and passes its steps to
 * `write`, which runs them in one transaction and waits for the result.
 */
#include "client/journal/Commands.h"

#include "client/store/testing/AppStoreTest.h"

namespace korvo::journal {
namespace {

using State = core::Delivery::State;

class CommandsTest : public testing::AppStoreTest {
protected:
    template <class Function>
    auto write(Function function)
    {
        return store->wait((**store).write(std::move(function)));
    }

    // Draws a new id each time, so repeated calls give separate commands that share one host and
    // target. Nothing of the 10 bytes is written yet, as `reserve` demands.
    SavedCommand reserved(std::string operation)
    {
        SavedCommand command{.id = Uuid::draw(systemRandom()).value(), .host = host, .target = target};
        command.operation = std::move(operation);
        command.delivery = {State::Uncertain, 0, 10};
        EXPECT_TRUE(write([=](Store& store) { return reserve(store, command); }).value());
        return command;
    }

    const HostId host = HostId::fromHex(std::string(32, '1')).value();
    const core::SessionTarget target{host, SessionId::fromHex(std::string(32, '2')).value(), {}};
};

TEST_F(CommandsTest, AreReservedOnceAndOnlyMoveForward)
{
    SavedCommand command = reserved("session.approve");
    EXPECT_FALSE(write([=](Store& store) { return reserve(store, command); }).value());
    command.delivery = {State::Dispatched, 10, 10};
    command.launchFailure = SavedCommand::LaunchFailure{.error = "AgentExitedAtLaunch", .exitStatus = 3};
    EXPECT_TRUE(write([=](Store& store) { return saveCommand(store, command); }));
    // Reading after a restart shows that the launch failure and the delivery came from the disk.
    restart();
    EXPECT_EQ(write([=](Store& store) { return findCommand(store, command.id); }).value(), command);

    SavedCommand changed = command;
    // All 10 were written, so a failure with 0 can't follow, and the delivery itself is refused.
    changed.delivery = {State::Failed, 0, 10};
    EXPECT_EQ(write([=](Store& store) { return saveCommand(store, changed); }), Outcome(Error::InvalidTransition));
    changed = command;
    // Here the delivery is unchanged and passes; it is the differing operation that makes this
    // another command under the same id.
    changed.operation = "session.deny";
    EXPECT_EQ(write([=](Store& store) { return saveCommand(store, changed); }), Outcome(Error::IncompatibleStorage));
    SavedCommand unknown = command;
    unknown.id = Uuid::draw(systemRandom()).value();
    EXPECT_EQ(write([=](Store& store) { return saveCommand(store, unknown); }), Outcome(Error::IncompatibleStorage));
}

TEST_F(CommandsTest, ArePagedByWhatTheyAre)
{
    // Odd counts are messages, so there are 75 of each operation. The first page takes 128 of the
    // 150 and leaves 22.
    for (int count = 0; count < 150; ++count)
        reserved(count % 2 ? "session.message" : "session.approve");
    const auto page = [this](ReceiptQuery query) {
        query.host = host;
        return write([=](Store& store) { return receipts(store, query); }).value();
    };
    const ReceiptPage newest = page({});
    EXPECT_EQ(newest.entries.size(), 128U);
    EXPECT_TRUE(newest.hasOlder);
    EXPECT_FALSE(newest.hasNewer);
    const ReceiptPage older = page({.before = newest.entries.back().place});
    EXPECT_EQ(older.entries.size(), 22U);
    EXPECT_FALSE(older.hasOlder);
    EXPECT_TRUE(older.hasNewer);
    // Nothing has the second operation, which shows that one match in the list suffices.
    EXPECT_EQ(page({.session = target.session, .operations = {"session.message", "session.input"}}).entries.size(), 75U);
    EXPECT_TRUE(page({.target = target, .states = {State::Dispatched}}).entries.empty());
}

TEST_F(CommandsTest, IsIndexedAlsoWhenSomebodyElseWroteIt)
{
    const SavedCommand command = reserved("session.message");
    const auto found = write([=, this](Store& store) -> Result<bool> {
        // An update that goes past `saveCommand` leaves the command without an index row even
        // though the record is the same. That is why `index` has to come after the update there,
        // not before it.
        TRY(store.execute("UPDATE client_commands SET record=record"));
        EXPECT_FALSE(TRY(hasReceipt(store, {.host = host})));
        TRY(completeReceiptIndex(store));
        return hasReceipt(store, {.host = host, .operations = {"session.message"}});
    });
    EXPECT_TRUE(found.value());
}

} // namespace
} // namespace korvo::journal
