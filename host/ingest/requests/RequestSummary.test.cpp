/*
 * Two tables drive these tests, one for the cleaning and cutting of a text and one for the choice
 * of what a request is summed up by. Every row names its input, since a failure prints it.
 */
#include "host/ingest/requests/RequestSummary.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(RequestSummary, ShowsATextOnOneLine)
{
    // The string with a null byte needs its length, or it would end there. 160 letters fit
    // exactly, but blanks after them still cause a cut, because the unread rest is counted in raw
    // bytes. After 156 letters the first "é" would end at byte 158, which leaves no room for three
    // more, so it is dropped whole and the result has 159 bytes.
    const std::pair<std::string, std::string> cases[] = {
        {"  a \n b  ", "a b"},
        {"a\u00a0\u200b \u202eb\x01", "a b"},
        {std::string("a\0b", 3), "ab"},
        {std::string(160, 'a'), std::string(160, 'a')},
        {std::string(160, 'a') + "  \n", std::string(157, 'a') + "…"},
        {std::string(200, 'a'), std::string(157, 'a') + "…"},
        {std::string(156, 'a') + "éééé", std::string(156, 'a') + "…"},
        {"\xff", ""},
        {"", ""},
    };
    for (const auto& [text, summary] : cases)
        EXPECT_EQ(summarizeText(text), summary) << text;
}

TEST(RequestSummary, TellsARequestsPoint)
{
    using enum ProviderRecordKind;
    // The 3 among the words of the command is skipped. A question without a form falls back to the
    // text, and a status uses the text even though its data has a command.
    const struct {
        ProviderRecordKind kind;
        std::string_view name;
        std::string_view data;
        std::string_view summary;
    } cases[] = {
        {Approval, "Bash", R"({"command":"ls  -la"})", "ls -la"},
        {Approval, "x", R"({"command":["git",3,"push"]})", "git push"},
        {Approval, "x", R"({"toolCall":{"rawInput":{"cmd":"make"}}})", "make"},
        {Approval, "Edit", R"({"file_path":"/a/b"})", "Edit /a/b"},
        {Approval, "Think", "{}", "Think"},
        {Question, "AskUserQuestion", R"({"questions":[{"question":"Which?"},{"question":"Why?"}]})", "Which?"},
        {Question, "AskUserQuestion", "{}", "the text"},
        {Status, "x", R"({"command":"ls"})", "the text"},
    };
    for (const auto& [kind, name, data, summary] : cases) {
        Arena arena;
        const ProviderRecord record{.provider = AgentKind::Claude, .kind = kind, .name = name, .text = "the text"};
        EXPECT_EQ(summarizeRequest(record, json::parse(data, arena).value()), summary) << data;
    }
}

} // namespace
} // namespace korvo::host
