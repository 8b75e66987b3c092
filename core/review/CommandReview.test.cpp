/*
 * Checks the review from whole lines down to single commands, programs and paths. Most tests start
 * from projectContext and compare only the risk, by way of riskOf or riskOfWords. Links stands in
 * for a file system with links, and Watcher writes down what a hook is shown. The last tests cover
 * the limits on depth and on room for words.
 */
#include "core/review/CommandReview.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

constexpr std::string_view roots[] = {"/p", "/shared"};

ReviewContext projectContext()
{
    // The working directory lies one level inside the first root, so `..` is still in the project
    // and `../..` is not.
    return {.roots = roots, .workingDirectory = "/p/sub", .scratchInside = true};
}

std::vector<ShellWord> literals(std::initializer_list<std::string_view> texts)
{
    std::vector<ShellWord> words;
    for (const std::string_view text : texts)
        words.push_back(ShellWord::literal(text));
    return words;
}

// The context is taken by value because a review writes to it: a `cd` in one line must not change
// the next check.
std::optional<Risk> riskOf(std::string_view line, ReviewContext context = projectContext())
{
    const auto finding = reviewCommandLine(line, context);
    return finding ? std::optional(finding->risk) : std::nullopt;
}

std::optional<Risk> riskOfWords(std::initializer_list<std::string_view> texts)
{
    ReviewContext context = projectContext();
    PipelineState pipeline;
    // The vector of words is gone after this statement, so only the risk is read from the finding.
    const auto finding = reviewSimpleCommand(literals(texts), context, 0, pipeline);
    return finding ? std::optional(finding->risk) : std::nullopt;
}

TEST(CommandReview, TakesWordsThatAreSplitAlreadyAsTheyAre)
{
    EXPECT_EQ(riskOfWords({"rm", "-rf", "src"}), Risk::DeletesRecursively);
    EXPECT_EQ(riskOfWords({"cp", "a", "/etc/x"}), Risk::WritesOutsideProject);
    // A literal word is never syntax: here `>` is one more argument of echo, and nothing is
    // written to /etc/x.
    EXPECT_EQ(riskOfWords({"echo", "$(ls)", "`x`", ">", "/etc/x"}), std::nullopt);
    EXPECT_EQ(riskOfWords({"find", ".", "-exec", "sh", "-c", "x", ";"}), Risk::CannotRead);
    EXPECT_EQ(riskOfWords({"$KORVO", "agent", "ls"}), Risk::CannotRead); // nobody expands it
}

TEST(CommandReview, HasALabelForEachReason)
{
    EXPECT_EQ(riskAction("Force-pushes to a remote."), "force push");
    EXPECT_EQ(riskAction("Merges into a protected branch."), "merge into");
    EXPECT_EQ(riskAction("Force-pushes"), "approve");
}

TEST(CommandReview, AsksAboutOneProgram)
{
    const auto push = [](std::initializer_list<std::string_view> texts) {
        return reviewProgram("git", literals(texts), ReviewContext());
    };
    EXPECT_FALSE(push({"push", "origin", "abc:refs/heads/feature/x"}));
    const auto release = push({"push", "origin", "abc:refs/heads/release/2"});
    ASSERT_TRUE(release);
    // The part behind the colon decides, and the detail names the branch without refs/heads/. It
    // can still be read here because the words' texts are string literals, which outlive the
    // vector.
    EXPECT_EQ(std::pair(release->risk, release->detail),
              std::pair(Risk::PushesToProtectedBranch, std::string_view("release/2")));
    EXPECT_EQ(push({"push", "--force-with-lease", "origin", "abc:refs/heads/x"})->risk, Risk::ForcePushes);
}

