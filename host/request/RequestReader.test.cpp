/*
 * Pins which request texts are read, with what values, and which are refused with what error. Most
 * tests build a request with `requestOf` and hand it to `refusal`, where an empty name stands for
 * a request that was read. Tests that look into a record keep the arena alive, and the payload too
 * where a checked text may lie in it. The last test passes the error of `parseHostRequest` on to
 * `answerUnreadable`, in the same arena, and compares the reply to the letter.
 */
#include "host/request/RequestReader.h"

#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// The name of the error, or nothing for a request that is read.
std::string_view refusal(std::string_view request)
{
    // The record dies with this arena on return, so only the error's name is handed out.
    Arena arena;
    const auto read = parseHostRequest(request, arena);
    return read ? "" : errorName(read.error());
}

// A request of this method, with more members.
std::string requestOf(std::string_view method, std::string_view members)
{
    // Doubled braces are single ones to fmt. The comma comes only with members: `hello` without
    // any gives `{"id":"r-1_A","op":"hello"}`.
    return fmt::format(R"({{"id":"r-1_A","op":"{}"{}{}}})", method, members.empty() ? "" : ",", members);
}

TEST(RequestReader, WhatTheSchemaLeavesOpenIsStrictToo)
{
    const struct {
        std::string_view members;
        std::string_view error;
    } cases[] = {
        {R"("http":{"method":"get","path":"/"})", "InvalidEnumTag"},
        {R"("http":{"method":0,"path":"/"})", "UnexpectedToken"},
        {R"("http":{"method":"GET","path":[47]})", "UnexpectedToken"},
        {R"("http":{"method":"GET"})", "MissingField"},
        {R"("http":{"method":"GET","path":"/","body_length":"1"})", "UnexpectedToken"},
        {R"("http":{"method":"GET","path":"/","body_length":1e2})", "UnexpectedToken"},
        {R"("http":{"method":"GET","path":"/","body_length":-1})", "UnexpectedToken"},
        {R"("http":{"method":"GET","path":"/","body_length":4294967296})", "Overflow"},
        {R"("http":{"method":"GET","path":"/","headers":[{"name":"a"}]})", "MissingField"},
        {R"("http":{"method":"GET","path":"/","headers":null})", "UnexpectedToken"},
        {R"("arguments":[[104]])", "UnexpectedToken"},
        {R"("provider":6)", "InvalidEnumTag"},
        {R"("provider":"Codex")", "InvalidEnumTag"},
        {R"("\u0072ows":1,"rows":1)", "DuplicateField"},
        {R"("name":"\ud83d")", "SyntaxError"},
        {R"("name":[256])", "Overflow"},
    };
    for (const auto& [members, error] : cases)
        EXPECT_EQ(refusal(requestOf("preview.fetch", members)), error) << members;

    std::string header = R"({"name":"a","value":"b"})";
    std::string headers = header;
    // The list starts with one header and the loop adds 127, which makes 128, the most that is
    // read. The last check of this test appends one more and gets `ValueTooLong`.
    for (int count = 1; count < 128; ++count)
        headers += "," + header;
    const auto with = [](const std::string& list) {
        return requestOf("preview.fetch", R"("http":{"method":"GET","path":"/","headers":[)" + list + "]}");
    };
    Arena arena;
    // Kept in a variable because texts of the record may point into the payload.
    const std::string most = with(headers);
    const auto request = parseHostRequest(most, arena);
    ASSERT_TRUE(request);
    EXPECT_EQ((*request)->http->headers.size(), 128u);
    EXPECT_EQ(refusal(with(headers + "," + header)), "ValueTooLong");
}

// A nested record that is sent in part gets the rest from its own defaults. Here `terminal_frames`
// brings only a `min` of 5 and keeps the default 1 as its other end, so the reader passes on a
// range of 5 to 1 without judging it.
TEST(RequestReader, NestedRecordsHaveTheirOwnDefaults)
{
    Arena arena;
    // The payload is a temporary that is gone after this statement. The checks below therefore
    // touch only numbers, flags and `until`, a default that the payload never held; to check
    // `topic`, the payload would have to be kept in a variable.
    const auto request = parseHostRequest(
        requestOf("hello", R"("compatibility":{"terminal_frames":{"min":5}},"push":{"topic":"t","apns_token":"a",)"
                           R"("environment":1},"token_query":{},"account_configuration":{"expected_revision":1,)"
                           R"("accounts":[{"id":"a","adapter":"b","label":"c"}],"pools":[]})"),
        arena);
    ASSERT_TRUE(request);
    EXPECT_EQ((*request)->compatibility->protocol, VersionRange(1, 1));
    EXPECT_EQ((*request)->compatibility->terminalFrames, VersionRange(5, 1));
    EXPECT_EQ((*request)->push->preferences, 15);
    EXPECT_EQ((*request)->push->environment, PushEnvironment::Production);
    EXPECT_EQ((*request)->tokenQuery->until, "9999-12-31");
    EXPECT_TRUE((*request)->accountConfiguration->accounts.front().exclusiveCredentials);
}

