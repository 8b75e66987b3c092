#include "host/provider/AgentProtocol.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

std::string reply(AgentKind agent, std::string_view id, std::string_view payload, bool allow,
                  std::string_view text = "")
{
    Arena arena;
    const auto built = protocolOf(agent).reply(
        "/home/me/a b", id, {.text = text, .payload = json::parse(payload, arena).value(), .allow = allow});
    return built ? *built : std::string(errorName(built.error()));
}

constexpr bool approve = true;
constexpr bool refuse = false;

struct ReplyCase {
    std::string id;
    std::string payload;
    bool allow;
    std::string text;
    std::string reply;
};

void expectReplies(AgentKind agent, std::span<const ReplyCase> cases)
{
    for (const ReplyCase& each : cases)
        EXPECT_EQ(reply(agent, each.id, each.payload, each.allow, each.text), each.reply) << each.id << each.payload;
}

TEST(RequestReplies, AnswerClaudeCode)
{
    const auto answer = [](std::string_view response) {
        return R"({"type":"control_response","response":{"subtype":"success","request_id":"r","response":)" +
               std::string(response) + "}}\n";
    };
    const ReplyCase cases[] = {
        {"r", R"({"b":1, "a":[1.50]})", approve, "",
         answer(R"({"behavior":"allow","updatedInput":{"b":1,"a":[1.50]}})")},
        {"r", "{}", refuse, "", answer(R"({"behavior":"deny","message":"Denied by the user."})")},
        {"r", "null", refuse, "no \"x\"", answer(R"({"behavior":"deny","message":"no \"x\""})")},
        {"r", "[]", approve, "", "InvalidToolInput"},
        {"", "{}", refuse, "", "InvalidIdentifier"},
        {std::string(257, 'r'), "{}", refuse, "", "InvalidIdentifier"},
        {"\xff", "{}", refuse, "", "InvalidIdentifier"},
        {"r", fmt::format(R"({{"a":"{}"}})", std::string(1'048'576, 'a')), approve, "", "ResponseTooLarge"},
    };
    expectReplies(AgentKind::Claude, cases);
}

TEST(RequestReplies, ChooseAmongTheOptionsOfAcpAgents)
{
    const std::string options = R"({"options":[{"kind":"allow_always","optionId":"all"},)"
                                R"({"kind":"allow_once","optionId":"yes"},{"kind":"allow_once","optionId":"other"},)"
                                R"({"kind":"reject_once","optionId":"no"}]})";
    const std::string onlyAlways = R"({"options":[{"kind":"allow_always","optionId":"all"}]})";
    const std::string longId(256, 'i');
    const auto answer = [](std::string_view id, std::string_view result) {
        return fmt::format("{{\"jsonrpc\":\"2.0\",\"id\":{},\"result\":{}}}\n", id, result);
    };
    const ReplyCase cases[] = {
        {"n:-5", options, approve, "", answer("-5", R"({"outcome":{"outcome":"selected","optionId":"yes"}})")},
        {"s:5", options, refuse, "", answer(R"("5")", R"({"outcome":{"outcome":"selected","optionId":"no"}})")},
        {"s:" + longId, options, refuse, "why",
         answer('"' + longId + '"', R"({"outcome":{"outcome":"selected","optionId":"no"},)"
                                    R"("_meta":{"sh.quib.korvo/denialReason":"why"}})")},
        {"n:1", onlyAlways, refuse, "", answer("1", R"({"outcome":{"outcome":"cancelled"}})")},
        {"n:1", onlyAlways, approve, "", "InvalidPermissionOptions"},
        {"n:1", R"({"options":{}})", refuse, "", "InvalidPermissionOptions"},
        {"n:1", "{}", refuse, "", "MissingProviderField"},
        {"n:1", R"({"options":[1]})", refuse, "", "InvalidProviderMessage"},
        {"n:1", R"({"options":[{"kind":1}]})", refuse, "", "InvalidProviderField"},
        {"n:1", R"({"options":[{"kind":"allow_once","optionId":""}]})", approve, "", "InvalidIdentifier"},
        {"s:" + longId + "i", options, approve, "", "InvalidIdentifier"},
        {"n:1x", options, approve, "", "InvalidIdentifier"},
        {"n:", options, approve, "", "InvalidIdentifier"},
        {"n:9223372036854775808", options, approve, "", "InvalidIdentifier"},
        {"7", options, approve, "", "InvalidIdentifier"},
    };
    expectReplies(AgentKind::Acp, cases);
}

