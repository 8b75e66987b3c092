/*
 * Checks the statement cache through its counters while stores prepare, run and give back
 * statements. Three tests compare with a snapshot taken beforehand, so earlier use of the cache
 * doesn't matter. The last one has more statements lent at once than the table has places and then
 * reads the totals.
 */
#include "database/testing/StoreTest.h"

namespace korvo {
namespace {

constexpr Sql one = "SELECT 1";

class Statements : public testing::StoreTest {
protected:
    std::unique_ptr<Store> store = open();

    StatementCache::Counters since(const StatementCache::Counters& before)
    {
        // The numbers are unsigned, so a difference only makes sense where the counter hasn't
        // fallen since.
        const auto now = database.statements().counters();
        return {now.hits - before.hits, now.compiles - before.compiles, now.evictions - before.evictions,
                now.discarded - before.discarded, now.kept - before.kept};
    }
};

TEST_F(Statements, AreCompiledOncePerConnectionAndUse)
{
    const auto before = database.statements().counters();
    for (int time = 0; time < 3; ++time)
        ASSERT_TRUE(store->queryInteger(one));
    // The first round compiles and gives the statement back; the other two find it.
    EXPECT_EQ(since(before).compiles, 1);
    EXPECT_EQ(since(before).hits, 2);

    {
        // While the first is lent out, the same text needs a second.
        auto first = store->prepare(one).value();
        auto second = store->prepare(one).value();
        EXPECT_TRUE(first.step().value());
        EXPECT_TRUE(second.step().value());
    }
    // `first` got the kept statement, and `second`, finding it lent, had to be compiled: one more
    // than before.
    EXPECT_EQ(since(before).compiles, 2);
    // Both went back when the block ended, and each has a place of its own although the text is
    // the same.
    EXPECT_EQ(since(before).kept, 2);
}

TEST_F(Statements, OfAClosedConnectionLeaveTheOthersAlone)
{
    auto other = open(Store::Access::readWrite);
    ASSERT_TRUE(store->queryInteger(one));
    ASSERT_TRUE(other->queryInteger(one));
    // Closing may drop only this connection's statement; the one with equal text on `store` must
    // still give a hit.
    other.reset();
    const auto before = database.statements().counters();
    ASSERT_TRUE(store->queryInteger(one));
    EXPECT_EQ(since(before).hits, 1);
}

TEST_F(Statements, AreNotTrustedAfterAFailure)
{
    // The second row repeats the id of the first, so the step fails each time.
    constexpr Sql twice = "INSERT INTO notes(id) VALUES(1),(1)";
    const auto before = database.statements().counters();
    EXPECT_FALSE(store->execute(twice));
    EXPECT_FALSE(store->execute(twice));
    // The first failure already threw its statement away, so the second attempt compiled a new
    // one, which went the same way.
    EXPECT_EQ(since(before).discarded, 2);
}

// More statements than there are places: old ones make room, and all that are used at once still work.
template <std::size_t... number>
void useMany(Store& store, std::index_sequence<number...>)
{
    // Keeps all of them lent until the function ends, so they can't take turns in the same places.
    std::vector<StoreStatement> lent;
    const auto use = [&]<std::size_t each>() {
        // `Sql` accepts only text known at compile time, so each number gets its own static array:
        // 0 gives "SELECT 100" and 599 gives "SELECT 699".
        static constexpr char text[] = {'S', 'E', 'L', 'E', 'C', 'T', ' ', '1' + each / 100, '0' + each / 10 % 10,
                                        '0' + each % 10, '\0'};
        lent.push_back(store.prepare(Sql(text)).value());
        EXPECT_TRUE(lent.back().step().value());
        EXPECT_EQ(lent.back().columnInteger(0), static_cast<std::int64_t>(100 + each));
    };
    (use.template operator()<number>(), ...);
}

TEST_F(Statements, NeverFillMoreThanTheirPlaces)
{
    useMany(*store, std::make_index_sequence<600>());
    // The second round asks for the same texts, so what the first left in the table now gives
    // hits.
    useMany(*store, std::make_index_sequence<600>());
    const auto now = database.statements().counters();
    EXPECT_LE(now.kept, 512);
    EXPECT_GT(now.hits, 300);
    // 600 statements for 512 places leave at least 88 that can't stay after a round.
    EXPECT_GT(now.evictions + now.discarded, 88);
}

} // namespace
} // namespace korvo