// The wider choice of providers depends on the method: `claude-nightly` is read for
// `host.provider` and is an `InvalidEnumTag` for `session.start`. The last check shows that
// nothing else gets laxer with it, as a wrong `rows` is still refused.
TEST(RequestReader, OnlyTheProviderQueryNamesInstallations)
{
    Arena arena;
    const std::string query = requestOf("host.provider", R"("provider":"claude-nightly")");
    const auto request = parseHostRequest(query, arena);
    ASSERT_TRUE(request);
    EXPECT_EQ((*request)->provider.id, "claude-nightly");
    EXPECT_EQ(refusal(requestOf("session.start", R"("provider":"claude-nightly")")), "InvalidEnumTag");
    EXPECT_EQ(refusal(requestOf("host.provider", R"("provider":"claude-nightly","rows":-1)")), "Overflow");
}

TEST(RequestReader, SomeMembersBelongToSomeMethods)
{
    // A slash and 4095 letters make a path of 4096 bytes, which must still be taken. The table
    // only views this string, so it has to be declared before it and live as long.
    const std::string longest = R"("adopt_from":"/)" + std::string(4095, 'a') + "\"";
    // Mostly the presence of a member counts and not its value: `"veto_only":false` is refused for
    // `session.approve`, and an empty `gateway_item` for `hello`. `binary` is the exception, since
    // `false` passes with `hello`. Some members open the way for others: `session.start` takes a
    // `session` only beside `fleet_origin`, and `agent.a2a` a `provider` only beside `fleet_host`.
    // A path in `adopt_from` must start with a slash, hold no zero character and come without
    // `device_code`.
    const struct {
        std::string_view member;
        std::vector<std::string_view> taken;
        std::vector<std::string_view> refused;
    } cases[] = {
        {R"("adopt_from":"/a")", {"host.accounts.login"}, {"host.accounts.code", "hello"}},
        {longest, {"host.accounts.login"}, {}},
        {R"("adopt_from":"a")", {}, {"host.accounts.login"}},
        {R"("adopt_from":"")", {}, {"host.accounts.login"}},
        {R"("adopt_from":"/\u0000")", {}, {"host.accounts.login"}},
        {R"("adopt_from":"/a","device_code":false)", {}, {"host.accounts.login"}},
        {R"("veto_only":false)", {"session.deny"}, {"session.approve"}},
        {R"("fleet_host":"h")", {"agent.a2a"}, {"session.start"}},
        {R"("fleet_origin":{"host":"","session":"","incarnation":""})",
         {"session.start", "fleet.task", "session.status"},
         {"session.list"}},
        {R"("provider":"grok")", {"session.start"}, {"session.resume", "agent.a2a"}},
        {R"("provider":"grok","fleet_host":"h")", {"agent.a2a"}, {}},
        {R"("gateway_days":1)", {"gateway.issue", "gateway.list", "gateway.revoke", "gateway.decide"}, {"hello"}},
        {R"("gateway_address":"")", {"gateway.issue"}, {"hello"}},
        {R"("gateway_item":"")", {"gateway.issue"}, {"hello"}},
        {R"("gateway_decision":"approve")", {"gateway.decide"}, {"hello"}},
        {R"("session":"")",
         {"gateway.issue", "contact.approve", "contact.trust", "contact.ask", "home.show", "home.set"},
         {"gateway.list", "session.start"}},
        {R"("session":"","fleet_origin":{"host":"","session":"","incarnation":""})", {"session.start"}, {}},
        {R"("role_name":"")", {"home.set", "home.show"}, {"session.start"}},
        {R"("description":"")", {"home.set"}, {"card.set"}},
        {R"("instructions":"")", {"home.set"}, {"card.set"}},
        {R"("memory":"")", {"home.set"}, {"card.set"}},
        {R"("append_memory":"")", {"home.set"}, {"card.set"}},
        {R"("resume_provider":"codex")", {"session.resume"}, {"session.start"}},
        {R"("login_attempt":"a-_Z9")", {"host.accounts.code", "host.accounts.cancel"}, {"host.accounts.login"}},
        {R"("login_attempt":"a b")", {}, {"host.accounts.code"}},
        {R"("login_attempt":"")", {}, {"host.accounts.code"}},
        {R"("watch_priority":"active")", {"terminal.watch"}, {"terminal.unwatch"}},
        {R"("binary":true)", {"terminal.history"}, {"hello"}},
        {R"("binary":false)", {"hello"}, {}},
        {R"("shown":"")", {"session.answer", "session.approve", "session.deny"}, {"session.message"}},
        {R"("surface":"outside")", {"session.answer", "session.approve", "session.deny"}, {"session.message"}},
    };
    for (const auto& [member, taken, refused] : cases) {
        for (const std::string_view method : taken)
            EXPECT_EQ(refusal(requestOf(method, member)), "") << method << " " << member;
        for (const std::string_view method : refused)
            EXPECT_EQ(refusal(requestOf(method, member)), "InvalidRequest") << method << " " << member;
    }
}

