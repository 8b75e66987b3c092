/*
 * Runs finished asset work through a worker, an event loop and a temporary database, and checks
 * what the rows of the command and its asset say afterwards. `begin` writes both rows as a request
 * would leave them, `complete` submits the result, whose completion runs on the loop, and
 * `outcome` reads both back as one line. Time has to be moved on between passes of the loop, or a
 * try that was put off would not come due. Large reads take another path: their reply goes through
 * `tell`, and the fixture itself receives it.
 */
#include "host/request/AssetCompletion.h"

#include "base/JsonRecord.h"
#include "base/testing/SettableClock.h"
#include "base/EventLoop.h"
#include "host/request/Answers.h"
#include "host/request/CommandJournal.h"
#include "host/request/testing/TestCall.h"
#include "host/store/Schema.h"
#include "host/store/testing/StoreTest.h"

#include <gmock/gmock.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;

class AssetCompletionTest : public ::testing::Test, public Answers {
protected:
    AssetCompletionTest()
    {
        // Each identifier repeats one byte, so its text is the string kept below: 0xaa sixteen
        // times reads as 32 letters "a". The order and the rows, which are written as text, thus
        // name the same session and asset.
        order.target.host.value.fill(0xaa);
        order.target.session.value.fill(0xbb);
        order.target.incarnation.value.fill(0xcc);
        order.asset.value.fill(0xdd);
    }

    // Replies and refusals land in one list, so a test can compare either with plain text: the
    // reply itself or the error's name.
    void answer(const ReplyAddress&, std::string_view reply) override { told.emplace_back(reply); }
    void refuse(const ReplyAddress&, Error error, bool, const ErrorDetail&) override
    {
        told.emplace_back(errorName(error));
    }

    AssetDescriptor descriptor() const
    {
        return {.target = {host, session, run},
                .id = asset,
                .sha256 = digest,
                .size = 9,
                .name = "a.txt",
                .mime = "text/plain"};
    }

    // Its row and its command, as the request left them.
    void begin(Method operation, std::string_view state, bool isReferenced = false)
    {
        // Emptied first, since the cases of one test use the same ids again and again.
        store->runScript("DELETE FROM assets; DELETE FROM commands").value();
        order.operation = operation;
        // Offset 4 of 9 bytes is neither start nor end, so an outcome that still says 4 shows that
        // no progress was taken over.
        store
            ->execute("INSERT INTO assets(id,session,incarnation,descriptor,size,state,offset,referenced) "
                      "VALUES(?,?,?,?,9,?,4,?)",
                      asset, session, run, json::toText(descriptor()).value(), state, isReferenced)
            .value();
        store
            ->execute("INSERT INTO commands(id,digest,session,incarnation,op,state,asset) "
                      "VALUES('c',x'00',?,?,?,'pending',?)",
                      session, run, methodName(operation), asset)
            .value();
    }

    AssetProgress progress(std::int64_t offset, AssetState state) const
    {
        return {json::toText(descriptor()).value(), 9, offset, state};
    }

    // The command's outcome, and that of its asset.
    std::string outcome()
    {
        // Reads as "dispatched 2, uploading 9 6": the command's state and bytes written, then the
        // asset's state, size and offset. The left join keeps the command when its asset's row is
        // gone; the second half is then NULL, and COALESCE leaves just "dispatched 0".
        auto row = store
                       ->prepare("SELECT c.state||' '||c.bytes_written||COALESCE(', '||a.state||' '||a.size||' '||"
                                 "a.offset,'') FROM commands c LEFT JOIN assets a ON a.id=c.asset")
                       .value();
        return row.step().value() ? std::string(row.columnText(0)) : "none";
    }

