/*
 * Pins the ids to fixed values and checks how streamed pieces hold together. The first test takes
 * one record for each rule and compares the id with a known one, so a change to the hashed parts
 * shows up at once. The others compare ids with each other: pieces before and after an
 * interruption, and a tool result with its call. All use the same target and message, whose bytes
 * are filled with small distinct numbers.
 */
#include "core/records/provider/ItemIdentity.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

using enum ProviderRecordKind;

// Gives identifiers that differ by type and are the same in each run, which the fixed ids below
// depend on.
template <class Id>
Id filledWith(Byte byte)
{
    Id id;
    id.value.fill(byte);
    return id;
}

const SessionTarget target{filledWith<HostId>(1), filledWith<SessionId>(2), filledWith<IncarnationId>(3)};
const MessageId message = filledWith<MessageId>(4);

// Applies the setters from left to right, so a later one can add to or overwrite what `delta` has
// set.
ProviderRecord made(ProviderRecordKind kind, auto&&... set)
{
    ProviderRecord made;
    made.kind = kind;
    (set(made), ...);
    return made;
}

// With a kind of Message this meets all conditions of a streamed piece, as long as no content id
// or tool id is added.
auto delta = [](ProviderRecord& r) {
    r.turnId = "turn";
    r.role = MessageRole::Assistant;
    r.mode = RecordMode::Delta;
};

// The expected ids were computed apart from this code: clients and hosts of other builds have to find the same.
TEST(ItemIdentity, FollowsTheFirstRuleThatApplies)
{
    const std::string content(64, 'c');
    // Several records carry more identifiers than their rule needs, to show which one wins:
    // content before tool, request before tool, event before message.
    const struct {
        const char* name;
        ProviderRecord record;
        const char* id;
    } cases[] = {
        {"a message by its content",
         made(Message, delta, [&](auto& r) { r.contentId = content, r.messageId = "m", r.toolId = "t"; }),
         "44481291b51cb1ba49ac1304eb80dbf69acdcb557c8c5ff1a1851923818c4b83"},
        {"a question by its request",
         made(Question, [](auto& r) { r.turnId = "turn", r.requestId = "r1", r.toolId = "t"; }),
         "586de41dd6274c6cd0e6209b8b7179d8cff119851ebebce5a07421e5e7785723"},
        {"a tool call",
         made(ToolCall,
                [](auto& r) {
                    r.provider = AgentKind::Codex;
                    r.turnId = "turn", r.toolId = "t1", r.parentToolId = "parent";
                }),
         "01d115797d809594b95c75b67f11dc75759d29f0b03dec832b1b5304ce1896aa"},
        {"a tool result",
         made(ToolResult,
                [](auto& r) {
                    // The same identifiers as for the call above; only the kind differs, and the
                    // id has to differ with it.
                    r.provider = AgentKind::Codex;
                    r.turnId = "turn", r.toolId = "t1", r.parentToolId = "parent";
                }),
         "ce166557476ee29b01d913cb5d169152fc8d3093379a53928f550d533c18ba96"},
        {"the state of a turn", made(Turn, [](auto& r) { r.turnId = "turn", r.name = "korvo-turn-state"; }),
         "6d6b49897a5d7ab72f76ed5e1677fc2f5c61c7a1eed2869bb87cbaa783b6979c"},
        {"a turn", made(Turn, [](auto& r) { r.turnId = "turn", r.name = "korvo-turn-states"; }),
         "f4a5a6b469ed224fb2f3960e5dd5eb0479228e888098f43ad856883ecd4a4326"},
        {"a piece of a message", made(Message, delta),
         "be4617c5eb4365f40ee7146593373ab6a12fb9ce1c65d1a77c756905a4772f96"},
        {"a piece with message and block",
         made(Message, delta, [](auto& r) { r.messageId = "m1", r.blockIndex = 7; }),
         "5175414c9897fc938930979665592f8d7fd58af11fd958f97ef1200535226c1f"},
        {"a status by its place", made(Status), "79d20f50bbeac92e506e07568d93fee5b0c13285e259e54bac31e1359e1bb368"},
        {"a status by its event", made(Status, [](auto& r) { r.eventId = "e1", r.messageId = "m1"; }),
         "bf083d94d8bd73091ce8e05c98b05490aaf1d076dce847e6f5acf88fdbfbe331"},
    };
    for (const auto& each : cases) {
        // A new memo for each case, since a piece would otherwise continue the stream of an
        // earlier case. The position is 5, which the case with block index 7 must ignore.
        StreamMemo memo;
        EXPECT_EQ(conversationItemId(target, each.record, message, 5, memo).text(), each.id) << each.name;
    }
}

TEST(ItemIdentity, KeepsAStreamedMessageTogetherUntilSomethingComesBetween)
{
    StreamMemo memo;
    const ProviderRecord piece = made(Message, delta);
    const ItemId first = conversationItemId(target, piece, message, 0, memo);
    // Another message and position change nothing here, because the memo's link is used before
    // they are looked at.
    EXPECT_EQ(conversationItemId(target, piece, filledWith<MessageId>(9), 3, memo), first);

    EXPECT_NE(conversationItemId(target, made(Status), message, 4, memo), first);
    EXPECT_EQ(memo, StreamMemo());
    // The position has to differ from that of the first piece. With the same message and position
    // 0 the new item would hash the same parts and get the first id again.
    EXPECT_NE(conversationItemId(target, piece, message, 5, memo), first);
}

TEST(ItemIdentity, FindsTheCallOfAToolResult)
{
    StreamMemo memo;
    const auto tool = [](auto& r) { r.turnId = "turn", r.toolId = "t1"; };
    const ItemId call = conversationItemId(target, made(ToolCall, tool), message, 0, memo);
    // The provider and parent tool are hashed too, and agree here because both records leave them
    // at their defaults.
    EXPECT_EQ(toolCallItemId(target, made(ToolResult, tool)), call);
}

TEST(ItemIdentity, MakesTheKeyOfACodexItem)
{
    // The record names no turn, so the "turn" passed below is hashed in its place. The absent
    // native turn still adds its empty part.
    const ProviderRecord command = made(Command, [](auto& r) { r.toolId = "t1", r.nativeThread = "thread"; });
    EXPECT_EQ(codexItemKey(target.session, target.incarnation, command, "turn"),
              "codex-item/v1/189eae178ce52f5a48738addb8113cc157360b3f54cf59621235ca2a3af0e21d");
    // The empty part in the middle counts as well: it adds eight zero bytes of length and no text.
    EXPECT_EQ(hexText(lengthPrefixedDigest({"a", "", "bc"})),
              "fb9abcb07180be92066c09ce253c0a060e4634fe3accf064b556d89a691c8e5f");
}

} // namespace
} // namespace korvo::core
