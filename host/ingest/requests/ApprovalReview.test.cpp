/*
 * Runs requests of several agents through `addDisplayPath` and `reviewApproval` and checks the
 * members that these fill in. The later tests use real folders and symbolic links, first to pin
 * down how `RealPaths` resolves them, then to show that a link out of the project turns a harmless
 * write into a destructive one.
 */
#include "host/ingest/requests/ApprovalReview.h"

#include "base/testing/TemporaryFolder.h"
#include "host/ingest/requests/RealPaths.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Does the review in its constructor. The record refers to the caller's `input` and to `arena`, so
// the input must outlive its use, and the arena is kept beside the record.
struct Reviewed {
    Reviewed(AgentKind agent, std::string_view name, std::string_view input, const ProjectFolders& folders)
        : record{.provider = agent, .kind = ProviderRecordKind::Approval, .name = name, .data = {input}}
    {
        RealPaths paths;
        const json::Value data = json::parse(input, arena).value();
        addDisplayPath(record, data, folders);
        reviewApproval(record, data, folders, paths);
    }

    Arena arena;
    ProviderRecord record;
};

// The slash at the end of "/p/" is deliberate input for `relativeToRoots`. `temporary` stays empty
// and so holds nothing.
const ProjectFolders folders{.project = "/p/", .realProject = "/real/p"};

TEST(ApprovalReview, SaysWhatSpeaksAgainstARequest)
{
    constexpr std::string_view unverified = "The host could not verify the complete request.";
    constexpr std::string_view harmless = "No destructive pattern matched the host review.";
    const struct {
        AgentKind agent;
        std::string_view input;
        bool canApprove;
        std::string_view reason;
        std::string_view action; // empty for none
    } cases[] = {
        {AgentKind::Claude, R"({"command":"ls"})", true, harmless, ""},
        {AgentKind::Claude, R"({"command":"git push -f origin x"})", true, "Force-pushes to a remote.", "force push"},
        {AgentKind::Claude, "{}", false, unverified, ""},
        {AgentKind::Acp, R"({"toolCall":{"rawInput":{}}})", false, unverified, ""},
        {AgentKind::Acp, R"({"toolCall":{"rawInput":{"a":1}}})", true, harmless, ""},
        {AgentKind::Acp, R"({"toolCall":{"content":[1]}})", true, harmless, ""},
        {AgentKind::Codex, R"({"command":"ls","cwd":"/p"})", false, unverified, ""},
        {AgentKind::Codex, R"({"command":"ls","korvoReview":{"complete":true}})", true, harmless, ""},
        {AgentKind::Codex, R"({"korvoReview":{"complete":false,"item":{"command":"rm -rf a"}}})", false,
         "Deletes files recursively.", "remove"},
        {AgentKind::OpenCode, R"({"patterns":["ls"]})", true, harmless, ""},
        {AgentKind::OpenCode, R"({"patterns":[]})", false, unverified, ""},
    };
    for (const auto& [agent, input, canApprove, reason, action] : cases) {
        const Reviewed request(agent, "tool", input, folders);
        EXPECT_EQ(request.record.canApprove, canApprove) << input;
        EXPECT_EQ(request.record.riskReason, reason) << input;
        EXPECT_EQ(request.record.riskAction.value_or(""), action) << input;
        EXPECT_EQ(request.record.risk, action.empty() ? CommandRisk::Normal : CommandRisk::Destructive) << input;
    }
    const Reviewed terminal(AgentKind::Terminal, "x", R"({"command":"ls"})", folders);
    EXPECT_EQ(terminal.record.riskReason, unverified);
    // Neither member is set at all, which isn't the same as a normal risk or a refusal to approve.
    EXPECT_FALSE(terminal.record.risk || terminal.record.canApprove);
}

TEST(ApprovalReview, KeepsTheAgentsOwnReason)
{
    // One more than the 512 bytes that are allowed.
    const std::string longReason(513, 'r');
    EXPECT_EQ(Reviewed(AgentKind::Codex, "x", R"({"reason":"to test"})", folders).record.reviewReason, "to test");
    EXPECT_EQ(Reviewed(AgentKind::Codex, "x", R"({"reason":")" + longReason + "\"}", folders).record.reviewReason,
              std::nullopt);
}

TEST(ApprovalReview, ShowsPathsAsSeenFromTheProject)
{
    // Both names of the project are cut off. Case matters, and "/pp/a" only looks as if it began
    // with the root "/p".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"/p/src/a", "src/a"}, {"/p", "."},      {"/real/p/a", "a"}, {"/P/src/a", "/P/src/a"},
        {"/pp/a", "/pp/a"},    {"src/a", "src/a"}, {"/etc", "/etc"},
    };
    for (const auto& [path, shown] : cases) {
        const std::string input = fmt::format(R"({{"file_path":"{}"}})", path);
        EXPECT_EQ(Reviewed(AgentKind::Claude, "Edit", input, folders).record.path, shown);
    }
}

class Links : public ::testing::Test {
protected:
    std::string real(const std::string& path)
    {
        std::array<char, 4096> buffer;
        // "-" stands for a path that can't be resolved.
        return std::string(RealPaths().resolve(path, buffer).value_or("-"));
    }

    korvo::testing::TemporaryFolder folder;
    // Resolved first, since the temporary folder may itself lie behind a link, and then the
    // expected paths wouldn't match. It reads `folder`, so it must be declared after it.
    const std::string root = std::filesystem::canonical(folder / ".");
};

TEST_F(Links, AreFollowedAlsoToWhatIsntThereYet)
{
    std::filesystem::create_directories(root + "/p/src");
    std::filesystem::create_directory(root + "/out");
    // Relative to the folder of the link: two up from p/src is the root, and there lies "out".
    std::filesystem::create_symlink("../../out", root + "/p/src/away");
    std::filesystem::create_symlink(root + "/out/new", root + "/p/dangling");
    std::filesystem::create_symlink("loop", root + "/p/loop");
    EXPECT_EQ(real(root + "/p/./src//new/file"), root + "/p/src/new/file");
    // "away" leads to out, whose parent is the root, so the result isn't p/src/x.
    EXPECT_EQ(real(root + "/p/src/away/../x"), root + "/x") << "up from where the link leads";
    EXPECT_EQ(real(root + "/p/dangling"), root + "/out/new");
    EXPECT_EQ(real(root + "/p/loop"), "-");
    // The parent of "/" is "/" itself.
    EXPECT_EQ(real("/../.."), "/");
}

TEST_F(Links, LeadingOutOfTheProjectAreSeen)
{
    std::filesystem::create_symlink("/etc", root + "/away");
    RealPaths paths;
    const ProjectFolders project = ProjectFolders::find(root, paths);
    const auto risk = [&](std::string_view path) {
        // The text lives until the end of this statement, so only the risk, a plain value, may
        // leave it.
        return Reviewed(AgentKind::Claude, "Write", fmt::format(R"({{"file_path":"{}"}})", path), project).record.risk;
    };
    EXPECT_EQ(risk("new/file"), CommandRisk::Normal);
    // Really /etc/hosts, which lies in none of the roots, though the path looks like one of the
    // project.
    EXPECT_EQ(risk("away/hosts"), CommandRisk::Destructive);
}

} // namespace
} // namespace korvo::host
