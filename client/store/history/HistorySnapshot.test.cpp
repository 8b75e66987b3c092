/*
 * Checks that a built history can be paged, read in windows of text and searched, and that word
 * matches are told as places in the original bytes. The fixture saves events as a conversation,
 * builds its history, and takes the snapshot that all later reads of a test name. Expected offsets
 * count bytes, not characters, so the texts are laid out to put characters across the edges of
 * windows. The matching of words is also tested alone, without a store.
 */
#include "client/store/history/HistorySnapshot.h"

#include "client/store/SavedConversations.h"
#include "client/store/history/HistoryBuild.h"
#include "client/store/history/HistorySearch.h"
#include "client/store/history/TextQuery.h"
#include "client/store/testing/AppStoreTest.h"
#include "client/store/testing/SavedEvents.h"

#include <gmock/gmock.h>

namespace korvo {
namespace {

using core::messageLine;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class HistoryReading : public testing::AppStoreTest {
protected:
    // The order matters: the build works on the saved conversation, and there is no snapshot
    // before the first build is done, so `value().value()` relies on both steps before it.
    HistorySnapshot build(const core::RecordEvents& events)
    {
        SavedConversations conversations(**store);
        EXPECT_TRUE(store->wait(conversations.save(target, testing::pagesOf(events.all()))));
        EXPECT_TRUE(store->wait(HistoryBuild(**store).run(target)));
        return store->wait(history().snapshot(target)).value().value();
    }
    SavedHistory history() { return SavedHistory(**store); }

    static std::vector<std::string> texts(const std::vector<HistoryItem>& items)
    {
        std::vector<std::string> texts;
        for (const HistoryItem& item : items)
            texts.push_back(item.preview);
        return texts;
    }

    // "field@offset" of all hits, each step with a search that was stored and read again.
    std::vector<std::string> search(const HistorySnapshot& snapshot, std::string query, bool ignoresCase = true)
    {
        std::vector<std::string> found;
        HistorySearch search{.snapshot = snapshot, .query = std::move(query), .ignoresCase = ignoresCase};
        // Each round goes on from the search that the last one gave back, until that says it is
        // complete; a step without hits doesn't end the loop.
        while (!search.complete) {
            const HistoryHits step = store->wait(searchHistory(**store, search)).value();
            for (const HistoryHit& hit : step.hits) {
                found.push_back(fmt::format("{}@{}", nameOf(hit.field), hit.offset));
                context = hit.context;
            }
            // The count runs on over the whole search, so the difference is what this step alone
            // has scanned.
            EXPECT_LE(step.search.scannedBytes - search.scannedBytes, 530'000);
            search = HistorySearch::read(step.search.text()).value();
            EXPECT_EQ(search, step.search);
        }
        return found;
    }

    const core::SessionTarget target = core::targetOf(1, 1);
    std::string context; // of the last hit
};

TEST_F(HistoryReading, ComesInPages)
{
    core::RecordEvents events;
    for (int i = 1; i <= 9; ++i)
        events.message({messageLine(std::to_string(i))});
    // A status record as the newest item, so that the newest item and the newest message differ.
    const auto notify = [](ProviderRecord& record) { record.name = "notify", record.text = "10"; };
    events.message({core::recordLine(ProviderRecordKind::Status, notify)});
    const HistorySnapshot snapshot = build(events);
    const auto page = [&](HistoryRange range) { return store->wait(history().page(snapshot, range)).value(); };

    const HistoryPage newest = page({.limit = 4});
    EXPECT_THAT(texts(newest.items), ElementsAre("10", "9", "8", "7"));
    EXPECT_FALSE(newest.nextAfter);
    // The position itself is left out, so going on from `nextBefore` neither repeats 7 nor skips
    // 6.
    const HistoryPage older = page({.before = newest.nextBefore, .limit = 6});
    EXPECT_THAT(texts(older.items), ElementsAre("6", "5", "4", "3", "2", "1"));
    EXPECT_FALSE(older.nextBefore);
    EXPECT_EQ(older.nextAfter, older.items.front().entry.first);
    // `older.items[3]` is "3". The limit takes the two items nearest to it, 4 and 5, and not the
    // newest two of all; they still come newest first.
    EXPECT_THAT(texts(page({.after = older.items[3].entry.first, .limit = 2}).items), ElementsAre("5", "4"));
    // "10" is a status and is passed over, which is also why something newer than the only item
    // remains.
    EXPECT_THAT(texts(page({.onlyMessage = true}).items), ElementsAre("9"));
    EXPECT_TRUE(page({.onlyMessage = true}).nextAfter);
    // One more than `SavedHistory::mostItems`; it fails instead of being cut to 32.
    EXPECT_FALSE(store->wait(history().page(snapshot, {.limit = 33})));

    const auto around = [&](std::uint64_t sequence, std::size_t before, std::size_t after) {
        return texts(store->wait(history().around(snapshot, sequence, before, after)).value());
    };
    // Item 5 began by event 5, so it counts among the two before: 4 and 5, then 6, 7 and 8.
    EXPECT_THAT(around(5, 2, 3), ElementsAre("4", "5", "6", "7", "8"));
    // As a signed 64-bit integer this value would be -1 and come before every event; it has to act
    // as the end of the history instead.
    EXPECT_THAT(around(UINT64_MAX, 2, 3), ElementsAre("9", "10"));
    EXPECT_EQ(newest.items[1].labels.role, MessageRole::Assistant);
    EXPECT_EQ(newest.items[0].name, "notify");
}

TEST_F(HistoryReading, EndsWindowsWithWholeCharacters)
{
    core::RecordEvents events;
    std::string text = "x";
    // The single "x" shifts the four-byte characters off the window's edge. The text ends up with
    // 1 + 25,000 * 4 = 100,001 bytes.
    while (text.size() < 100'000)
        text += "\xf0\x9f\x90\x88";
    events.message({messageLine(text)});
    const HistorySnapshot snapshot = build(events);
    const core::ItemId id = store->wait(history().page(snapshot, {})).value().items.at(0).entry.id;
    const HistoryText first = store->wait(history().content(snapshot, id, HistoryField::text, 0)).value();
    // Of the 65,536 bytes of a window, 1 + 16,383 * 4 = 65,533 make whole characters; the next
    // character would end at 65,537.
    EXPECT_EQ(first.text.size(), 65'533);
    EXPECT_EQ(first.next, 65'533);
    const HistoryText rest = store->wait(history().content(snapshot, id, HistoryField::text, *first.next)).value();
    EXPECT_EQ(first.text + rest.text, text);
    EXPECT_FALSE(rest.next);
}

TEST_F(HistoryReading, FindsWordsWhereverTheyLie)
{
    core::RecordEvents events;
    // Six bytes short of 64 KiB, so the word after it begins in one window and its last letter, at
    // 65,536, lies in the next.
    const std::string filler(65'530, '.');
    events.message({messageLine("The Caf\xc3\xa9 is closed")})
        .message({messageLine(filler + "R\xc3\x89SUM\xc3\x89 after all")}) // across two windows, longer than "resume"
        .message({core::recordLine(ProviderRecordKind::Command,
                                   [](ProviderRecord& r) {
                                       r.toolId = "t", r.name = "shell", r.data.text = R"({"command":"make coffee"})";
                                   })});
    // These add 40 * 65,530 = 2,621,200 bytes of text, far more than the 530,000 that `search`
    // allows a step to scan.
    for (int i = 0; i < 40; ++i)
        events.message({messageLine(filler)});
    const HistorySnapshot snapshot = build(events);

    EXPECT_THAT(search(snapshot, "cafe"), ElementsAre("text@4"));
    EXPECT_EQ(context, "The Caf\xc3\xa9 is closed");
    // With case, marks count too: the text has an accented letter where the query has a plain one.
    EXPECT_THAT(search(snapshot, "Cafe", false), IsEmpty());
    EXPECT_THAT(search(snapshot, "resume"), ElementsAre("text@65530"));
    EXPECT_THAT(search(snapshot, "\xc3\x89 after", false), ElementsAre("text@65536"));
    EXPECT_THAT(context, HasSubstr("after all"));
    EXPECT_THAT(search(snapshot, "SHELL"), ElementsAre("name@0"));
    // The offset is that in the JSON: `{"command":"` takes up the 12 bytes before it.
    EXPECT_THAT(search(snapshot, "make coffee", false), ElementsAre("detail@12"));
    EXPECT_THAT(search(snapshot, "could not be decoded"), IsEmpty());
    EXPECT_EQ(store->wait(searchHistory(**store, {.snapshot = snapshot, .query = std::string(257, 'q')})).error(),
              Error::InvalidArgument);
}

TEST(TextQuery, TellsPlacesInTheTextItself)
{
    const auto find = [](std::string_view words, std::string_view text) {
        const auto match = TextQuery(words, true).find(text);
        return match ? std::string(text.substr(match->begin, match->end - match->begin)) : "none";
    };
    // The result is cut out of the original text, so it shows the text's own case and marks, not
    // the folded form.
    EXPECT_EQ(find("STRASSE", "die strasse"), "strasse");
    // The mark folds to nothing, but the match ends where the "o" after it ends, and so takes in
    // the mark's two bytes.
    EXPECT_EQ(find("nino", "El Nin\xcc\x83o"), "Nin\xcc\x83o"); // a mark of its own
    // The literal is in two parts because "E" is a hex digit and would otherwise belong to the
    // escape.
    EXPECT_EQ(find("\xc3\xa9", "\xbf\xbf" "E"), "E");           // after part of a character
    EXPECT_EQ(find("x", "\xff\xc3"), "none");
    // A query of nothing but a mark folds to an empty one, which matches nothing rather than
    // everything.
    EXPECT_EQ(find("\xcc\x81", "e"), "none");
}

} // namespace
} // namespace korvo