// What a client gets that sends something else than a request.
TEST(RequestReader, UnreadableRequestsGetTheirAnswers)
{
    // The answer for whatever can't be tied to a request: the id stays null even where the payload
    // has a readable one.
    constexpr std::string_view nothing = R"({"id":null,"ok":false,"error":"InvalidRequest"})";
    const auto gateway = [](std::string_view field) {
        return fmt::format(R"({{"id":"g","ok":false,"error":"InvalidRequest","not_dispatched":true,)"
                           R"("detail":{{"field":"{}"}}}})",
                           field);
    };
    // An unknown method is named only when the rest can be relied on: with two ids, a method name
    // of 65 letters or broken text behind it, the answer is `nothing`. The id is the one of the
    // outermost object, so the 7 inside `x` is passed over, and members may come in any order.
    // Half of the largest size keeps the bracket payloads within the limit on length, so that it
    // is their nesting or missing end that is refused.
    const std::pair<std::string, std::string> cases[] = {
        {"", std::string(nothing)},
        {"[]", std::string(nothing)},
        {R"({"id":"a","op":"hello"}{})", std::string(nothing)},
        {R"({"id":"a b","op":"hello"})", std::string(nothing)},
        {R"({"id":")" + std::string(65, 'a') + R"(","op":"hello"})", std::string(nothing)},
        {R"({"id":"a","op":"hello","rows":-1})", std::string(nothing)},
        {R"({"id":"a","op":"hello","Rows":1})", std::string(nothing)},
        {R"({"id":"a","op":53,"rows":-1})", std::string(nothing)},
        {R"({"id":"a","op":"53","rows":-1})", std::string(nothing)},
        {R"({"id":"a","id":"b","op":"nosuch"})", std::string(nothing)},
        {R"({"id":"a","op":""})", std::string(nothing)},
        {R"({"id":"a","op":")" + std::string(65, 'a') + R"("})", std::string(nothing)},
        {std::string(largestRequest / 2, '['), std::string(nothing)},
        {R"({"id":"a","op":"nosuch","x":)" + std::string(largestRequest / 2, '['), std::string(nothing)},
        {R"({"x":[{"id":7}],"op":"hello ","id":"a"})",
         R"({"id":"a","ok":false,"error":"UnknownOperation","not_dispatched":true,"detail":{"method":"hello "}})"},
        {R"({"id":"g","op":"gateway.issue","gateway_days":70000})", gateway("gateway_days")},
        {R"({"id":"g","op":"gateway.issue","veto_only":true})", gateway("veto_only")},
        {R"({"id":"g","op":"gateway.issue","nosuch":true})", gateway("nosuch")},
    };
    for (const auto& [request, answer] : cases) {
        Arena arena;
        const auto read = parseHostRequest(request, arena);
        ASSERT_FALSE(read) << request;
        // The reply may lie in the arena, so it is compared while that lives. The message is cut
        // to 80 bytes because some payloads are half as long as the largest request.
        EXPECT_EQ(answerUnreadable(request, read.error(), arena)->reply, answer) << request.substr(0, 80);
    }
    Arena arena;
    // This payload is a good request. The reply follows the error that is handed in and doesn't
    // judge the payload anew, and it names no id.
    EXPECT_EQ(answerUnreadable(R"({"id":"a","op":"hello"})", Error::OutOfMemory, arena)->reply,
              R"({"id":null,"ok":false,"error":"OutOfMemory"})");
    // The text in `data` alone has the largest size, so with the members around it the request is
    // over the limit.
    EXPECT_EQ(refusal(requestOf("hello", "\"data\":\"" + std::string(largestRequest, 'a') + "\"")), "InvalidRequest");
}

} // namespace
} // namespace korvo::host
