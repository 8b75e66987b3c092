/*
 * Checks that the lists of sessions and of attention come back from the store as they should, page
 * by page, and that an attention is dismissed under a single command. Each call makes a new
 * SavedOverview over the fixture's store, so nothing is carried from one call to the next in that
 * object. A test saves pages with a revision, a start (`after`) and a continuation (`next`), then
 * reads the keys back in the order a reader gets them. A page without `next` ends its list.
 */
#include "client/store/SavedOverview.h"

#include "client/store/AttentionDismissals.h"
#include "client/store/testing/AppStoreTest.h"
#include "core/testing/SessionEvents.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using enum OverviewKind;
using ::testing::ElementsAre;

// The default record is an empty JSON object, so it has no "order" to sort by.
OverviewEntry entry(std::string_view key, std::string_view record = "{}")
{
    return {{key.begin(), key.end()}, {record.begin(), record.end()}};
}

class SavedOverviewTest : public testing::AppStoreTest {
protected:
    SavedOverview overview() { return SavedOverview(**store); }
    // The bool in the result tells whether anything changed; a page that is refused gives an error
    // instead.
    Result<bool> save(OverviewPage page, OverviewKind kind = sessions)
    {
        return store->wait(overview().save(host, kind, std::move(page)));
    }
    // Asks for up to 256 entries, more than any test here saves, so one call gets the whole list.
    std::vector<std::string> keys(OverviewKind kind = sessions)
    {
        std::vector<std::string> keys;
        for (const OverviewEntry& each : store->wait(overview().entries(host, kind, 256, 0)).value())
            keys.emplace_back(asText(each.key));
        return keys;
    }

    // The same host as in the targets of the dismissal test, which looks its dismissals up by it.
    const HostId host = core::targetOf(1, 1).host;
};

TEST_F(SavedOverviewTest, StandsUntilTheNextListIsWhole)
{
    EXPECT_EQ(save({.revision = 5, .entries = {entry("a"), entry("b")}}), true);
    // `next` says that revision 6 goes on, so its "c" comes in front while "b" and "a" of revision
    // 5 still stand.
    EXPECT_EQ(save({.revision = 6, .next = 1, .entries = {entry("c")}}), true);
    EXPECT_THAT(keys(), ElementsAre("c", "b", "a"));
    // A page has to start where the one before it stopped: that was 1, so 2 is refused.
    EXPECT_EQ(save({.revision = 6, .after = 2, .entries = {entry("d")}}).error(), Error::InvalidArgument);
    // This ends revision 6. It named "c" and "b", so only now does "a" go.
    EXPECT_EQ(save({.revision = 6, .after = 1, .entries = {entry("b")}}), true);
    EXPECT_THAT(keys(), ElementsAre("c", "b"));
    EXPECT_EQ(save({.revision = 6, .next = 1, .entries = {entry("c")}}), false) << "the same again";
    EXPECT_EQ(save({.revision = 5, .entries = {entry("a")}}).error(), Error::InvalidArgument) << "older";
    restart();
    // After the restart the scan still stands at revision 6 with nothing to follow: the repeated
    // first page didn't open it again. No attention list was ever saved, so that one has no scan.
    const OverviewSnapshot all = store->wait(overview().snapshot(host)).value();
    EXPECT_EQ(all.sessions.size(), 2);
    EXPECT_EQ(all.sessionCount, 2);
    EXPECT_EQ(all.sessionScan->revision, 6);
    EXPECT_FALSE(all.sessionScan->next);
    EXPECT_FALSE(all.attentionScan);
}