    // Lets a worker hand over what it has done, until that was tried so many times.
    void complete(const AssetWork& work, int times = 1)
    {
        tries = 0;
        // The completion takes a copy of `order`, so `begin` must have set the operation before
        // this.
        ASSERT_TRUE(workers.submit(
            WorkerLane::Assets, [work] { return work; },
            [this, completion = AssetCompletion(*store, order)](const AssetWork& result) mutable {
                ++tries;
                return completion(result);
            }));
        // Ends with the last try asked for, whether or not it settled anything: the command can
        // still be pending.
        while (tries < times)
            passWithTime();
    }

    void passWithTime()
    {
        // Time moves on after the pass, so that a try that was put off comes due in a later one.
        ASSERT_TRUE(loop->pass(milliseconds(1)));
        clock.advance(250);
    }

    // Members are destroyed from the bottom up: the workers before the loop they report to, the
    // store before its database, and the database before the folder with its file.
    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", testing::pageKey()};
    std::unique_ptr<Store> store = migrateSchema(database, SchemaCheck::full).value();
    korvo::testing::SettableClock clock;
    std::unique_ptr<EventLoop> loop = EventLoop::open(clock).value();
    Workers workers{*loop};
    AssetOrder order{.operation = Method::AssetBegin, .command = "c", .correlation = {}, .target = {}, .asset = {}};
    const std::string host = std::string(32, 'a');
    const std::string session = std::string(32, 'b');
    const std::string run = std::string(32, 'c');
    const std::string asset = std::string(32, 'd');
    const std::string digest = std::string(64, '1');
    int tries = 0;
    std::vector<std::string> told;
};

TEST_F(AssetCompletionTest, SettlesEachCommandByWhatWasDone)
{
    using enum Method;
    // The 3 differs from the 9 bytes announced, so a size of 3 afterwards shows that `bytesHeld`
    // has replaced it.
    const AssetWork failed{.error = Error::AssetStorage, .bytesHeld = 3};
    const AssetWork abandoned{.isAbandoned = true, .stateBefore = AssetState::Ready, .bytesHeld = 0};
    // A failed chunk leaves the upload open at offset 4, while a failed begin, finish or discard
    // fails the asset. Abandoned work fails an asset that was being begun or imported, with size
    // 0, but gives one that was to be discarded its earlier state back. A finished discard removes
    // the row of a discarding asset; one that is ready and referenced, or importing, stays.
    const struct {
        Method operation;
        std::string_view before;
        AssetWork work;
        std::string_view after;
        bool isReferenced = false;
    } cases[] = {
        {AssetBegin, "uploading", {.progress = progress(0, AssetState::Uploading)}, "dispatched 0, uploading 9 0"},
        {AssetBegin, "uploading", failed, "failed 0, failed 3 4"},
        {AssetBegin, "uploading", abandoned, "failed 0, failed 0 4"},
        {AssetChunk,
         "uploading",
         {.progress = progress(6, AssetState::Uploading), .written = 2},
         "dispatched 2, uploading 9 6"},
        {AssetChunk, "uploading", failed, "failed 0, uploading 9 4"},
        {AssetChunk, "uploading", abandoned, "failed 0, uploading 9 4"},
        {AssetFinish, "uploading", {.progress = progress(9, AssetState::Ready)}, "dispatched 0, ready 9 9"},
        {AssetFinish, "uploading", failed, "failed 0, failed 3 4"},
        {AssetImport, "importing", {.progress = progress(9, AssetState::Ready)}, "dispatched 0, ready 9 9"},
        {AssetImport, "importing", abandoned, "failed 0, failed 0 4"},
        {AssetDiscard, "discarding", {}, "dispatched 0"},
        {AssetDiscard, "ready", {}, "dispatched 0, ready 9 4", true},
        {AssetDiscard, "importing", {}, "dispatched 0, importing 9 4"},
        {AssetDiscard, "discarding", failed, "failed 0, failed 3 4"},
        {AssetDiscard, "discarding", abandoned, "failed 0, ready 9 4"},
    };
    for (const auto& [operation, before, work, after, isReferenced] : cases) {
        begin(operation, before, isReferenced);
        complete(work);
        EXPECT_EQ(outcome(), after) << methodName(operation) << ' ' << before;
        // A late failure finds the command no longer pending and must change neither row.
        complete(failed);
        EXPECT_EQ(outcome(), after) << "it is settled once";
    }
}

