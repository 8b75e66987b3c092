/*
 * Pins the exact text of the session requests, including the order of members and the final line
 * feed, and the errors for bad values. The start values are changed step by step, so each
 * expectation shows what one more field adds.
 */
#include "host/provider/acp/SessionRequests.h"

#include <gtest/gtest.h>

namespace korvo::host::acp {
namespace {

TEST(AcpSessionRequests, SayOnlyWhatTheAgentUnderstands)
{
    // The default instructions "D" don't appear in the line, since this agent takes no system
    // prompt.
    SessionStart start{.folder = "/p", .defaultInstructions = "D"};
    EXPECT_EQ(sessionNewRequest(start).value(),
              R"({"jsonrpc":"2.0","id":"korvo-session-new-v1","method":"session/new",)"
              R"("params":{"cwd":"/p","mcpServers":[]}})"
              "\n");
    // Instructions of the session's own do go out without a system prompt, under `_meta`.
    start.instructions = "I";
    start.hostCommand = "/bin/korvo-host";
    EXPECT_EQ(sessionLoadRequest(start, "s1", true).value(),
              R"({"jsonrpc":"2.0","id":"korvo-session-load-v1","method":"session/load","params":{"sessionId":"s1",)"
              R"("cwd":"/p","mcpServers":[{"name":"korvo","command":"/bin/korvo-host","args":["agent","mcp"],)"
              R"("env":[]}],)"
              R"("_meta":{"antigravity":{"systemPrompt":"I"}}}})"
              "\n");
    // Replaces the whole struct, so the instructions and the command set above are gone again.
    start = {.folder = "/p", .takesSystemPrompt = true, .defaultInstructions = "D"};
    EXPECT_TRUE(sessionNewRequest(start)->ends_with(
        R"("mcpServers":[],"systemPrompt":{"mode":"append","content":[{"type":"text","text":"D"}]}}})"
        "\n"));
}

TEST(AcpSessionRequests, AreNotMadeFromBadValues)
{
    EXPECT_EQ(sessionNewRequest({.folder = "p"}).error(), Error::InvalidDirectory);
    // The folder is bad here too, which shows that the missing ability is reported first.
    EXPECT_EQ(sessionLoadRequest({.folder = "p"}, "s", false).error(), Error::ResumeUnsupported);
    EXPECT_EQ(sessionLoadRequest({.folder = "/p"}, "", true).error(), Error::InvalidIdentifier);
}

} // namespace
} // namespace korvo::host::acp