TEST_F(SavedOverviewTest, RefusesWhatIsNoPage)
{
    // These check for an error, not for the bool inside the result. Refused are revision 0, a key
    // given twice, an empty key, a key over 64 bytes, a record over 65,536 bytes, and an empty
    // page that promises more.
    EXPECT_FALSE(save({.revision = 0, .entries = {entry("a")}}));
    EXPECT_FALSE(save({.revision = 1, .entries = {entry("a"), entry("a")}}));
    EXPECT_FALSE(save({.revision = 1, .entries = {entry("")}}));
    EXPECT_FALSE(save({.revision = 1, .entries = {entry(std::string(65, 'k'))}}));
    EXPECT_FALSE(save({.revision = 1, .entries = {entry("a", std::string(65'537, 'r'))}}));
    EXPECT_FALSE(save({.revision = 1, .next = 1, .entries = {}}));
    EXPECT_FALSE(save({.revision = 1, .entries = std::vector(129, entry("a"))}));
    // Both limits are inclusive: 64 bytes of key and 65,536 of record still pass.
    EXPECT_TRUE(save({.revision = 1, .entries = {entry(std::string(64, 'k'), std::string(65'536, 'r'))}}));
}

TEST_F(SavedOverviewTest, PutsTheLatestSessionsFirst)
{
    ASSERT_TRUE(save({.revision = 1,
                      .entries = {entry("seven", R"({"order":7})"), entry("none"), entry("nine", R"({"order":9})"),
                                  entry("no JSON", "{")}}));
    // 9 comes before 7, and entries without a readable order follow. Among those the one saved
    // later is first, so "no JSON" precedes "none". A record that can't be parsed is sorted, not
    // refused.
    EXPECT_THAT(keys(), ElementsAre("nine", "seven", "no JSON", "none"));
    ASSERT_TRUE(save({.revision = 1, .entries = {entry("2"), entry("1")}}, attention));
    EXPECT_THAT(keys(attention), ElementsAre("2", "1")) << "as they came";
}

// A session is started while the list is on its way, and something that wanted attention has had it.
TEST_F(SavedOverviewTest, KeepsNewSessionsThatTheListDoesNotKnowYet)
{
    // One hint brings a session and an attention at once.
    const auto hint = [&] { return store->wait(overview().saveHints(host, {entry("new")}, {entry("asked")})); };
    ASSERT_TRUE(save({.revision = 1, .next = 1, .entries = {entry("a")}}));
    ASSERT_TRUE(hint());
    // The last page doesn't name "new", which stays all the same because it was hinted while this
    // list was on its way.
    ASSERT_TRUE(save({.revision = 1, .after = 1, .entries = {entry("b")}}));
    // The attention list starts after the hint and is whole in one page, so "asked" is dropped.
    ASSERT_TRUE(save({.revision = 1, .entries = {entry("other")}}, attention));
    EXPECT_THAT(keys(), ElementsAre("b", "new", "a"));
    EXPECT_THAT(keys(attention), ElementsAre("other"));

    ASSERT_TRUE(save({.revision = 2, .entries = {entry("a")}}));
    EXPECT_THAT(keys(), ElementsAre("a")) << "the next list would have it";
    ASSERT_TRUE(hint());
    EXPECT_THAT(keys(), ElementsAre("new", "a"));
}

TEST_F(SavedOverviewTest, WritesNothingThatIsKnown)
{
    const OverviewPage page{.revision = 1, .entries = {entry("a"), entry("b")}};
    ASSERT_TRUE(save(page));
    Durability& durability = (**store).file().durability();
    // Saving the same page again, or hinting at keys that are there already, must leave this value
    // as it was.
    const auto before = durability.current();
    EXPECT_EQ(save(page), false);
    ASSERT_TRUE(store->wait(overview().saveHints(host, {entry("a"), entry("b")}, {})));
    EXPECT_EQ(durability.current(), before);
}

TEST_F(SavedOverviewTest, DismissesAttentionWithOneCommand)
{
    AttentionDismissals dismissals(**store);
    // The commands share attention 7 and differ in their id or in the incarnation of the session.
    const auto by = [](std::string_view command, std::uint32_t incarnation = 1) {
        return AttentionDismissal{.target = core::targetOf(1, 1, incarnation),
                                  .attention = 7,
                                  .command = Uuid::read(command).value(),
                                  .notice = ByteVector{1, 2}};
    };
    const AttentionDismissal first = by("00000000-0000-4000-8000-000000000001");
    const AttentionDismissal second = by("00000000-0000-4000-8000-000000000002");
    // The first command holds the reservation: whoever comes second gets the first one back and
    // has to go on with that.
    EXPECT_EQ(store->wait(dismissals.reserve(first)), first);
    EXPECT_EQ(store->wait(dismissals.reserve(second)), first);
    // A known command id doesn't help when the incarnation is another.
    EXPECT_EQ(store->wait(dismissals.reserve(by("00000000-0000-4000-8000-000000000001", 2))).error(), Error::WrongHost);
    // Only the command that was reserved can be confirmed.
    EXPECT_EQ(store->wait(dismissals.confirm(second)).error(), Error::WrongHost);
    ASSERT_TRUE(store->wait(dismissals.confirm(first)));
    EXPECT_TRUE(store->wait(dismissals.find(host, 7)).value()->confirmed);
    // Two commands were tried for one attention, yet one dismissal is kept, and it still counts
    // once confirmed.
    EXPECT_EQ(store->wait(dismissals.list(host, 0)).value().size(), 1);
    EXPECT_EQ(store->wait(dismissals.count(host)), 1);
}

} // namespace
} // namespace korvo
