/*
 * Checks the chain of reservations against a real store, first link by link and then after a
 * commit whose outcome is in doubt. The first tests read the stored text directly, or overwrite
 * it, to see when a new link is accepted. The later ones hold a reservation with a callback that
 * fails once, and step the time given to `recover` to see when it asks again.
 */
#include "host/session/Reservations.h"

#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::string_view witnessKey = "reservation-witness/v1";

class ReservationChain : public testing::SessionTest {
protected:
    // The whole way of a command whose effect lies outside the store.
    Outcome reserve(std::string_view id)
    {
        auto change = TRY(Transaction::begin(*store));
        TRY(insertCommand(*store, command(id, session)));
        auto reservation = TRY(reservations.begin(ReservationKind::Message, id, session));
        TRY(reservations.witness(reservation));
        return change.commit();
    }

    std::string witness() { return readMetaText(*store, witnessKey).value().value_or("none"); }

    const core::SessionTarget session = addSession(1);
    Reservations reservations{*store};
};

TEST_F(ReservationChain, GrowsWithEachCommand)
{
    ASSERT_TRUE(reserve("a"));
    const std::string first = witness();
    EXPECT_TRUE(first.starts_with("1:"));
    // "1:" and 64 digits make 66 characters.
    EXPECT_EQ(first.size(), 66u);
    ASSERT_TRUE(reserve("b"));
    EXPECT_TRUE(witness().starts_with("2:"));

    // Undone like everything else in its transaction.
    const std::string second = witness();
    {
        auto change = Transaction::begin(*store).value();
        auto reservation = reservations.begin(ReservationKind::Message, "a", session).value();
        ASSERT_TRUE(reservations.witness(reservation));
        EXPECT_EQ(reservations.witness(reservation).error(), Error::CorruptStorage) << "once is enough";
    }
    EXPECT_EQ(witness(), second);
    // The chain was told of a third link that was then rolled back. It must still accept the
    // stored second one as its end, or this command would fail.
    EXPECT_TRUE(reserve("c"));
}

TEST_F(ReservationChain, StopsEverythingOnceSomebodyChangedIt)
{
    ASSERT_TRUE(reserve("a"));
    const std::string kept = witness();
    std::string other = kept;
    // Always gives a different digit: '0' becomes '1', and whatever else becomes '0'.
    other.back() = other.back() == '0' ? '1' : '0';
    // In turn: another digest, a count of 0, a digit too many, a digit too few, a count that
    // doesn't fit the digest, and no digest at all.
    for (const std::string& changed :
         {other, "0" + kept.substr(1), kept + "0", kept.substr(0, 65), "2" + kept.substr(1), std::string("1")}) {
        ASSERT_TRUE(writeMetaText(*store, witnessKey, changed));
        const std::string before = everything();
        EXPECT_EQ(reserve("b").error(), Error::CorruptStorage) << changed;
        EXPECT_EQ(everything(), before);
    }
}

TEST_F(ReservationChain, HasOneNextLinkOnly)
{
    // Both begin at the same empty end, so whichever is witnessed first takes the place of the
    // other.
    auto one = reservations.begin(ReservationKind::Message, "a", session).value();
    auto other = reservations.begin(ReservationKind::Message, "b", session).value();
    ASSERT_TRUE(inTransaction([&] { return reservations.witness(one); }));
    EXPECT_EQ(inTransaction([&] { return reservations.witness(other); }).error(), Error::CorruptStorage);
}

TEST_F(ReservationChain, TakesSixteenStatementsAndShortNames)
{
    EXPECT_EQ(reservations.begin(ReservationKind::Message, std::string(65, 'a'), session).error(), Error::InputLimit);
    auto reservation = reservations.begin(ReservationKind::Message, std::string(64, 'a'), session).value();
    // Adds 14 statements, for entries 2 to 15. The next one is over the limit.
    for (int entry = 2; entry < 16; ++entry)
        ASSERT_TRUE(reservation.add(ReservationStatement::CommandReceipt, {std::string("a")}));
    EXPECT_EQ(reservation.add(ReservationStatement::CommandReceipt, {std::string("a")}).error(), Error::InputLimit);
}

// A commit that failed may have happened all the same: only the chain tells.
class FailedCommit : public ReservationChain {
protected:
    void hold(bool happened)
    {
        ASSERT_TRUE(reserve("before"));
        auto change = Transaction::begin(*store).value();
        auto reservation = reservations.begin(ReservationKind::Message, "a", session).value();
        ASSERT_TRUE(reservations.witness(reservation));
        // If it happened, the commit succeeds and `hold` is called as though it had failed.
        // Otherwise the transaction is still open, and the rollback in `hold` undoes the link.
        if (happened)
            change.commit().value();
        ASSERT_TRUE(reservations.hold(std::move(reservation), [this](bool committed) -> Outcome {
            settled.push_back(committed);
            return settled.size() == 1 ? Outcome(Error::StorageBusy) : Outcome(); // the first time nobody has time
        }));
        EXPECT_EQ(reserve("b").error(), Error::StorageBusy);
        // Asked without a transaction, so that the refusal comes from `begin` itself.
        EXPECT_EQ(reservations.begin(ReservationKind::Message, "b", session).error(), Error::StorageBusy);
    }

    std::vector<bool> settled;
};

TEST_F(FailedCommit, ThatHappenedLetsTheBytesGo)
{
    hold(true);
    // The callback refuses this first time, which moves the next try to 250,000,001. The call at 2
    // therefore succeeds without asking, and the one at exactly 250,000,001 is no longer too
    // early.
    EXPECT_EQ(reservations.recover(1).error(), Error::StorageBusy);
    EXPECT_TRUE(reservations.recover(2)) << "too early to ask again";
    EXPECT_TRUE(reservations.isHolding());
    EXPECT_TRUE(reservations.recover(250'000'001));
    EXPECT_EQ(settled, (std::vector{true, true}));
    EXPECT_FALSE(reservations.isHolding());
    EXPECT_TRUE(reserve("b"));
}

TEST_F(FailedCommit, ThatDidNotLeavesTheCommandWaiting)
{
    hold(false);
    EXPECT_FALSE(reservations.recover(1));
    EXPECT_TRUE(reservations.recover(250'000'001));
    // The answer is the same both times, since it is read from the chain again at each try.
    EXPECT_EQ(settled, (std::vector{false, false}));
    EXPECT_TRUE(reserve("b"));
}

} // namespace
} // namespace korvo::host