TEST(CommandReview, PlacesPathsByTheirText)
{
    const ReviewContext context = projectContext();
    for (const std::string_view path : {"", "a", "..", "../../shared/x", "/p", "/p/", "/p/./a//b", "/shared", "/tmp/x",
                                        "/tmp", "/dev/null", "/private/var/folders/x"})
        EXPECT_FALSE(isOutsideProject(context, path)) << path;
    // Whole folder names count, so /pp is not in /p. /tmp/../etc comes out as /etc. Four steps up
    // from /p/sub climb past the top of the file system, which counts as outside even though the
    // rest reads p/x.
    for (const std::string_view path : {"../..", "/pp", "/P/a", "~/x", "$HOME/x", "../../../../p/x", "/tmpx",
                                        "/tmp/../etc", "/dev/sda"})
        EXPECT_TRUE(isOutsideProject(context, path)) << path;

    ReviewContext other = context;
    other.ignoreCase = true;
    EXPECT_FALSE(isOutsideProject(other, "/P/a"));
    other.scratchInside = false;
    EXPECT_TRUE(isOutsideProject(other, "/tmp/x"));
    other.relativePathsOutside = true;
    EXPECT_TRUE(isOutsideProject(other, "a"));

    // Without roots and a working directory a plain relative path still passes, but not one with
    // `..` in it, nor an absolute one.
    const ReviewContext nowhere;
    EXPECT_FALSE(isOutsideProject(nowhere, "a/b"));
    EXPECT_TRUE(isOutsideProject(nowhere, "a/../b"));
    EXPECT_TRUE(isOutsideProject(nowhere, "/a"));
    std::string deep = "/p";
    // The loop adds 63 folders to /p, which makes 64 names. One more is too many, and the path
    // counts as outside.
    for (int depth = 1; depth < 64; ++depth)
        deep += "/a";
    EXPECT_FALSE(isOutsideProject(context, deep));
    EXPECT_TRUE(isOutsideProject(context, deep + "/a"));
}

// /p/link leads to /etc, /p/inner to /shared, /tmp/link to /home; /p/broken can't be followed.
class Links final : public PathResolver {
public:
    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) override
    {
        constexpr std::pair<std::string_view, std::string_view> links[] = {
            {"/p/link", "/etc"}, {"/p/inner", "/shared"}, {"/tmp/link", "/home"}, {"/p/broken", ""}};
        for (const auto& [link, target] : links) {
            if (!path.starts_with(link))
                continue;
            if (target.empty())
                return std::nullopt;
            // The joined path is a local string, so it is copied into the caller's buffer, which
            // the returned view can safely point to. /p/link/hosts becomes /etc/hosts.
            const std::string real = std::string(target) + std::string(path.substr(link.size()));
            return std::string_view(buffer.data(), std::ranges::copy(real, buffer.data()).out - buffer.data());
        }
        return path;
    }
};

TEST(CommandReview, FollowsLinksOutOfTheProject)
{
    Links links;
    ReviewContext context = projectContext();
    context.workingDirectory = "/p";
    context.resolver = &links;
    EXPECT_EQ(riskOf("rm a new/file inner/x /tmp/x", context), std::nullopt);
    EXPECT_EQ(riskOf("rm link/hosts", context), Risk::DeletesOutsideProject);
    EXPECT_EQ(riskOf("rm -rf /tmp/link/x", context), Risk::DeletesOutsideProject);
    EXPECT_EQ(riskOf("echo x >link/hosts", context), Risk::WritesOutsideProject);
    EXPECT_EQ(riskOf("touch broken", context), Risk::WritesOutsideProject);
    // With /p/ before it the path has 4,099 characters, more than the 4,096 of a resolver's
    // buffer, and counts as outside.
    EXPECT_EQ(riskOf("touch " + std::string(4096, 'a'), context), Risk::WritesOutsideProject);
}

TEST(CommandReview, LeavesTheDirectoryOfTheLineInItsContext)
{
    ReviewContext context = projectContext();
    EXPECT_FALSE(reviewCommandLine("cd ..; ls", context));
    // After `cd ..` the directory is treated as unknown, which an empty one stands for, and
    // relative paths count as outside. The line itself still has no finding.
    EXPECT_TRUE(context.workingDirectory.empty() && context.directoryChanged && context.relativePathsOutside);
    context = projectContext();
    EXPECT_FALSE(reviewCommandLine("cd /p/a && rm ../b", context));
    EXPECT_EQ(context.workingDirectory, "/p/a");
    EXPECT_FALSE(context.relativePathsOutside);
}

class Watcher final : public CommandHook {
public:
    void see(const DescribedCommand& command) override
    {
        // The command's words are views that last only for a while, so the watcher keeps a string
        // of its own.
        std::string text;
        for (const ShellWord& word : command.assignments)
            text += std::string(word.text) + " ";
        text += command.name;
        for (const ShellWord& word : command.arguments)
            text += " " + std::string(word.text);
        if (command.directoryChanged)
            text += " in " + std::string(command.directory);
        if (command.relativePathsOutside)
            text += " outside";
        if (!command.hasPlainName)
            text += " hidden";
        seen.push_back(text);
    }

