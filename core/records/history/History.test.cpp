/*
 * Drives the history through its C interface, with `RecordEvents` building the pages and
 * `TestHistory` standing in for the caller and its database. Most history tests reduce a few
 * events and then look at the items, the progress or the checkpoint bytes, which show whether a
 * refused or dropped step left a trace. The tests behind them take the stored forms apart byte by
 * byte and ask for retention coverage without a history.
 */
#include "core/records/history/ItemMetadata.h"
#include "core/records/provider/RecordReader.h"
#include "core/testing/RecordEvents.h"
#include "core/testing/TestHistory.h"

namespace korvo::core {
namespace {

using enum ProviderRecordKind;

// Each record made here has the same turn and tool id, so a later one updates the item of an
// earlier one. The default data is the JSON text `null`, which leaves the detail of an item as it
// was.
std::string tool(ProviderRecordKind kind, std::optional<ToolStatus> status, std::int64_t at, const char* data = "null")
{
    return recordLine(kind, [&](ProviderRecord& r) {
        r.turnId = "turn-1", r.toolId = "t1", r.toolStatus = status, r.at = at, r.data.text = data;
    });
}

// Answers request `r1`, the one that `approval` opens. Status, tool status and outcome vary apart
// from each other, since a reply may report a request under way without deciding it.
std::string reply(ControlStatus status, std::optional<ToolStatus> toolStatus = {},
                  std::optional<RequestOutcome> outcome = {})
{
    return recordLine(Control, [&](ProviderRecord& r) {
        r.turnId = "turn-1", r.requestId = "r1", r.controlStatus = status, r.toolStatus = toolStatus,
        r.outcome = outcome;
    });
}

const std::string approval = recordLine(Approval, [](ProviderRecord& r) { r.turnId = "turn-1", r.requestId = "r1"; });
// Sets the request id and no turn, so the request is what ties it to the approval.
const std::string withdrawal = recordLine(ApprovalCancelled, [](ProviderRecord& r) { r.requestId = "r1"; });

// Three records make two items: the delta "wor" starts a text of its own behind the whole message
// "Hello ", and "ld" goes on with it from the next event.
TEST(History, StoresAPageInTwoSteps)
{
    TestHistory history;
    RecordEvents events;
    events.message({messageLine("Hello "), messageLine("wor", RecordMode::Delta)})
        .message({messageLine("ld", RecordMode::Delta)});
    ASSERT_EQ(history.prepare(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(history.info().prepared, 1u);
    EXPECT_EQ(history.info().prepared_cursor, 2u);
    EXPECT_EQ(history.info().cursor, 0u);
    // Without a prepared step the digest is all zeros, so a set bit in its first two bytes shows
    // that one was made.
    EXPECT_NE(history.info().plan_digest[0] | history.info().plan_digest[1], 0);
    // Kept to compare with the committed checkpoint once the same page is reduced again.
    const ByteVector prepared = history.checkpoint(1);

    // An uncertain outcome is accepted but settles nothing: the step goes on waiting, and the two
    // calls below are refused because of it.
    EXPECT_EQ(history.resolve(KORVO_STORAGE_UNCERTAIN), KORVO_SUCCESS);
    EXPECT_EQ(history.prepare(events.all()), KORVO_BAD_STATE);
    EXPECT_EQ(history.reason(), "StorageUnresolved");
    // Event number 9 lies ahead of the cursor, so the waiting step is what stands in the way.
    EXPECT_EQ(history.gap(9), KORVO_BAD_STATE);
    EXPECT_EQ(history.resolve(KORVO_STORAGE_ROLLED_BACK), KORVO_SUCCESS);
    // The rollback has used up the step, so there is nothing left to commit.
    EXPECT_EQ(history.resolve(KORVO_STORAGE_COMMITTED), KORVO_BAD_STATE);
    EXPECT_TRUE(history.items.empty());

    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    // The same events from the same cursor give the same bytes, so a page that was rolled back can
    // be prepared anew.
    EXPECT_EQ(history.checkpoint(0), prepared);
    EXPECT_EQ(history.items.size(), 2u);
    EXPECT_EQ(history.prepare(events.all()), KORVO_SUCCESS) << "events seen before prepare nothing";
    EXPECT_EQ(history.info().prepared, 0u);
    std::size_t size = 0;
    EXPECT_EQ(korvo_history_checkpoint(history.state.get(), 1, nullptr, 0, &size), KORVO_BAD_STATE);
}

// A result carries the tool's id and no command of its own. It has to find the item of the
// command, finish it, and keep the fields it says nothing about.
TEST(History, EndsAToolWithItsResult)
{
    TestHistory history;
    RecordEvents events;
    events.message({tool(Command, ToolStatus::Running, 100, R"({"command": "ls"})")})
        .message({tool(ToolResult, ToolStatus::Completed, 180)}); // says nothing else, and makes no item
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    ASSERT_EQ(history.items.size(), 1u);
    const SeenItem& command = *history.find(Command);
    EXPECT_EQ(command.field("tool status"), "completed");
    // 180 - 100, from the times of the two records.
    EXPECT_EQ(command.field("duration"), "80");
    EXPECT_EQ(command.field("command"), "ls");
    EXPECT_EQ(command.field("detail"), R"({"command": "ls"})");
    // The number of the event that changed the item last, not of the one that made it.
    EXPECT_EQ(command.sequence, 2u);
}

// The withdrawal arrives between the request to approve and its confirmation. It closes the item
// without deciding it, so a later confirmation still counts, but just the first one.
TEST(History, TakesADecisionThatIsConfirmedLate)
{
    TestHistory history;
    RecordEvents events;
    events.message({approval, reply(ControlStatus::Request, ToolStatus::Running)}).message({withdrawal});
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(history.find(Approval)->field("outcome"), "withdrawn");
    EXPECT_FALSE(history.find(Approval)->pending);
    // The page now holds all three events. The first two are passed over, and the third is reduced
    // by itself.
    events.message({reply(ControlStatus::Success, {}, RequestOutcome::Approved)});
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    // A copy, since the item behind the pointer may change with the next page.
    const SeenItem decided = *history.find(Approval);
    EXPECT_EQ(decided.field("outcome"), "approved");
    events.message({reply(ControlStatus::Success, {}, RequestOutcome::Denied)}); // too late for a second one
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(*history.find(Approval), decided);
    EXPECT_EQ(history.items.size(), 1u);
}

TEST(History, GoesOnAfterAGap)
{
    const std::string line = messageLine("cut off");
    // What may be left of a cut record: a real tail, a text that is valid JSON but no record, a
    // lone quote, and nothing but the newline.
    for (const std::string& rest : {line.substr(20), std::string("12"), std::string("\""), std::string()}) {
        TestHistory history;
        RecordEvents before;
        before.message({messageLine("begun ", RecordMode::Delta)});
        ASSERT_EQ(history.reduce(before.all()), KORVO_SUCCESS);
        ASSERT_EQ(history.gap(50), KORVO_SUCCESS);
        // Progress still shows the committed cursor here, as the gap is merely prepared.
        EXPECT_EQ(history.info().segment_after, 0u);
        ASSERT_EQ(history.resolve(KORVO_STORAGE_COMMITTED), KORVO_SUCCESS);
        history.restart();

        // Numbering goes on behind the gap, so the first event is 51.
        RecordEvents after(targetOf(1, 1), 50);
        after.bytes(rest + "\n", 8)
            .moreBytes(messageLine("whole") + "\n")
            .message({messageLine("new", RecordMode::Delta)});
        ASSERT_EQ(history.reduce(after.all(), 1, true), KORVO_SUCCESS) << rest;
        // "begun ", "whole" and "new". The remainder in front makes no item, and "new" doesn't go
        // on with the text from before the gap.
        EXPECT_EQ(history.items.size(), 3u);
        EXPECT_EQ(history.info().omitted_from, 51u);
        // The remainder and its newline are cut into pieces of 8 bytes, one event each, and the
        // division rounds up. For "12" that is (2 + 8) / 8 = 1 event, so 51 is the last one
        // omitted; a remainder of 20 bytes would take 3 and end at 53.
        EXPECT_EQ(history.info().omitted_through, 50u + std::max<std::size_t>(1, (rest.size() + 8) / 8));
        const auto incomplete =
            std::ranges::count_if(history.items, [](const auto& each) { return each.second.item.incomplete; });
        EXPECT_EQ(incomplete, 1);
    }
    TestHistory history;
    ASSERT_EQ(history.gap(50), KORVO_SUCCESS);
    ASSERT_EQ(history.resolve(KORVO_STORAGE_COMMITTED), KORVO_SUCCESS);
    // Behind a gap the first line may be passed over, as "12" was above. This one is an object
    // with the unknown key `new`, and it is refused instead of being counted as omitted.
    RecordEvents unknownKey(targetOf(1, 1), 50);
    unknownKey.bytes(R"({"version":1,"provider":"claude","kind":"status","new":1})" "\n");
    EXPECT_EQ(history.reduce(unknownKey.all()), KORVO_MALFORMED) << "a whole record is judged like any other";
    EXPECT_EQ(history.reason(), "InvalidRecord");
    // The cursor is at 50 already, and a gap has to lead past it.
    EXPECT_EQ(history.gap(50), KORVO_MALFORMED);
}

TEST(History, SaysWhereAPageFailedAndStaysAsItWas)
{
    TestHistory history;
    RecordEvents before;
    // Commits up to event 2 and leaves "begun" without its newline. The next page therefore has to
    // start with event 3, and that event has to go on with the same message.
    before.message({messageLine("kept")}).bytes("begun");
    ASSERT_EQ(history.reduce(before.all()), KORVO_SUCCESS);
    const ByteVector saved = history.checkpoint(0);
    const MessageId same = before.all().back().message;

    std::string manyLines = "\n";
    // One line more than the 64 a message may have.
    for (int i = 0; i < 65; ++i)
        manyLines += R"({"version":1,"provider":"claude","kind":"status"})" "\n";
    const auto event = [&](std::uint64_t sequence, std::string_view data, const MessageId& message,
                           std::uint32_t kind = 5) {
        return SessionEvent{targetOf(1, 1), sequence, message, kind, asBytes(data)};
    };
    const std::string sound = messageLine("more") + "\n";
    // Each page breaks one rule. Another message id or another kind would leave "begun"
    // unfinished, hence `IncompleteRecord`; a bare newline does finish it, and then it turns out
    // not to be JSON.
    const struct {
        std::vector<SessionEvent> page;
        korvo_status status;
        const char* reason;
        std::uint64_t sequence;
        std::uint32_t line;
    } cases[] = {
        {{event(4, sound, same)}, KORVO_SEQUENCE_GAP, "SequenceGap", 4, 0},
        {{event(0, sound, same)}, KORVO_MALFORMED, "InvalidEvent", 0, 0},
        {{event(3, "", same)}, KORVO_MALFORMED, "InvalidEvent", 3, 0},
        {{event(3, sound, {})}, KORVO_MALFORMED, "IncompleteRecord", 3, 0},
        {{event(3, "", same, 1)}, KORVO_MALFORMED, "IncompleteRecord", 3, 0},
        {{{targetOf(1, 2), 3, same, 5, asBytes(sound)}}, KORVO_WRONG_TARGET, "WrongTarget", 3, 0},
        {{event(3, "\n", same)}, KORVO_MALFORMED, "SyntaxError", 3, 0},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(history.prepare(each.page), each.status) << each.reason;
        EXPECT_EQ(history.reason(), each.reason);
        EXPECT_EQ(history.report.sequence, each.sequence) << each.reason;
        EXPECT_EQ(history.report.line, each.line) << each.reason;
        // Compared after each case, so a refused page can't influence the next one either.
        EXPECT_EQ(history.checkpoint(0), saved);
        EXPECT_EQ(history.info().prepared, 0u);
    }

    TestHistory fresh;
    const std::string lines = manyLines.substr(1);
    const std::string emptyThird = sound + messageLine("two") + "\n\n";
    EXPECT_EQ(fresh.prepare(std::array{event(1, emptyThird, {})}), KORVO_TOO_LARGE);
    EXPECT_EQ(fresh.reason(), "RecordLimit");
    EXPECT_EQ(fresh.report.line, 2u);
    EXPECT_EQ(fresh.prepare(std::array{event(1, lines, {})}), KORVO_TOO_LARGE);
    EXPECT_EQ(fresh.report.line, 64u);
    // Repeats of event 1 would be passed over one by one, so what is refused here is the length of
    // the page.
    EXPECT_EQ(fresh.prepare(std::vector<SessionEvent>(33, event(1, sound, {}))), KORVO_INVALID_ARGUMENT);
    const std::string tooLong(16301, 'x');
    EXPECT_EQ(fresh.prepare(std::array{event(1, tooLong, {})}), KORVO_TOO_LARGE);
    EXPECT_EQ(fresh.prepare(std::array{event(1, sound, {}, 6)}), KORVO_INVALID_ARGUMENT);
}

TEST(History, ChecksWhatTheDatabaseAnswers)
{
    // Stores a tool call, then sends a second record for the same tool, which makes the history
    // look the item up. `spoil` alters the answer on its way back, and the reason for the refusal
    // is returned.
    const auto refusal = [](std::function<void(TestHistory::Stored&)> spoil) {
        TestHistory history;
        RecordEvents events;
        events.message({tool(ToolCall, ToolStatus::Running, 100)});
        EXPECT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
        events.message({tool(ToolCall, ToolStatus::Completed, 100)});
        // Set after the first page, so that the item is stored unaltered.
        history.whenLookedUp = std::move(spoil);
        EXPECT_NE(history.reduce(events.all()), KORVO_SUCCESS);
        return std::string(history.reason());
    };
    using Stored = TestHistory::Stored;
    EXPECT_EQ(refusal([](Stored& s) { s.metadata.resize(63); }), "InvalidStoredItem");
    // One byte more than above gets as far as reading the fields, which then run out.
    EXPECT_EQ(refusal([](Stored& s) { s.metadata.resize(64); }), "InvalidCheckpoint");
    EXPECT_EQ(refusal([](Stored& s) { s.metadata.push_back(0); }), "InvalidCheckpoint");
    // An item that exists is answered for twice, and the answers have to agree. The counter makes
    // `pending` 0 in the first and 1 in the second.
    EXPECT_EQ(refusal([odd = 0u](Stored& s) mutable { s.entry.pending = odd++; }), "InvalidStoredItem");
    EXPECT_EQ(refusal([](Stored& s) { s.entry.target.host[0] ^= 1; }), "WrongTarget");
    EXPECT_EQ(refusal([](Stored& s) { s.entry.id[0] ^= 1; }), "InvalidStoredItem");
    // The item was stored by event 1, and event 2 is the one being reduced, so it can't have
    // revised the item yet.
    EXPECT_EQ(refusal([](Stored& s) { s.entry.revision_sequence = 2; }), "InvalidStoredItem");
    EXPECT_EQ(refusal([](Stored& s) { s.entry.first_line = 1; }), "InvalidStoredItem");
    EXPECT_EQ(refusal([](Stored& s) { s.entry.epoch_sequence = 0; }), "InvalidStoredItem");
    EXPECT_EQ(refusal([](Stored& s) { s.metadata[0] = 2; }), "UnsupportedVersion");
    EXPECT_EQ(refusal([](Stored& s) { s.metadata[8] = 13; }), "InvalidStoredItem");

    TestHistory history;
    RecordEvents events;
    events.message({messageLine("x")});
    for (const std::size_t call : {1, 2}) { // looking for the item, and storing it
        // Had the first failure left a step waiting, the second round would get
        // `StorageUnresolved` instead.
        history.failAt = call;
        EXPECT_EQ(history.prepare(events.all()), KORVO_BAD_STATE);
        EXPECT_EQ(history.reason(), "StorageFailed");
    }
}

// The sink runs in the middle of `prepare`, when the cursor is half built. Calls back into the
// same state must have no effect there.
TEST(History, RefusesCallsFromItsOwnSink)
{
    TestHistory history;
    RecordEvents events;
    events.message({messageLine("x", RecordMode::Delta)});
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    // A second delta goes on with the stored text, so the item has to be looked up.
    events.message({messageLine("x", RecordMode::Delta)});
    int calls = 0;
    history.whenLookedUp = [&](TestHistory::Stored&) {
        ++calls;
        EXPECT_EQ(korvo_history_resolve(history.state.get(), 0), KORVO_BUSY);
        // It has no result to check. That the page still succeeds shows that the state wasn't torn
        // down under it.
        korvo_history_deinit(history.state.get());
    };
    EXPECT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    // The two answers for the one item. The count also proves that the expectations in the
    // callback ran.
    EXPECT_EQ(calls, 2);
}

// Overwrites in place on a copy, so the length stays and the original can be used for the next
// case. The caller keeps `at` plus the new bytes within the array.
ByteVector edited(ByteVector bytes, std::size_t at, std::initializer_list<Byte> to)
{
    std::ranges::copy(to, bytes.begin() + static_cast<std::ptrdiff_t>(at));
    return bytes;
}

TEST(HistoryCheckpoint, IsCheckedAsAWhole)
{
    TestHistory history;
    RecordEvents events;
    events.message({recordLine(Session, [](ProviderRecord& r) { r.sessionId = "ten bytes!"; })}).bytes("begun");
    ASSERT_EQ(history.reduce(events.all()), KORVO_SUCCESS);
    const ByteVector good = history.checkpoint(0);
    // 199 fixed bytes, 10 of session id and 5 of "begun".
    ASSERT_EQ(good.size(), 214u);
    constexpr std::size_t session = 10; // everything behind the session id moves by its length
    // The target starts at 8, the cursor at 56, the provider at 64, the length of the session id
    // at 68 and the id itself at 72. A field added, resized or moved in the checkpoint shifts
    // these offsets.
    const struct {
        const char* fault;
        // Numbers are little-endian: {1, 1} as a length is 1 + 256 = 257, and 0x80 at 63 sets the
        // top bit of the cursor. A message of 4 bytes can't hold the 5 of "begun", and a segment
        // can't start behind event 3 when the cursor is at 2.
        ByteVector checkpoint;
        korvo_status status;
    } cases[] = {
        {"too long", ByteVector(2'097'665), KORVO_TOO_LARGE},
        {"three bytes", {'K', 'R', 'V'}, KORVO_MALFORMED},
        {"another magic", edited(good, 0, {'K', 'R', 'V', 'K'}), KORVO_INCOMPATIBLE},
        {"another version", edited(good, 4, {2}), KORVO_INCOMPATIBLE},
        {"another host", edited(good, 8, {9}), KORVO_WRONG_TARGET},
        {"a cursor too high", edited(good, 63, {0x80}), KORVO_MALFORMED},
        {"provider 5", edited(good, 64, {5}), KORVO_MALFORMED},
        {"a session id without a provider", edited(good, 64, {255, 255, 255, 255}), KORVO_MALFORMED},
        {"a session id of 257 bytes", edited(good, 68, {1, 1}), KORVO_TOO_LARGE},
        {"a zero in the session id", edited(good, 72, {0}), KORVO_MALFORMED},
        {"a flag of 2", edited(good, 72 + session, {2}), KORVO_MALFORMED},
        {"a message id that is absent", edited(good, 72 + session, {0}), KORVO_MALFORMED},
        {"65 records", edited(good, 93 + session, {65}), KORVO_MALFORMED},
        {"a link that is absent", edited(good, 98 + session, {1}), KORVO_MALFORMED},
        {"a segment ahead", edited(good, 162 + session, {3}), KORVO_MALFORMED},
        {"a fragment without its mark", edited(good, 171 + session, {1}), KORVO_MALFORMED},
        {"a mark without a gap", edited(good, 170 + session, {1}), KORVO_MALFORMED},
        {"omitted from, but not through", edited(good, 179 + session, {2}), KORVO_MALFORMED},
        {"more partial than message", edited(good, 89 + session, {4}), KORVO_MALFORMED},
        {"a byte missing", ByteVector(good.begin(), good.end() - 1), KORVO_MALFORMED},
    };
    for (const auto& each : cases) {
        TestHistory other;
        // A `TestHistory` comes with a state set up, which has to be given back before `init` is
        // tried on it.
        korvo_history_deinit(other.state.get());
        EXPECT_EQ(other.init(each.checkpoint), each.status) << each.fault;
        korvo_history_progress progress;
        // A refused checkpoint leaves no usable state behind, not even an empty history.
        EXPECT_EQ(korvo_history_info(other.state.get(), &progress), KORVO_BAD_STATE) << each.fault;
    }
}

TEST(ItemMetadata, KeepsEveryField)
{
    Arena arena;
    auto& memory = *std::pmr::new_delete_resource();
    ItemValue item;
    EXPECT_EQ(writeMetadata(item, arena)->size(), 180u);
    item.detail = SharedText("null", memory);
    const Bytes empty = writeMetadata(item, arena).value();
    // Where these optional fields start. An absent one is written as all ones, which keeps it
    // apart from a zero.
    for (const std::size_t absent : {12, 16, 20, 24, 48, 64, 68, 92, 96, 100, 104, 108, 112, 116})
        EXPECT_EQ(loadLittleEndian<std::uint32_t>(empty.data() + absent), 0xFFFFFFFFu) << absent;

    // Zeros, `false` and a negative number are chosen on purpose: a reader that took them for
    // absent would lose them.
    item = {.provider = AgentKind::Terminal,
            .kind = Approval,
            .role = MessageRole::Assistant,
            .phase = TurnPhase::Uncertain,
            .toolStatus = ToolStatus::Unknown,
            .origin = RecordOrigin::Background,
            .serverSide = true,
            .exitStatus = -7,
            .admittedAt = 5,
            .outcome = RequestOutcome::Closed,
            .decidedAt = 6,
            .decidedLocally = true,
            .canApprove = false,
            .risk = CommandRisk::Destructive,
            .exitCode = 0,
            .duration = 0,
            .answerDelivery = AnswerDelivery::Rejected,
            .notice = ProviderNotice{ProviderLimitReason::ProviderError, NoticeRecovery::Warning, 0, 4294967295}};
    for (const ItemText& text : itemTexts)
        item.*text.place = SharedText("7", memory);
    const Bytes full = writeMetadata(item, arena).value();
    const ItemValue read = readMetadata(full, arena, memory).value();
    // Comparing the bytes written again covers each stored field at once; the lines below pick out
    // those that are easily mistaken for absent.
    EXPECT_TRUE(std::ranges::equal(writeMetadata(read, arena).value(), full));
    EXPECT_EQ(read.exitStatus, -7);
    EXPECT_EQ(read.duration, 0u);
    EXPECT_EQ(read.notice, item.notice);

    const ByteVector good(full.begin(), full.end());
    const auto refusal = [&](const ByteVector& bytes) { return readMetadata(bytes, arena, memory).error(); };
    // Clears the mark and leaves -7 in its place. A value without its mark is refused, not
    // ignored.
    EXPECT_EQ(refusal(edited(good, 32, {0})), Error::InvalidStoredItem);  // an exit status that is absent
    EXPECT_EQ(refusal(edited(good, 96, {255, 255, 255, 255})), Error::InvalidStoredItem); // half a notice
    // The top byte of the number at 108, which takes it beyond 16 million.
    EXPECT_EQ(refusal(edited(good, 111, {1})), Error::InvalidProviderField);
    EXPECT_EQ(refusal(edited(good, 120, {1, 1})), Error::RecordLimit);    // a turn id of 257 bytes
    EXPECT_EQ(refusal(edited(good, 124, {0})), Error::InvalidStoredItem); // a zero in it
    // Metadata without a detail can be written but isn't taken back, which is why `detail` was set
    // before the first read.
    item.detail = {};
    const Bytes noDetail = writeMetadata(item, arena).value();
    EXPECT_EQ(refusal({noDetail.begin(), noDetail.end()}), Error::RecordLimit);
    item.name = item.detail = SharedText(std::string(2'097'152, 'x'), memory);
    // Fills up to the limit exactly. `name` and `detail` take 2,097,152 bytes each, and the 12 are
    // the texts that still hold the single byte "7".
    item.output =
        SharedText(std::string(largestMetadata - writeMetadata({}, arena)->size() - 2 * 2'097'152 - 12, 'x'), memory);
    EXPECT_EQ(writeMetadata(item, arena)->size(), largestMetadata);
    // One byte more than fits.
    item.output = SharedText(item.output.view(), memory, "x");
    EXPECT_EQ(writeMetadata(item, arena).error(), Error::RecordLimit);
}

TEST(RetentionCoverage, FindsHoles)
{
    struct Source {
        std::vector<std::pair<std::uint64_t, std::uint64_t>> ranges;
        std::size_t next = 0;
        std::uint32_t session = 1;
    };
    // Takes the source by value, so each call reads its ranges from the start.
    const auto covers = [](Source ranges, std::uint64_t after = 10, std::uint64_t through = 20) {
        const korvo_retention_source source{&ranges, [](void* context, korvo_retention_range* range) -> std::uint32_t {
            auto& self = *static_cast<Source*>(context);
            if (self.next == self.ranges.size())
                return 1;
            const auto [from, to] = self.ranges[self.next++];
            *range = {exportTarget(targetOf(1, self.session)), from, to};
            return 0;
        }};
        const korvo_target target = exportTarget(targetOf(1, 1));
        // Neither of the two answers, so a failed call that wrote one would show.
        std::uint32_t covered = 9;
        const korvo_status status = korvo_retention_covers(&target, after, through, &source, &covered);
        return std::pair(status, covered);
    };
    using Answer = std::pair<korvo_status, std::uint32_t>;
    // A range leaves out its first number and includes its last: (5, 12] and (12, 20] meet, while
    // (13, 20] in the next line misses event 13.
    EXPECT_EQ(covers({{{5, 12}, {12, 20}}}), Answer(KORVO_SUCCESS, 1));
    EXPECT_EQ(covers({{{5, 12}, {13, 20}}}), Answer(KORVO_SUCCESS, 0));
    EXPECT_EQ(covers({{}}), Answer(KORVO_SUCCESS, 0));
    // The second range starts before the first, and ranges have to come in order.
    EXPECT_EQ(covers({{{5, 12}, {4, 30}}}), Answer(KORVO_MALFORMED, 9));
    // The range belongs to session 2, and coverage was asked for session 1.
    EXPECT_EQ(covers({{{5, 12}}, 0, 2}), Answer(KORVO_WRONG_TARGET, 9));
    // Nothing lies behind 20 and up to 20, and such a question is refused instead of being
    // answered with yes.
    EXPECT_EQ(covers({{}}, 20, 20), Answer(KORVO_MALFORMED, 9));
}

} // namespace
} // namespace korvo::core
