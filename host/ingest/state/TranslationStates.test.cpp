/*
 * Checks that translator states survive the way through the stored text, that the text keeps its
 * form, and which looser or damaged texts are read or refused. The helpers build a well-filled
 * state for Claude, Codex and OpenCode. Many of their values differ from the defaults, so that a
 * field lost on the way shows up when the states are compared.
 */
#include "host/ingest/state/TranslationStates.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using namespace std::string_view_literals;

std::string textOf(const TranslationState& state)
{
    return std::string(encodeTranslationState(state).text());
}

claude::StreamState midTool()
{
    claude::StreamState state{.phase = claude::StreamPhase::Block,
                              .answerSeen = true,
                              .failureNotice = ProviderNotice{.reason = ProviderLimitReason::RateLimit, .resetsAt = 7},
                              .message = InlineText<256>("msg_1"),
                              .nextIndex = 3};
    state.block = {.kind = claude::BlockType::ToolUse,
                   .recordKind = ProviderRecordKind::Command,
                   .index = 2,
                   .tool = InlineText<256>("toolu_1"),
                   .name = InlineText<256>("Bash"),
                   .needsCompletion = true};
    // An a is 97 as a number, which HaveAFixedForm looks for in the text.
    state.block.key.fill('a');
    return state;
}

codex::State midTurn()
{
    using codex::ShortId;
    codex::State state{.prompts = 18, .tick = 7, .spawning = {}};
    state.own = {.stage = codex::TurnStage::Active, .command = ShortId("c-18"), .turn = ShortId("t-18")};
    // A byte above 127, negative where char is signed; it has to be stored as 254 and come back
    // the same.
    state.own.started.fill('\xfe');
    for (int turn = 2; turn < 18; ++turn) // the ring has come round once
        state.own.ended.push_back({.turn = ShortId(fmt::format("t-{}", turn))});
    // The two children complement each other: the first has a prompt and a root, the second has
    // neither but sets `ended`, `seen` and isHidden.
    state.agents = {{.thread = ShortId("h1"), .tool = ShortId("call"), .turn = ShortId("x"), .root = 9, .prompt = 18},
                    {.thread = ShortId("h2"), .tool = ShortId("h2"), .ended = {0, 3, 5}, .seen = 7, .isHidden = true}};
    state.cursor = 2;
    state.foreign = {ShortId("f")};
    // The largest number must not lose digits in JSON. The smallest here is 1, because 0 marks an
    // unused place.
    state.unknown = {1, UINT64_MAX};
    return state;
}

opencode::State withTask()
{
    using opencode::keyOf;
    // One task leaves isTold at its default and the other sets it, so both values make the trip.
    return {.ids = {{keyOf("m"), opencode::KnownAs::Assistant, 1}, {keyOf("m", "p"), opencode::KnownAs::Message, 2}},
            .clock = 2,
            .agents = {{.session = keyOf("s2"), .prompt = 3}, {.session = keyOf("s3"), .isHidden = true, .seen = 9}},
            .tick = 9,
            .tasks = {{keyOf("c1")}, {keyOf("c2"), true}},
            .endedTasks = {keyOf("c0")},
            .foreign = {keyOf("f")},
            .prompts = 3};
}

TEST(TranslationStates, ComeBackAsTheyWere)
{
    // Each kind is tried filled and fresh, except AcpState, which has nothing to fill.
    for (const TranslationState& state : {TranslationState(midTool()), TranslationState(claude::StreamState()),
                                          TranslationState(AcpState()), TranslationState(codex::State()),
                                          TranslationState(midTurn()), TranslationState(opencode::State()),
                                          TranslationState(withTask())})
        EXPECT_EQ(decodeTranslationState(textOf(state)).value(), state);
}

TEST(TranslationStates, HaveAFixedForm)
{
    EXPECT_EQ(textOf(AcpState()), R"({"acp":{}})");
    const std::string text = textOf(midTool());
    // 109 and 115 are the m and s of msg_1. The unset retry_delay_ms is there as null, whereas
    // absent agents leave no key.
    EXPECT_TRUE(text.starts_with(R"({"claude":{"phase":"block","answer_seen":true,"failure_notice":{"reason":"rate_limit",)"
                                 R"("recovery":"unknown","resets_at":7,"retry_delay_ms":null},"message":{"bytes":[109,115,)"))
        << text;
    EXPECT_NE(text.find(R"("key":[97,97,97)"), std::string::npos) << text;
}

TEST(TranslationStates, AreReadAsEarlierHostsWroteThem)
{
    EXPECT_EQ(decodeTranslationState(R"({"claude":{}})").value(), TranslationState(claude::StreamState()));
    EXPECT_EQ(decodeTranslationState(R"({"codex":{}})").value(), TranslationState(codex::State()));
    // The number 2 has to stay Block, so the enumerators' numbers are part of the stored form.
    EXPECT_EQ(decodeTranslationState(R"({"claude":{"phase":2,"next_index":"7"}})").value(),
              TranslationState(claude::StreamState{.phase = claude::StreamPhase::Block, .nextIndex = 7}));
    // A retired_next of 16 isn't below the ring's size, 4294967296 is one more than 32 bits hold,
    // and "short" has 5 bytes where the key takes 64. Others name no agent or two, or have more
    // text after the object.
    for (const std::string_view text :
         {""sv, "{}"sv, R"({"acp":null})"sv, R"({"acp":{"a":1}})"sv, R"({"acp":{},"claude":{}})"sv,
          R"({"codex":{"owned":{"retired_next":16}}})"sv, R"({"claude":{"phase":3}})"sv,
          R"({"claude":{"next_index":4294967296}})"sv, R"({"claude":{"failure_notice":{}}})"sv, R"({"acp":{}} 1)"sv,
          R"({"claude":{"block":{"key":"short"}}})"sv})
        EXPECT_EQ(decodeTranslationState(text).error(), Error::CorruptStorage) << text;
}

} // namespace
} // namespace korvo::host