    std::vector<std::string> seen;
};

TEST(CommandReview, ShowsAHookEveryCommand)
{
    // Wrappers such as env vanish and leave their assignments to the program, and redirections are
    // not among the arguments. A command that runs others comes before them, except that a
    // substitution's outer command is cut at the parenthesis. "ls in  outside" has two spaces
    // because the unknown directory is empty. Assignments alone, `fi` and an env option like -x
    // show the hook nothing.
    const std::pair<std::string_view, std::vector<std::string>> cases[] = {
        {"A=1 env B=2 /usr/bin/GIT push >log", {"A=1 B=2 git push"}},
        {"rm -r x; git push", {"rm -r x", "git push"}},
        {"echo $(git push)", {"echo $", "git push"}},
        {"bash -o pipefail -lc 'ls; git push' \"$X\"", {"bash -o pipefail -lc ls; git push $X", "ls", "git push"}},
        {"find . -exec ls \\; -exec git push \\; >/etc/x", {"find . -exec ls ; -exec git push ;", "ls", "git push"}},
        {"cd /p/a && ls; cd /etc; ls", {"cd /p/a", "ls in /p/a", "cd /etc in /p/a", "ls in  outside"}},
        {"env -C /etc ls", {"ls in  outside"}},
        {"$X; python3 -c x", {"$x hidden", "python3 -c x hidden"}},
        {"A=1; fi; env -x ls", {}},
    };
    for (const auto& [line, seen] : cases) {
        Watcher watcher;
        ReviewContext context = projectContext();
        // This is why GIT is shown as git and $X as $x.
        context.ignoreCase = true;
        context.hook = &watcher;
        reviewCommandLine(line, context);
        EXPECT_EQ(watcher.seen, seen) << line;
    }
}

// The first finding is told, and beside it whether anything was left unread.
TEST(CommandReview, TellsBesideTheFirstFindingWhatItCouldNotRead)
{
    Watcher watcher;
    const auto review = [&](std::string_view line) {
        ReviewContext context = projectContext();
        context.hook = &watcher;
        // Each of these lines must have a finding, or value() throws.
        const auto finding = reviewCommandLine(line, context).value();
        return std::pair(finding.risk, finding.unreadable);
    };
    EXPECT_EQ(review("rm -r x; ls"), std::pair(Risk::DeletesRecursively, false));
    EXPECT_EQ(review("rm -r x; eval y"), std::pair(Risk::DeletesRecursively, true));
    EXPECT_EQ(review("rm -r x; echo 'y"), std::pair(Risk::DeletesRecursively, true));
    EXPECT_EQ(review("find . -exec rm -r x \\; -exec sh \\;"), std::pair(Risk::DeletesRecursively, true));
    EXPECT_EQ(review("eval y; rm -r x"), std::pair(Risk::CannotRead, true));
}

TEST(CommandReview, GoesFourLevelsDeep)
{
    // Each `git bisect run` opens one more level: after three of them ls stands on the fourth and
    // passes, after four it is too deep.
    EXPECT_EQ(riskOf("git bisect run git bisect run git bisect run ls"), std::nullopt);
    EXPECT_EQ(riskOf("git bisect run git bisect run git bisect run git bisect run ls"), Risk::TooComplex);
    ReviewContext context = projectContext();
    EXPECT_EQ(reviewCommandLine("ls", context, 4)->risk, Risk::TooComplex);
}

TEST(CommandReview, KeepsRoomForTheWordsOfEachCommand)
{
    // Quoted words are copied into the reader's 8,192 characters. Two of 4,092 leave 8 free, so
    // the nine letters of abcdefghi no longer fit. The command after a semicolon starts with all
    // the room again, and a word without quotes needs none, however long it is.
    const std::string half = "echo '" + std::string(4092, 'x') + "'";
    EXPECT_EQ(riskOf(half + " " + half.substr(5) + "; " + half), std::nullopt);
    EXPECT_EQ(riskOf(half + " " + half.substr(5) + " 'abcdefghi'"), Risk::TooComplex);
    EXPECT_EQ(riskOf("echo " + std::string(100'000, 'x')), std::nullopt);
}

} // namespace
} // namespace korvo::core
