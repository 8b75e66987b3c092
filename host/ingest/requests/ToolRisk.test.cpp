/*
 * Runs `reviewToolRisk` on inputs as the various agents write them and compares the reason it
 * gives. The helper `review` parses the input, supplies `/p` as the only root and a resolver with
 * one link, and returns an empty string when there is no finding. A large table covers the places
 * where commands and paths turn up; the other tests cover the host's own item and the limits on
 * depth and words.
 */
#include "host/ingest/requests/ToolRisk.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Static, because a `ToolRequest` holds only a view of its roots.
constexpr std::string_view roots[] = {"/p"};

// What `/p/link` leads to lies outside.
class OneLink final : public core::PathResolver {
public:
    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096>) override
    {
        // Any other path resolves to itself. `/p/link/hosts` looks like a file of the project but
        // becomes `/etc`, so reading it is a finding.
        return path.starts_with("/p/link") ? "/etc" : path;
    }
};

std::string review(std::string_view tool, std::string_view input, bool ownReview = false)
{
    // The parsed input lives in the arena, and the request refers to both it and `links`. They
    // have to stay until the review is over.
    Arena arena;
    OneLink links;
    const auto risk = reviewToolRisk({.tool = tool,
                                      .input = json::parse(input, arena).value(),
                                      .roots = roots,
                                      .resolver = &links,
                                      .ownReview = ownReview});
    // The reason is copied into a string, which also lets the tables use an empty one for no risk.
    return risk ? std::string(core::reasonOf(*risk)) : "";
}