TEST_F(AssetCompletionTest, WaitsForAFullStoreAndThenTellsWhoeverAsks)
{
    begin(Method::AssetFinish, "uploading");
    AssetWork work{.progress = progress(9, AssetState::Ready)};
    // Spaces after the JSON don't change what it says, but make the row too big for the pages that
    // the database has.
    work.progress->descriptor += std::string(200'000, ' ');
    // SQLite doesn't set this limit below the present size, so 1 just keeps the file from growing.
    store->runScript("PRAGMA max_page_count=1").value(); // as many as there are
    complete(work, 3);
    // Three tries have failed and neither row has moved, as both change together.
    EXPECT_EQ(outcome(), "pending 0, uploading 9 4");

    store->runScript("PRAGMA max_page_count=1000000").value();
    while (outcome().starts_with("pending"))
        passWithTime();
    HostId self;
    self.value.fill(0xaa);
    CommandJournal commands(*store, self);
    const testing::TestCall call(R"({"id":"r","op":"command.receipt"})");
    EXPECT_THAT(std::string((*commands.receipt(call.call, "c").value()).reply()),
                HasSubstr(R"("asset_state":"ready","offset":9)"));
}

TEST_F(AssetCompletionTest, SaysInTheEndThatNobodyKnows)
{
    for (const auto& [operation, after] : {std::pair(Method::AssetFinish, "uncertain 0, failed 67108864 4"),
                                           std::pair(Method::AssetDiscard, "uncertain 0, uploading 9 4")}) {
        begin(operation, "uploading");
        // Held until the tries are used up, so that even the uncertain end has to wait for the
        // store.
        store->hold(true);
        complete({}, CompletionTries::most);
        store->hold(false);
        while (outcome().starts_with("pending"))
            passWithTime();
        // A finish that nobody can vouch for fails the asset. Empty work leaves `bytesHeld` at its
        // default, hence 67108864 instead of 9. An uncertain discard leaves the asset as it was.
        EXPECT_EQ(outcome(), after);
    }
}

TEST_F(AssetCompletionTest, AnswersAReadOnceHoweverLarge)
{
    const auto read = [&](std::size_t size) {
        const auto work = [this, size] {
            // The temporary string lives until the call has returned, and the result owns its
            // text, so nothing points at the bytes afterwards.
            return writeAssetBytes("r", {descriptor(), AssetState::Ready, 9}, 2, asBytes(std::string(size, 'a')));
        };
        told.clear();
        const auto done = [this](const Result<std::string>& reply) { tell({}, reply); };
        ASSERT_TRUE(workers.submit(WorkerLane::Assets, work, done));
        while (told.empty())
            ASSERT_TRUE(loop->pass(seconds(30)));
    };
    read(3);
    EXPECT_THAT(told, ::testing::ElementsAre(fmt::format(
                          R"({{"id":"r","ok":true,"target":{{"host":"{}","session":"{}","incarnation":"{}"}},"asset":{},)"
                          R"("state":"ready","offset":2,"data_base64":"YWFh"}})",
                          host, session, run, json::toText(descriptor()).value())));
    // In Base64 these bytes become 2,666,668 characters, four for every three begun.
    read(2'000'000);
    EXPECT_THAT(told, ::testing::ElementsAre("ResponseTooLarge"));
    // One byte more than the longest reply, given to `tell` directly: the limit holds there as
    // well.
    tell({}, std::string(2'101'249, ' '));
    EXPECT_EQ(told.back(), "ResponseTooLarge");
}

} // namespace
} // namespace korvo::host
