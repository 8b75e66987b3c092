#include "host/provider/testing/TranslatedSession.h"

#include <filesystem>
#include <fstream>

// What agents wrote, and what it has to become: the files in testing/conversations. Behind "< " stands the agent's
// line, under it what the translator makes of it (nothing, records, a refusal, an error's name), then a blank line.
// Lines with "#" say what it's about. Each file is one session.
namespace korvo::host {
namespace {

testing::TranslatedSession sessionNamed(const std::string& name)
{
    const bool isAcp = name.starts_with("acp");
    testing::TranslatedSession session(isAcp ? TranslationState(AcpState()) : TranslationState(claude::StreamState()));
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

TEST(Conversations, BecomeRecords)
{
    std::size_t lines = 0;
    for (const auto& entry : std::filesystem::directory_iterator("host/provider/testing/conversations")) {
        const std::string name = entry.path().stem();
        testing::TranslatedSession session = sessionNamed(name);
        std::ifstream conversation(entry.path());
        for (std::string line; std::getline(conversation, line);) {
            if (!line.starts_with("< "))
                continue;
            ++lines;
            EXPECT_EQ(session(line.substr(2)), expectedUnder(conversation)) << name << ": " << line;
        }
    }
    EXPECT_GT(lines, 100u);
}

} // namespace
} // namespace korvo::host