TEST(ToolRisk, FindsCommandsAndPathsWhereverAgentsPutThem)
{
    const std::string none;
    // These are the texts of `core::reasonOf`, so a change of wording there has to be repeated
    // here.
    const std::string reads = "Reads outside the project.";
    const std::string writes = "Writes outside the project.";
    const std::string deletes = "Deletes a file outside the project.";
    const std::string opens = "Opens a directory outside the project.";
    const std::string recursive = "Deletes files recursively.";
    const std::string unreadable = "Runs a command the host cannot read.";
    const std::string complex = "Too complex to review.";
    const struct {
        std::string tool;
        std::string input;
        std::string reason;
    } cases[] = {
        // Claude Code
        {"Bash", R"({"command":"ls -la","description":"rm -rf /"})", none},
        {"Bash", R"({"command":"rm -rf src"})", recursive},
        {"Bash", R"({"command":"cat x","cwd":"/etc"})", none},
        {"Bash", R"({"command":"rm x","cwd":"/etc"})", "Deletes files outside the project."},
        {"Bash", R"({"command":"rm x","cwd":"../other"})", "Deletes files outside the project."},
        {"Bash", R"({"command":"ls","cwd":"$HOME"})", unreadable},
        {"Read", R"({"file_path":"/p/a"})", none},
        {"Read", R"({"file_path":"/p/link/hosts"})", reads},
        {"Read", R"({"file_path":"/pp/a"})", reads},
        {"Read", R"({"file_path":"/P/a"})", reads},
        {"Read", R"({"file_path":"~/a"})", reads},
        {"Read", R"({"file_path":"a/`b`"})", unreadable},
        {"Read", R"({"path":7})", unreadable},
        {"Write", R"({"file_path":"../a","content":"x"})", writes},
        {"Write", R"({"file_path":"/tmp/a","content":"x"})", none},
        {"Glob", R"({"pattern":"**/*.c"})", none},
        {"Glob", R"({"pattern":"../*.c"})", reads},
        {"Glob", R"({"pattern":"../*.c","path":"src"})", none},
        {"Glob", R"({"pattern":"*.c","path":"/etc"})", reads},
        {"Glob", R"({"pattern":"*.c","path":1})", unreadable},
        {"Grep", R"({"pattern":"/etc","glob":"*.c"})", none},
        {"Grep", R"({"pattern":"a","glob":"/etc/*"})", reads},
        // ACP
        {"x", R"({"toolCall":{"kind":"delete","locations":[{"path":"/etc/hosts"}]}})", deletes},
        {"x", R"({"toolCall":{"kind":"edit","content":[{"type":"diff","path":"/etc/hosts"}]}})", writes},
        {"x", R"({"toolCall":{"kind":"execute","rawInput":{"command":"rm","args":["-rf","a b"]}}})", recursive},
        {"x", R"({"toolCall":{"rawInput":{"command":"rm x","args":[]}}})", unreadable},
        {"x", R"({"toolCall":{"rawInput":{"command":"ls","args":["a",1]}}})", complex},
        {"x", R"({"toolCall":{"rawInput":{"command":"rm -rf a","args":null}}})", recursive},
        {"x", R"({"toolCall":{"rawInput":{"command":"rm x","cwd":"/etc"}}})", "Deletes files outside the project."},
        // Codex
        {"commandExecution", R"({"networkApprovalContext":null})", "Allows network access for a command."},
        {"commandExecution", R"({"command":["rm","-rf","a b"]})", recursive},
        {"commandExecution", R"({"command":["bash","-lc","make"]})", unreadable},
        {"fileChange", R"({"grantRoot":"/etc"})", "Grants write access outside the project."},
        {"fileChange", R"({"grantRoot":"/p/a"})", none},
        {"fileChange", R"({"grantRoot":"$a"})", unreadable},
        {"fileChange", R"({"grantRoot":null})", none},
        {"fileChange", R"({"changes":[{"path":"/p/a","kind":{"type":"update","move_path":null}}]})", none},
        {"fileChange", R"({"changes":[{"path":"/p/a","kind":{"type":"update","move_path":"/etc/a"}}]})", writes},
        // OpenCode
        {"external_directory", "{}", opens},
        {"external_directory", R"({"patterns":["/etc/*"]})", opens},
        {"bash", R"({"patterns":["ls","rm -rf a"]})", recursive},
        {"edit", R"({"patterns":["src/a","/etc/a"]})", writes},
        {"edit", R"({"metadata":{"cwd":"/etc"},"patterns":["a"]})", writes},
    };
    for (const auto& [tool, input, reason] : cases)
        EXPECT_EQ(review(tool, input), reason) << tool << input;
}

TEST(ToolRisk, ReadsTheItemThatTheHostPutThere)
{
    // `fileChange` counts as a writing tool, so the expected reason also shows that the change's
    // own `delete` goes before that.
    const std::string input =
        R"({"korvoReview":{"item":{"changes":[{"path":"/etc/hosts","kind":{"type":"delete"},"diff":""}]}}})";
    EXPECT_EQ(review("fileChange", input, true), "Deletes a file outside the project.");
}

TEST(ToolRisk, GivesUpOnDeepNesting)
{
    // `levels` is the number of objects around the path, the innermost included: `nested(1)` is
    // the bare `{"path":"/p/a"}`, and each further level wraps it once.
    const auto nested = [](int levels) {
        std::string text = R"({"path":"/p/a"})";
        for (int level = 1; level < levels; ++level)
            text = R"({"a":)" + text + '}';
        return text;
    };
    // The outermost object has depth 0, so of 16 the innermost has 15 and its path 16, the deepest
    // allowed. One more level puts the path at 17.
    EXPECT_EQ(review("Read", nested(16)), "");
    EXPECT_EQ(review("Read", nested(17)), "Too complex to review.");
    std::string words = R"("ls")";
    // Adds 63 words to the first, which makes the 64 that a command may have. The last check
    // appends the 65th.
    for (int word = 1; word < 64; ++word)
        words += R"(,"a")";
    EXPECT_EQ(review("x", R"({"argv":[)" + words + "]}"), "");
    EXPECT_EQ(review("x", R"({"argv":[)" + words + R"(,"a"]})"), "Too complex to review.");
}

} // namespace
} // namespace korvo::host