TEST(RequestReplies, AnswerCodex)
{
    const ReplyCase cases[] = {
        {"n:3", R"({"command":"ls"})", approve, "", R"({"id":3,"result":{"decision":"accept"}})" "\n"},
        {"s:x", "null", refuse, "why", R"({"id":"x","result":{"decision":"decline"}})" "\n"},
        {"n:3", R"({"korvoQuestionMode":"tool","answers":{"q2":"b","q1":"a"}})", approve, "",
         R"({"id":3,"result":{"answers":{"q2":{"answers":["b"]},"q1":{"answers":["a"]}}}})" "\n"},
        {"n:3", R"({"korvoQuestionMode":"tool"})", refuse, "", R"({"id":3,"result":{"answers":{}}})" "\n"},
        {"n:3", R"({"korvoQuestionMode":"tool"})", approve, "", "MissingProviderField"},
        {"n:3", R"({"korvoQuestionMode":"tool","answers":[]})", approve, "", "InvalidInput"},
        {"n:3", R"({"korvoQuestionMode":"tool","answers":{"q":["a"]}})", approve, "", "InvalidProviderField"},
        {"n:3", R"({"korvoQuestionMode":"followup"})", approve, "", "InvalidProviderQuestion"},
        {"n:3", R"({"korvoQuestionMode":"later"})", approve, "", "UnsupportedProviderVariant"},
        {"n:3", R"({"korvoQuestionMode":1})", approve, "", "InvalidProviderField"},
    };
    expectReplies(AgentKind::Codex, cases);
}

TEST(RequestReplies, AnswerOpenCodeOverHttp)
{
    const auto request = [](std::string_view path, std::string_view id, std::string_view body) {
        return fmt::format("POST {}?directory=%2Fhome%2Fme%2Fa%20b HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n"
                           "Accept: application/json\r\nX-Korvo-Request: {}\r\n{}Content-Length: {}\r\n\r\n{}",
                           path, id, body.empty() ? "" : "Content-Type: application/json\r\n", body.size(), body);
    };
    const std::string questions = R"({"korvoOpenCodeQuestion":true,"questions":[{"id":"a"},{"id":"b"}],"answers":)";
    const ReplyCase cases[] = {
        {"s:per_1-a", "{}", approve, "", request("/permission/per_1-a/reply", "s:per_1-a", R"({"reply":"once"})")},
        {"s:p", "{}", refuse, "", request("/permission/p/reply", "s:p", R"({"reply":"reject"})")},
        {"s:p", "{}", refuse, "no", request("/permission/p/reply", "s:p", R"({"reply":"reject","message":"no"})")},
        {"s:q", questions + R"({"b":["2"],"a":["1","x"]}})", approve, "",
         request("/question/q/reply", "s:q", R"({"answers":[["1","x"],["2"]]})")},
        {"s:q", questions + "{}}", refuse, "no", request("/question/q/reject", "s:q", "")},
        {"s:q", questions + R"({"a":["1"]}})", approve, "", "IncompleteAnswers"},
        {"s:q", questions + R"({"a":["1"],"c":["2"]}})", approve, "", "MissingProviderField"},
        {"s:q", questions + R"({"a":["1"],"b":2}})", approve, "", "InvalidInput"},
        {"s:../p", "{}", approve, "", "InvalidIdentifier"},
        {"n:7", "{}", approve, "", "InvalidIdentifier"},
        {"s:" + std::string(255, 'p'), "{}", approve, "", "InvalidIdentifier"},
    };
    expectReplies(AgentKind::OpenCode, cases);
}

TEST(RequestReplies, AreNeverWrittenToATerminal)
{
    EXPECT_EQ(reply(AgentKind::Terminal, "s:1", "{}", refuse), "UnsupportedProvider");
}

} // namespace
} // namespace korvo::host
