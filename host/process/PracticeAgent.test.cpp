/*
 * Plays whole conversations against the practice agent and checks what it wrote, how it ended and
 * what became of hello.txt. The input is prepared in full, so each decision has to name its
 * request in advance, by the number the agent's counter will have reached. The fixture runs the
 * agent in a temporary folder and keeps its input and output in a second one, apart from the file
 * the agent writes.
 */
#include "host/process/PracticeAgent.h"

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::string_view hello = R"({"type":"control_request","request_id":"r1","request":{"subtype":"initialize"}})"
                                   "\n";
constexpr std::string_view interrupt =
    R"({"type":"control_request","request_id":"r2","request":{"subtype":"interrupt"}})"
    "\n";
constexpr std::string_view user = R"({"type":"user","message":{"role":"user","content":"go on"}})"
                                  "\n";

// Doubled braces are format's way to write one. `request` is the number at the end of the agent's
// request id, 3 for the first approval and 8 for the question after it.
std::string decide(int request, std::string_view permission)
{
    return fmt::format(R"({{"type":"control_response","response":{{"subtype":"success","request_id":)"
                       R"("practice-request-{}","response":{}}}}})"
                       "\n",
                       request, permission);
}
const std::string allow = R"({"behavior":"allow","updatedInput":{}})";
const std::string deny = R"({"behavior":"deny","message":"no"})";

// The key is the full question as the script words it. If the two differ, the agent finds no topic
// and only says thanks.
std::string choose(std::string_view label)
{
    return fmt::format(R"({{"behavior":"allow","updatedInput":{{"answers":{{"What would you like a tip about?":)"
                       R"("{}"}}}}}})",
                       label);
}

