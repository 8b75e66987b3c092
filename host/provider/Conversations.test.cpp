#include "core/testing/RecordEvents.h"
#include "core/testing/TestProjection.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/testing/TranslatedSession.h"

#include <filesystem>
#include <fstream>

// What agents wrote, and what it has to become: the files in testing/conversations. Behind "< " stands the agent's
// line, under it what the translator makes of it (nothing, records, a refusal, an error's name), then a blank line.
// Lines with "#" say what it's about, and behind "> " stands what the host said: to Codex only the id of a prompt, for
// its turns follow the host's. Each file is one session.
namespace korvo::host {
namespace {

testing::TranslatedSession sessionNamed(const std::string& name)
{
    testing::TranslatedSession session(protocolOf(*valueNamed<AgentKind>(name.substr(0, name.find('-')))).newState());
    if (name.contains("newer"))
        session.screen();
    return session;
}

std::string expectedUnder(std::ifstream& conversation)
{
    std::string expected;
    for (std::string line; std::getline(conversation, line) && !line.empty();)
        expected += (expected.empty() ? "" : "\n") + line;
    return expected;
}

constexpr std::string_view folder = "host/provider/testing/conversations";

TEST(Conversations, BecomeRecords)
{
    std::size_t lines = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string name = entry.path().stem();
        testing::TranslatedSession session = sessionNamed(name);
        std::ifstream conversation(entry.path());
        for (std::string line; std::getline(conversation, line);) {
            if (line.starts_with("> ") && name.starts_with("codex"))
                session.prompt(line.substr(2));
            if (!line.starts_with("< "))
                continue;
            ++lines;
            EXPECT_EQ(session(line.substr(2)), expectedUnder(conversation)) << name << ": " << line;
        }
    }
    EXPECT_GT(lines, 100u);
}

// What is streamed and then comes whole is one thing to people, with one text.
TEST(Conversations, ShowEachBlockAndToolOnce)
{
    testing::TranslatedSession session = sessionNamed("claude");
    std::ifstream conversation(fmt::format("{}/claude-turn.txt", folder));
    core::RecordEvents events;
    for (std::string line; std::getline(conversation, line);) {
        if (!line.starts_with("< "))
            continue;
        session(line.substr(2));
        if (!session.written().empty())
            events.bytes(session.written());
    }
    core::TestProjection projection;
    ASSERT_EQ(projection.reset(), KORVO_SUCCESS);
    ASSERT_EQ(projection.feedAll(events.all()), KORVO_SUCCESS);
    std::vector<std::string> shown;
    for (const core::SeenItem& item : projection.visit())
        if (item.field("kind") != "status")
            shown.push_back(fmt::format("{} {}", item.field("kind"), item.text));
    const std::vector<std::string> expected{"session ", "reasoning Let me see.",  "message I look ",
                                            "command {\"command\":", "approval ", "tool_result a.txt", "turn "};
    EXPECT_EQ(shown, expected);
}

} // namespace
} // namespace korvo::host
