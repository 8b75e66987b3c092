/*
 * Checks how commands are read from text and found in folders, along with some neighbours that
 * deal with a project's files. readFrontMatter gets bare strings, while the fixture lays out
 * project and home folders in a temporary directory for findCommands to search. The last tests
 * cover reading small files, folders that are busy and the stored form of an approval.
 */
#include "host/view/SessionCommands.h"

#include "base/testing/TemporaryFolder.h"
#include "host/session/WorktreeHookApproval.h"
#include "host/view/ProjectFiles.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

std::string textOf(const std::optional<SlashCommand>& command)
{
    return command ? fmt::format("{}: {}", command->name, command->description) : "none";
}

TEST(SessionCommands, AreNamedAndDescribedByTheirFiles)
{
    const std::string name65(65, 'n');
    // Each text is read with "folder" as the default name, which shows up wherever the text gives
    // no usable one.
    const struct {
        std::string text;
        std::string expected;
    } cases[] = {
        {"# Deploy", "folder: "},
        {"---\nname: 'deploy'\ndescription: \"Ships it\" \r\n---\nname: later", "deploy: Ships it"},
        {" --- \nname: /deploy\n", "deploy: "}, // the end may be cut off
        {"---\nname: ''\nname: my skill\nname: " + name65, "folder: "},
        {"---\ndescription: good\ndescription: a\tb\n", "folder: "},
        {"---\ndescription: " + std::string(79, 'a') + "éb", "folder: " + std::string(79, 'a')},
        {"---\ndescription: " + std::string(100, 'a'), "folder: " + std::string(80, 'a')},
        {"---\nDescription: no\nName: no", "folder: "},
        {"", "folder: "},
    };
    for (const auto& each : cases)
        EXPECT_EQ(textOf(readFrontMatter(each.text, "folder")), each.expected) << each.text;
    // 65 letters are too many for a name and a lone slash leaves nothing, so the default can't
    // help out either.
    EXPECT_EQ(textOf(readFrontMatter("", name65)), "none");
    EXPECT_EQ(textOf(readFrontMatter("", "/")), "none");
}

class CommandFolders : public ::testing::Test {
protected:
    void write(const std::string& path, std::string_view text = "")
    {
        const std::filesystem::path file = std::filesystem::path(root) / path;
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }

    static std::string sorted(const SlashCommands& commands)
    {
        // The set gives the names a fixed order, as a directory's entries come in whichever order
        // the system has them.
        std::set<std::string> names;
        for (const SlashCommand& command : commands)
            names.insert(command.name);
        return fmt::format("{}", fmt::join(names, " "));
    }

    korvo::testing::TemporaryFolder folder;
    // Made from `folder`, which therefore has to be declared before it.
    const std::string root = folder / "";
};

TEST_F(CommandFolders, HoldSkillsAndCommandFilesOfEachAgent)
{
    write("project/.agents/skills/shared/SKILL.md");
    write("project/.claude/skills/shared/SKILL.md", "---\ndescription: Better than none\n---");
    write("project/.claude/commands/deploy-site.md");
    write("project/.claude/commands/notes.MD");
    write("project/.claude/commands/.hidden.md");
    write("project/.codex/skills/other/SKILL.md");
    write("home/.claude/skills/mine/SKILL.md");
    write("home/.codex/prompts/ask.md");
    const SlashCommands found = findCommands("claude", root + "project//", root + "home", 192);
    EXPECT_EQ(sorted(found), "deploy-site mine shared");
    // .agents/skills comes first in the table, so `shared` leads the list. Its file there is
    // empty, and the description is filled in from .claude/skills.
    EXPECT_EQ(found.front().description, "Better than none");
    EXPECT_EQ(sorted(findCommands("codex", root + "project", root + "home", 192)), "ask other shared");
    EXPECT_EQ(sorted(findCommands("claude", root + "project", "", 192)), "deploy-site shared");
    // There are three commands to find, but the limit of 2 ends the search early.
    EXPECT_EQ(findCommands("claude", root + "project", root + "home", 2).size(), 2u);
}

TEST_F(CommandFolders, KeepNobodyWaitingAtAPipe)
{
    // Opening a pipe for reading normally blocks until somebody opens it for writing, which nobody
    // does here.
    write("project/.claude/commands/real.md");
    ::mkfifo((root + "project/.claude/commands/pipe.md").c_str(), 0600);
    EXPECT_EQ(sorted(findCommands("claude", root + "project", "", 192)), "real");
}

TEST_F(CommandFolders, AreNoPlaceForLargeFilesAndLinks)
{
    write("file", "12345");
    std::filesystem::create_symlink("file", root + "link");
    // Five bytes pass with a limit of 6 but not of 5, so the size has to stay below the limit.
    EXPECT_EQ(readSmallFile(root + "file", 6), "12345");
    EXPECT_EQ(readSmallFile(root + "file", 5), std::nullopt);
    EXPECT_EQ(readSmallFile(root + "link", 6), std::nullopt);
    EXPECT_EQ(readSmallFile(root + "none", 6), std::nullopt);
    write("empty");
    EXPECT_EQ(readSmallFile(root + "empty", 6), "");
}

TEST(BusyFolders, AreBusyUntilTheLastWorkIsDone)
{
    BusyFolders folders;
    // Each begin counts on its own: `second` still holds the folder after `first` is gone. "/a/"
    // counts as another folder than "/a".
    std::optional first = folders.begin("/a");
    {
        const auto second = folders.begin("/a");
        first.reset();
        EXPECT_TRUE(folders.isBusy("/a"));
        EXPECT_FALSE(folders.isBusy("/a/"));
    }
    EXPECT_FALSE(folders.isBusy("/a"));
}

TEST(WorktreeHookApproval, IsStoredWithWhatIsMissing)
{
    EXPECT_EQ(writeWorktreeHookApproval({.setup = "make"}).value(),
              R"({"setup":"make","teardown":null,"include":null})");
}

} // namespace
} // namespace korvo::host
