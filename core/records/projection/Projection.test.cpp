/*
 * Feeds hand-made events through `TestProjection` and compares the items, turns and status codes
 * that come out. `RecordEvents` collects the events in sequence, so a test can add more and feed
 * `all()` again, because those fed before are passed over. Where an event is refused, equal
 * checkpoints before and after show that nothing of it stuck.
 */
#include "core/testing/RecordEvents.h"
#include "core/testing/TestProjection.h"

namespace korvo::core {
namespace {

using enum ProviderRecordKind;

// The tools share turn-1, so that a `turn` record with its default id can end them.
std::string tool(ProviderRecordKind kind, const char* id, std::optional<ToolStatus> status, std::int64_t at = 100,
                 const char* data = "null")
{
    return recordLine(kind, [&](ProviderRecord& r) {
        r.turnId = "turn-1", r.toolId = id, r.toolStatus = status, r.at = at, r.data.text = data;
    });
}

std::string turn(TurnPhase phase, std::int64_t at, const char* id = "turn-1")
{
    return recordLine(
        Turn, [&](ProviderRecord& r) { r.turnId = id, r.phase = phase, r.at = at, r.name = "korvo-turn-state"; });
}

std::string approval(const char* request, const char* turnId = "turn-1")
{
    return recordLine(Approval, [&](ProviderRecord& r) { r.turnId = turnId, r.requestId = request, r.at = 50; });
}

// Has no turn or tool id: `requestId` alone ties it to the request that it answers.
std::string control(const char* request, ControlStatus status, std::optional<ToolStatus> toolStatus = {},
                    std::optional<RequestOutcome> outcome = {})
{
    return recordLine(Control, [&](ProviderRecord& r) {
        r.requestId = request, r.controlStatus = status, r.toolStatus = toolStatus, r.outcome = outcome;
    });
}

TEST(Projection, ShowsWhatWasSaidInOrder)
{
    TestProjection projection;
    RecordEvents events;
    events
        .message(
            {messageLine("Hello, "), tool(ToolCall, "t1", ToolStatus::Running, 100, R"({"command":"ls", "n": 1})")})
        .message({messageLine("w", RecordMode::Delta), messageLine("orld", RecordMode::Delta)})
        .message({turn(TurnPhase::Working, 40)});
    // Before `reset` there is no target to compare with, so even a good event is refused.
    EXPECT_EQ(projection.feed(events.all()[0]), KORVO_BAD_STATE);
    ASSERT_EQ(projection.reset(), KORVO_SUCCESS);
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    projection.visit();
    // The greeting, the tool, the answer and the turn's own record make 4. Both deltas came in one
    // event and were joined in the same working copy.
    ASSERT_EQ(projection.items.size(), 4u);
    EXPECT_EQ(projection.items[0].text, "Hello, ");
    EXPECT_EQ(projection.items[1].field("command"), "ls");
    EXPECT_EQ(projection.items[1].field("detail"), R"({"command":"ls","n":1})");
    EXPECT_EQ(projection.items[2].text, "world");
    ASSERT_EQ(projection.turns.size(), 1u);
    EXPECT_EQ(projection.turns[0].id, "turn-1");
    EXPECT_EQ(projection.turns[0].items.size(), 4u);
    EXPECT_TRUE(projection.turns[0].active);
    EXPECT_EQ(projection.turns[0].startedAt, 40u);
}

// An answer grows by 10,000 events next to two finished tools. A visit has to copy just the answer
// and reuse the tools, however many pieces came since the last one.
TEST(Projection, HandsOverOnlyWhatChangedWhileAnAnswerStreams)
{
    constexpr int pieces = 10'000;
    TestProjection projection;
    RecordEvents events;
    events.message({tool(ToolCall, "t1", ToolStatus::Completed), tool(ToolCall, "t2", ToolStatus::Completed)});
    std::string said;
    for (int i = 0; i < pieces; ++i) {
        const std::string piece = fmt::format("{} \xc3\xa9 ", i);
        said += piece;
        events.message({messageLine(piece, RecordMode::Delta)});
    }
    projection.reset();
    ASSERT_EQ(projection.feed(events.all()[0]), KORVO_SUCCESS);
    projection.visit();
    EXPECT_EQ(projection.changes.full, 1u);
    for (int i = 1; i <= pieces; ++i) {
        ASSERT_EQ(projection.feed(events.all()[static_cast<std::size_t>(i)]), KORVO_SUCCESS);
        // Visits after every piece up to 100, then after every 97th, so that one visit also covers
        // many events. The last in the loop comes at 97 * 103 = 9,991, which leaves 9 pieces to
        // the visit below.
        if (i > 100 && i % 97 != 0)
            continue;
        projection.visit();
        ASSERT_EQ(projection.changes.full, 0u);
        ASSERT_EQ(projection.changes.copied, 1u);
        ASSERT_EQ(projection.changes.reused, 2u);
    }
    // The pieces add up to 78,890 bytes, below the 524,288 at which the front would be cut, so the
    // text has to be complete.
    EXPECT_EQ(projection.visit().back().text, said);
    projection.visit();
    EXPECT_EQ(projection.changes.copied, 0u);
    // A revision other than the last one handed out can't be built on, so everything comes again.
    projection.changes.revision.revision -= 1;
    projection.visit();
    EXPECT_EQ(projection.changes.full, 1u);
}

// The result ends the call's own item, which ran from 100 to 180, hence 80. Kind and server side
// still come from the call, and the sequence is that of event 2, which changed it last.
TEST(Projection, EndsAToolWithItsResult)
{
    TestProjection projection;
    RecordEvents events;
    events.message({recordLine(FileEdit, [](ProviderRecord& r) {
              r.turnId = "turn-1", r.toolId = "t1", r.toolStatus = ToolStatus::Running, r.at = 100, r.serverSide = true;
          })})
        .message({tool(ToolResult, "t1", ToolStatus::Completed, 180)});
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    const SeenItem edit = *projection.find(FileEdit);
    EXPECT_EQ(edit.field("tool status"), "completed");
    EXPECT_EQ(edit.field("duration"), "80");
    EXPECT_EQ(edit.field("server side"), "1");
    EXPECT_EQ(edit.sequence, 2u);
}

// Four records come in one event, so the answer has to find an approval that exists only as a
// working copy. The end of the turn then closes t1, but not the background tool.
TEST(Projection, EndsOpenToolsWithTheirTurnOrTheProgram)
{
    const auto background = recordLine(Command, [](ProviderRecord& r) {
        r.turnId = "turn-1", r.toolId = "t2", r.toolStatus = ToolStatus::Running, r.origin = RecordOrigin::Background;
    });
    const auto answered = control("r1", ControlStatus::Success, {}, RequestOutcome::Approved);
    const auto pendingApproval = recordLine(Approval, [](ProviderRecord& r) {
        r.turnId = "turn-1", r.requestId = "r1", r.toolId = "t3", r.toolStatus = ToolStatus::Pending;
    });
    TestProjection projection;
    RecordEvents events;
    events.message({tool(Command, "t1", ToolStatus::Running), background, pendingApproval, answered})
        .message({turn(TurnPhase::Finished, 200)});
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    projection.visit();
    EXPECT_EQ(projection.items[0].field("tool status"), "unknown");
    EXPECT_EQ(projection.items[0].field("kind"), "command");
    EXPECT_EQ(projection.items[1].field("tool status"), "running");
    EXPECT_FALSE(projection.items[2].pending) << "an answered approval is no open one again";

    // An exit status of 0 is set like any other: its being there means that the program is gone,
    // and with it the background tool.
    events.message({recordLine(Status, [](ProviderRecord& r) { r.phase = TurnPhase::Waiting, r.exitStatus = 0; })});
    ASSERT_EQ(projection.feed(events.all().back()), KORVO_SUCCESS);
    EXPECT_EQ(projection.visit()[1].field("tool status"), "unknown");
    EXPECT_EQ(projection.items[1].field("origin"), "background");
}

// Takes one request through its states: sending an answer and having it rejected leave it open, a
// withdrawal closes it.
TEST(Projection, KeepsRequestsOpenUntilTheyAreAnswered)
{
    using enum ControlStatus;
    TestProjection projection;
    RecordEvents events;
    projection.reset();
    const auto feed = [&](const std::string& line) {
        events.message({line});
        EXPECT_EQ(projection.feed(events.all().back()), KORVO_SUCCESS);
        return projection.visit().front();
    };
    EXPECT_TRUE(feed(approval("r1")).pending);
    EXPECT_EQ(feed(control("r1", Request, ToolStatus::Running)).field("request state"), "1");
    const SeenItem rejected = feed(control("r1", Failed, ToolStatus::Failed));
    EXPECT_TRUE(rejected.pending);
    EXPECT_EQ(rejected.field("request state"), "2");
    const SeenItem withdrawn = feed(recordLine(ApprovalCancelled, [](ProviderRecord& r) { r.requestId = "r1"; }));
    EXPECT_FALSE(withdrawn.pending);
    EXPECT_EQ(withdrawn.field("outcome"), "withdrawn");
    // No open request r1 is left by now. The decision reaches the withdrawn item because that one
    // went undecided, and replaces its outcome.
    EXPECT_EQ(feed(control("r1", Success, {}, RequestOutcome::Approved)).field("outcome"), "approved");
    EXPECT_EQ(projection.items.size(), 1u);
}

TEST(Projection, StaysInsideItsLimits)
{
    TestProjection projection(8);
    RecordEvents events;
    events.message({approval("r1")});
    for (int i = 0; i < 20; ++i)
        events.message({messageLine(std::to_string(i))});
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    projection.visit();
    ASSERT_EQ(projection.items.size(), 8u);
    EXPECT_EQ(projection.items.front().field("request"), "r1");
    // 21 items came and 8 may stay. The pinned request keeps its place, which leaves 7 for the
    // messages 13 to 19.
    EXPECT_EQ(projection.items[1].text, "13");
    EXPECT_EQ(projection.info().truncated, 1u);

    // Seven more requests push out the messages one by one, until 8 pinned items fill the limit. A
    // ninth finds nothing that could go, so `prepare` refuses it.
    for (int i = 2; i <= 8; ++i)
        events.message({approval(std::to_string(i).c_str())});
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    const ByteVector before = projection.checkpoint();
    events.message({approval("one too many")});
    EXPECT_EQ(projection.feed(events.all().back()), KORVO_HISTORY_NEEDED);
    EXPECT_EQ(projection.checkpoint(), before);
}

TEST(Projection, CutsLongTextsAtTheirFront)
{
    TestProjection projection;
    RecordEvents events;
    std::string said;
    for (int i = 0; i < 60; ++i) {
        std::string piece;
        while (piece.size() < 10'000)
            piece += "\xc3\xa9";
        // Every second piece is 10,001 bytes long, which shifts the two-byte characters to odd
        // places. Of 600,030 bytes, the last 524,288 would begin at 75,742, in the middle of a
        // character.
        piece += i % 2 ? "x" : "";
        said += piece;
        events.message({messageLine(piece, RecordMode::Delta)});
    }
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    const std::string& kept = projection.visit().front().text;
    EXPECT_LE(kept.size(), 524'288u);
    // One byte less than the limit is allowed, because half a character at the front has to go
    // too.
    EXPECT_GE(kept.size(), 524'287u);
    EXPECT_TRUE(said.ends_with(kept));
    EXPECT_TRUE(isUtf8(kept));
}

// Over a million array elements cost far more as a tree than the 2,090,003 bytes of their text.
// The item has to keep its JSON in any case, unchanged since it has no spaces to drop.
TEST(Projection, KeepsDataThatIsTooMuchToBeLookedInto)
{
    std::string data = R"({"command":"ls","rest":[0)";
    while (data.size() < 2'090'000)
        data += ",0";
    data += "]}";
    TestProjection projection(512, 16'777'216);
    RecordEvents events;
    events.message({tool(Command, "t1", ToolStatus::Running, 100, data.c_str())});
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(projection.visit().front().field("detail"), data);
}

TEST(Projection, JoinsAStreamInTheMiddle)
{
    const std::string line = messageLine("cut off");
    // Leftovers of a record that began before the stream was joined: a cut line, valid JSON that
    // is no record, a lone quote and nothing at all. The first line after joining is passed over
    // whatever it holds.
    for (const std::string& rest : {line.substr(20), std::string("12"), std::string("\""), std::string()}) {
        TestProjection projection;
        RecordEvents events(targetOf(1, 1), 50);
        events.bytes(rest + "\n" + messageLine("whole") + "\n").message({messageLine("goes on", RecordMode::Delta)});
        projection.reset(targetOf(1, 1), 50);
        ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS) << rest;
        projection.visit();
        ASSERT_EQ(projection.items.size(), 2u) << rest;
        EXPECT_EQ(projection.items[0].text, "whole");
        EXPECT_FALSE(projection.items[0].incomplete);
        // Deltas may have come before this one, unseen; the whole text above can't lack anything.
        EXPECT_TRUE(projection.items[1].incomplete);
        EXPECT_EQ(projection.info().truncated, 1u);

        // The allowance held for the first line only; the same leftovers are refused now.
        events.bytes(rest + "\n");
        EXPECT_EQ(projection.feed(events.all().back()), rest.empty() ? KORVO_TOO_LARGE : KORVO_MALFORMED) << rest;
    }
    // Nothing but the end of a record came, and then something else.
    TestProjection projection;
    RecordEvents events(targetOf(1, 1), 50);
    events.bytes("no line end").add(1).bytes(messageLine("whole") + "\n");
    projection.reset(targetOf(1, 1), 50);
    EXPECT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(projection.visit().size(), 1u);
}

TEST(Projection, RefusesFaultyEventsAndStaysAsItWas)
{
    const std::string other = recordLine(Message, [](ProviderRecord& r) { r.provider = AgentKind::Codex; });
    const std::string session = recordLine(Session, [](ProviderRecord& r) { r.sessionId = "native"; });
    const std::string otherSession = recordLine(Session, [](ProviderRecord& r) { r.sessionId = "another"; });
    // One line more than `mostLines` lets through.
    std::string manyLines;
    for (int i = 0; i < 66; ++i)
        manyLines += R"({"version":1,"provider":"claude","kind":"status"})" "\n";

    TestProjection projection;
    RecordEvents events;
    // Event 2 leaves a record open, so the cases can try what may follow one. Event 3 is the next
    // in line.
    events.message({session, tool(ToolCall, "t1", ToolStatus::Completed)}).bytes("the begin");
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    EXPECT_EQ(projection.info().partial, 1u);
    const ByteVector before = projection.checkpoint();
    const MessageId same = events.all().back().message;
    const auto event = [&](std::string_view data, const MessageId& message, std::uint64_t sequence = 3,
                           std::uint32_t kind = 5) {
        return SessionEvent{targetOf(1, 1), sequence, message, kind, asBytes(data)};
    };
    const struct {
        const char* fault;
        SessionEvent event;
        korvo_status status;
    } cases[] = {
        {"seen before", event("", same, 2), KORVO_SUCCESS},
        {"sequence 0", event("", same, 0), KORVO_MALFORMED},
        {"a gap", event("x", same, 4), KORVO_SEQUENCE_GAP},
        {"another session", {targetOf(1, 2), 3, same, 5, asBytes("x")}, KORVO_WRONG_TARGET},
        {"no data", event("", same), KORVO_MALFORMED},
        {"another kind while a record is open", event("", same, 3, 1), KORVO_MALFORMED},
        {"another message while a record is open", event("x", {}), KORVO_MALFORMED},
        {"kind 6", event("x", same, 3, 6), KORVO_INVALID_ARGUMENT},
        {"no record", event("ning\n", same), KORVO_MALFORMED},
    };
    // The cases can run in a row on one projection, since a refused event leaves no trace for the
    // next.
    for (const auto& each : cases) {
        EXPECT_EQ(projection.feed(each.event), each.status) << each.fault;
        EXPECT_EQ(projection.checkpoint(), before) << each.fault;
    }

    // Now without an open record, after event 1 alone, so the cases come as event 2.
    projection.reset();
    ASSERT_EQ(projection.feedAll(std::span(events.all()).first(1)), KORVO_SUCCESS);
    const ByteVector whole = projection.checkpoint();
    // The first case puts a good line before the bad one: neither may show, as an event counts
    // whole or not at all.
    const struct {
        const char* fault;
        std::string lines;
        korvo_status status;
    } lines[] = {
        {"another provider", messageLine("kept out") + "\n" + other + "\n", KORVO_MALFORMED},
        {"another native session", otherSession + "\n", KORVO_MALFORMED},
        {"another outcome", tool(ToolCall, "t1", ToolStatus::Failed) + "\n", KORVO_MALFORMED},
        {"66 lines", manyLines, KORVO_TOO_LARGE},
        {"another version", R"({"version":2})" "\n", KORVO_INCOMPATIBLE},
    };
    for (const auto& each : lines) {
        EXPECT_EQ(projection.feed(event(each.lines, {}, 2)), each.status) << each.fault;
        EXPECT_EQ(projection.checkpoint(), whole) << each.fault;
    }
}

TEST(Projection, RefusesCallsThatComeAtTheWrongTime)
{
    TestProjection projection;
    RecordEvents events;
    events.message({messageLine("x")});
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);

    // The state is its own context, so that the callback can call in while a visit is running.
    const korvo_projection_visitor visitor{
        .context = projection.state.get(),
        .turn = [](void*, const korvo_projection_turn*) {},
        .item = [](void* state, const korvo_projection_item*) {
            korvo_projection_info_record info;
            EXPECT_EQ(korvo_projection_info(state, &info), KORVO_BUSY);
            // Must have no effect during the visit, which still has to succeed.
            korvo_projection_deinit(state);
        },
        .text = [](void*, std::uint32_t, const std::uint8_t*, std::size_t) {},
    };
    korvo_projection_changes changes;
    const auto reused = [](void*, std::uint32_t, std::uint64_t, std::uint32_t) {};
    EXPECT_EQ(korvo_projection_visit_changes(projection.state.get(), {}, &visitor, reused, &changes), KORVO_SUCCESS);

    // A byte for byte copy at another address isn't taken for a projection.
    std::vector<std::uint64_t> moved(projection.state.get(), projection.state.get() + korvo_projection_size() / 8);
    korvo_projection_info_record info;
    EXPECT_EQ(korvo_projection_info(moved.data(), &info), KORVO_BAD_STATE);
    korvo_projection_deinit(projection.state.get());
    EXPECT_EQ(korvo_projection_info(projection.state.get(), &info), KORVO_BAD_STATE);
}

TEST(ProjectionCheckpoint, IsRefusedWhenItDoesNotFit)
{
    TestProjection projection;
    RecordEvents events;
    // Leaves a finished text, an open request, an open tool and a record cut in the middle, so
    // that the checkpoint has each of these to bring back.
    events.message({messageLine("one"), approval("r1"), tool(ToolCall, "t1", ToolStatus::Running)}).bytes("begun");
    projection.reset();
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    const ByteVector good = projection.checkpoint();
    const auto changed = [&](std::size_t at) {
        ByteVector bytes = good;
        bytes[at] ^= 1;
        return bytes;
    };

    TestProjection other;
    other.reset(targetOf(3, 3));
    const ByteVector before = other.checkpoint();
    // `other` is bound to another session while it refuses these one after the other. Its equal
    // checkpoint afterwards shows that a failed restore touches nothing, the binding included.
    EXPECT_EQ(other.restore(good, 1), KORVO_CONTEXT_CHANGED);
    EXPECT_EQ(other.restore(good, 2, targetOf(1, 1, 2)), KORVO_WRONG_TARGET);
    EXPECT_EQ(other.restore(changed(0), 2), KORVO_MALFORMED);
    EXPECT_EQ(other.restore(changed(7), 2), KORVO_INCOMPATIBLE);
    EXPECT_EQ(other.restore(changed(8), 2), KORVO_INCOMPATIBLE);
    EXPECT_EQ(other.restore(changed(good.size() - 1), 2), KORVO_MALFORMED);
    EXPECT_EQ(other.restore(ByteVector(good.begin(), good.begin() + 131), 2), KORVO_MALFORMED);
    EXPECT_EQ(other.checkpoint(), before);
    EXPECT_EQ(other.restore(good, 2), KORVO_SUCCESS);
    EXPECT_EQ(other.checkpoint(), good);
    EXPECT_EQ(other.visit(), projection.visit());

    // Three items don't fit a limit of 2, and restoring drops none to make them fit.
    TestProjection small(2);
    EXPECT_EQ(small.restore(good, 2), KORVO_MALFORMED);
}

} // namespace
} // namespace korvo::core