std::string contentOf(const std::string& path)
{
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The agent works in the current folder.
class PracticeAgent : public ::testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(::chdir(folder.path().c_str()), 0); }
    void TearDown() override { ASSERT_EQ(::fchdir(before.get()), 0); }

    // What it answers to all this, and how it ends.
    std::string play(std::string_view input, std::optional<Error> expected = {})
    {
        // This unnamed stream closes at the end of the statement, so the input is on disk before
        // the agent opens it.
        std::ofstream(inputPath) << input;
        const FileDescriptor in(::open(inputPath.c_str(), O_RDONLY | O_CLOEXEC));
        const FileDescriptor out(::open(outputPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        const Outcome ended = runPracticeAgent(in.get(), out.get());
        // Without an expected error the run must succeed; the start of the input tells which
        // conversation failed.
        EXPECT_EQ(ended ? std::nullopt : std::optional(ended.error()), expected) << input.substr(0, 500);
        return contentOf(outputPath);
    }

    // Opened before SetUp changes the folder. It is the way back, and the way to the sample
    // conversation.
    const FileDescriptor before{::open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    const testing::TemporaryFolder files;
    const testing::TemporaryFolder folder;
    const std::string inputPath = files / "input";
    const std::string outputPath = files / "output";
};

TEST_F(PracticeAgent, PlaysItsWholeScript)
{
    // Numbers 1 to 4 go to the first turn, 5 to the tool result, 6 to 9 to the question's turn;
    // hence 3 and 8. The last message asks for one more tip.
    const std::string said = play(std::string(hello) + std::string(user) + decide(3, allow) +
                                  decide(8, choose("Needs you")) + std::string(user));
    // The current folder has changed, so the sample is reached through the descriptor of the
    // folder the test started in.
    EXPECT_EQ(said, contentOf("/proc/self/fd/" + std::to_string(before.get()) + "/host/process/testing/practice.jsonl"));
    EXPECT_EQ(contentOf("hello.txt"), "Hello from the Korvo practice agent.\n");
    struct stat file;
    ASSERT_EQ(::stat("hello.txt", &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
}

TEST_F(PracticeAgent, WritesNothingWhenDenied)
{
    // A denial doesn't end the practice: the question still follows as request 8, and denying that
    // too finishes the turn.
    const std::string said = play(std::string(hello) + std::string(user) + decide(3, deny) + decide(8, deny));
    EXPECT_FALSE(std::filesystem::exists("hello.txt"));
    EXPECT_NE(said.find(R"("content":"Denied by the user","is_error":true)"), std::string::npos);
    EXPECT_NE(said.find("Denied, so nothing was written."), std::string::npos);
    EXPECT_NE(said.find(R"("result":"Thanks for answering.")"), std::string::npos);
}

TEST_F(PracticeAgent, TellsTheTipsInTurn)
{
    // "voice" isn't the label "Voice", so the answer has no topic. It gets thanks, and the four
    // messages then get tips 0, 1, 2 and 0 again.
    std::string input = std::string(hello) + std::string(user) + decide(3, deny) + decide(8, choose("voice"));
    for (int message = 0; message < 4; ++message)
        input += user;
    const std::string said = play(input);
    std::size_t place = 0;
    for (const std::string_view result : {"Thanks", "Tip: hold", "Tip: Needs", "Tip: pair", "Tip: hold"}) {
        place = said.find(fmt::format(R"("result":"{})", result), place);
        ASSERT_NE(place, std::string::npos) << result;
        // Moves past this match, so that the second "Tip: hold" can't be found in the place of the
        // first.
        ++place;
    }
}

TEST_F(PracticeAgent, StartsAnewAfterAnInterruptedApproval)
{
    // The first interrupt has nothing to stop and gets only its answer. The second withdraws
    // request 3.
    const std::string said = play(std::string(hello) + std::string(interrupt) + std::string(user) +
                                  std::string(interrupt) + std::string(user));
    const std::string_view answer =
        R"({"type":"control_response","response":{"subtype":"success","request_id":"r2","response":[]}})"
        "\n";
    // The first turn used up 1 to 4, so the result is 5 and the new greeting 6.
    const std::string stopped =
        std::string(answer) +
        R"({"type":"control_cancel_request","request_id":"practice-request-3"})"
        "\n"
        R"({"type":"result","subtype":"error_during_execution","is_error":true,"session_id":"practice-session",)"
        R"("uuid":"practice-result-5","result":"Practice interrupted","errors":["Practice interrupted"],"num_turns":1})"
        "\n"
        R"({"type":"assistant","session_id":"practice-session","uuid":"practice-message-6")";
    EXPECT_NE(said.find(std::string(answer) + R"({"type":"system")"), std::string::npos) << said;
    EXPECT_NE(said.find(stopped), std::string::npos) << said;
    EXPECT_NE(said.find("Hi, I'm", said.find(stopped)), std::string::npos);
}

TEST_F(PracticeAgent, EndsAtWhatIsOutOfTurn)
{
    const std::string started = std::string(hello) + std::string(user);
    // Each conversation breaks a rule with its last line: among others a message before
    // initialize, a second initialize, a message while a permission is open, request 4 when 3 is
    // open, and a decision after the interrupt. Some end without a line feed and are judged all
    // the same.
    const std::string inputs[] = {
        std::string(user),
        std::string(hello) + std::string(hello),
        started + std::string(user),
        started + decide(4, allow),
        started + decide(3, R"({"behavior":"maybe"})"),
        started + std::string(interrupt) + decide(3, allow),
        std::string(hello) + decide(3, allow),
        R"({"type":"control_request","request_id":7,"request":{"subtype":"initialize"}})",
        R"({"type":"control_request","request_id":"r","request":{"subtype":"set_model"}})",
        R"({"type":"keep_alive"})",
        R"(["user"])",
        "{",
        "\n",
    };
    for (const std::string& input : inputs)
        play(input, Error::InvalidPracticeInput);
}

TEST_F(PracticeAgent, ReadsLinesOfAMebibyteAndNoMore)
{
    std::string line = R"({"type":"control_request","request_id":"r","request":{"subtype":"initialize"}})";
    // With its line feed the line has 1,048,576 bytes and just fills the buffer. One space more
    // fills it before a line feed comes, so nothing is answered.
    line.resize(1'048'575, ' ');
    EXPECT_NE(play(line + "\n").find("success"), std::string::npos);
    EXPECT_EQ(play(line + " \n", Error::ProviderLineLimit), "");
}

TEST_F(PracticeAgent, FollowsNoLinkToWriteItsFile)
{
    const std::string elsewhere = files / "elsewhere";
    // The link's target doesn't exist, so an open that followed the link would create it.
    std::filesystem::create_symlink(elsewhere, "hello.txt");
    play(std::string(hello) + std::string(user) + decide(3, allow), Error::PracticeWriteFailed);
    EXPECT_FALSE(std::filesystem::exists(elsewhere));
}

} // namespace
} // namespace korvo::host
