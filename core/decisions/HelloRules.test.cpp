/*
 * Tests the hello exchange through its two C functions. One helper asks for a request and cuts the
 * text to the length reported; another validates a reply with fresh scratch memory. Replies come
 * from a builder that changes one member at a time, so a failing row points to the rule for that
 * member.
 */
#include "base/Bytes.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

// 600 bytes are enough for the longest request: 119 fixed bytes, plus 64 identifier bytes that
// JSON escapes to six characters each, make 503.
korvo_status request(std::string_view id, std::string& text, std::size_t capacity = 600)
{
    text.resize(capacity);
    std::size_t written = 0;
    const korvo_status status = korvo_hello_request(asBytes(id).data(), id.size(),
                                                    reinterpret_cast<Byte*>(text.data()), capacity, &written);
    text.resize(written);
    return status;
}

korvo_status validate(std::string_view reply, std::size_t scratchLength = 131'072)
{
    ByteVector scratch(scratchLength);
    return korvo_hello_validate(asBytes(reply).data(), reply.size(), scratch.data(), scratch.size());
}

TEST(Hello, AsksForTheVersionsOfThisClient)
{
    constexpr std::string_view expected =
        R"({"id":"abc","op":"hello","compatibility":{"protocol":{"min":1,"max":1},)"
        R"("terminal_frames":{"min":4,"max":6},"required":[]}})";
    std::string text;
    EXPECT_EQ(request("abc", text), 0u);
    EXPECT_EQ(text, expected);
    // The request for "abc" has 122 bytes: that capacity is enough, and 121 isn't.
    EXPECT_EQ(request("abc", text, expected.size()), 0u);
    EXPECT_EQ(request("abc", text, expected.size() - 1), KORVO_TOO_SHORT);

    EXPECT_EQ(request("a\"\\b", text), 0u);
    EXPECT_THAT(text, testing::StartsWith(R"({"id":"a\"\\b",)"));
    EXPECT_EQ(request(std::string(64, '\x01'), text), 0u);
    EXPECT_EQ(request(std::string(65, 'a'), text), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(request("", text), KORVO_INVALID_ARGUMENT);
    // These two bytes are an overlong form of the zero character, which UTF-8 forbids.
    EXPECT_EQ(request("\xC0\x80", text), KORVO_INVALID_ARGUMENT);
}

// What a host answers, with one member replaced or, with an empty value, left out.
std::string replyWith(std::string_view name = "", std::string_view value = "")
{
    std::string members;
    for (const auto& [key, usual] : {std::pair<std::string_view, std::string_view>{"protocol", "1"},
                                     {"encoding", "\"json_control_binary_terminal\""},
                                     {"terminal_frame_version", "6"},
                                     {"envelope_version", "1"},
                                     {"max_request_bytes", "2097152"}}) {
        // The value goes in as raw JSON, so a string has to bring its own quotes: "\"xml\""
        // becomes a string, while "1" becomes a number and tests the wrong type for `encoding`.
        const std::string_view chosen = key == name ? value : usual;
        if (!chosen.empty())
            members += fmt::format("{}\"{}\":{}", members.empty() ? "" : ",", key, chosen);
    }
    return R"({"ok":true,"negotiated":{)" + members + "}}";
}

TEST(Hello, JudgesTheHostsReply)
{
    // The statuses are 20 for an incompatible host, 11 for a malformed reply and 1 for an invalid
    // argument. The last two rows show the border between them: 32,768 spaces are still parsed and
    // found malformed, one more is refused for its length. Where a member has a range, the rows
    // try values at its edge and just outside, such as 4 and 3 or 2097153.
    const struct {
        std::string reply;
        korvo_status status;
    } cases[] = {
        {"{}", 0},
        {R"({"protocol":null,"negotiated":null})", 0},
        {R"({"protocol":1})", 0},
        {R"({"protocol":2})", 20},
        {R"({"protocol":1.0})", 20},
        {R"({"protocol":2,"negotiated":3})", 20},
        {R"({"negotiated":3})", 11},
        {replyWith(), 0},
        {replyWith("protocol"), 11},
        {replyWith("protocol", "2"), 20},
        {replyWith("encoding"), 11},
        {replyWith("encoding", "1"), 11},
        {replyWith("encoding", "\"xml\""), 20},
        {replyWith("terminal_frame_version"), 11},
        {replyWith("terminal_frame_version", "4"), 0},
        {replyWith("terminal_frame_version", "3"), 20},
        {replyWith("terminal_frame_version", "7"), 20},
        {replyWith("envelope_version"), 11},
        {replyWith("envelope_version", "2"), 20},
        {replyWith("max_request_bytes"), 11},
        {replyWith("max_request_bytes", "0"), 11},
        {replyWith("max_request_bytes", "2097153"), 11},
        {replyWith("max_request_bytes", "\"1\""), 11},
        {"[]", 11},
        {"1", 11},
        {"", 11},
        {"{", 11},
        {R"({"a":1,"a":1})", 11},
        {std::string(32'768, ' '), 11},
        {std::string(32'769, ' '), 1},
    };
    // The message is cut to 200 bytes, or the longest rows would fill the log with spaces.
    for (const auto& each : cases)
        EXPECT_EQ(validate(each.reply), each.status) << each.reply.substr(0, 200);
    // The same reply passes with the usual scratch memory, so the status comes from the 64 bytes
    // alone.
    EXPECT_EQ(validate(replyWith(), 64), KORVO_MALFORMED) << "too little scratch memory";
    // A null reply that claims one byte is refused by the memory check, before parsing.
    EXPECT_EQ(korvo_hello_validate(nullptr, 1, nullptr, 0), KORVO_INVALID_ARGUMENT);
    // The reply is the first two bytes of the scratch memory. As "{}" is accepted elsewhere, the
    // overlap is the reason for the refusal.
    std::array<Byte, 64> shared{'{', '}'};
    EXPECT_EQ(korvo_hello_validate(shared.data(), 2, shared.data(), 64), KORVO_INVALID_ARGUMENT);
}

} // namespace
} // namespace korvo::core
