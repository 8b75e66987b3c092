#include "host/platform/Peers.h"

#include "base/FileDescriptor.h"
#include "base/Hash.h"
#include "base/Text.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"

#include <array>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using korvo::testing::Program;
using korvo::testing::TemporaryFolder;

TEST(Peers, NamesTheProcessAtTheOtherEnd)
{
    std::array<int, 2> ends{};
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
    const FileDescriptor near(ends[0]);
    const FileDescriptor far(ends[1]);
    auto peer = korvo_host_peer_open(near.get());
    ASSERT_TRUE(peer);
    EXPECT_EQ(peer->process, korvo_host_self_identity());
    EXPECT_TRUE(korvo_host_peer_current(near.get(), *peer));
    --peer->process.started; // whoever had the id before
    EXPECT_FALSE(korvo_host_peer_current(near.get(), *peer));
    EXPECT_FALSE(korvo_host_peer_open(STDIN_FILENO));
}

std::string contentOf(const std::string& path)
{
    std::stringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

TEST(Peers, KnowsTheOwnersAppByItsContent)
{
    if (::getuid() != 0)
        GTEST_SKIP() << "only root can name the owner's app";
    const TemporaryFolder folder;
    const std::string named = folder / "owner-app";
    const std::string cat = std::filesystem::canonical("/bin/cat");
    const std::string right = hexText(digest<Sha256>(contentOf(cat))) + " " + cat + "\n";
    const auto isSigned = [&](const Program& program, const std::string& text, mode_t mode = 0644) {
        std::ofstream(named) << text;
        ::chmod(named.c_str(), mode);
        const auto process = korvo_host_process_snapshot(program.id());
        return process && korvo_host_peer_signed({.process = process->identity, .user = 0}, named);
    };
    // A program that answers has begun to run.
    const auto answers = [](Program& program) {
        program.write("x\n");
        return program.readLine() == "x";
    };
    Program app({cat});
    ASSERT_TRUE(answers(app));
    EXPECT_TRUE(isSigned(app, right));
    EXPECT_FALSE(isSigned(app, right, 0666));
    EXPECT_FALSE(isSigned(app, std::string(64, '0') + " " + cat + "\n"));
    EXPECT_FALSE(isSigned(app, hexText(digest<Sha256>(contentOf(cat))) + " /bin/true\n"));
    EXPECT_FALSE(isSigned(app, ""));
    std::filesystem::remove(named);
    EXPECT_FALSE(korvo_host_peer_signed({.process = korvo_host_process_snapshot(app.id())->identity, .user = 0}, named));

    Program other({"/bin/sh", "-c", "echo x; read line"});
    ASSERT_TRUE(other.readLine());
    EXPECT_FALSE(isSigned(other, right));
    Program altered({cat}, {.environment = {"LD_LIBRARY_PATH=/tmp"}});
    ASSERT_TRUE(answers(altered));
    EXPECT_FALSE(isSigned(altered, right));
    std::vector<std::string> crowded; // too much to be looked through
    for (const char letter : std::string_view("ABCDEFGHI"))
        crowded.push_back(letter + ("=" + std::string(130'000, 'x')));
    crowded.emplace_back("LD_LIBRARY_PATH=/tmp");
    Program hidden({cat}, {.environment = crowded});
    ASSERT_TRUE(answers(hidden));
    EXPECT_FALSE(isSigned(hidden, right));
}

TEST(Peers, AGroupIsTheHostsOwnWhenAllDescendsFromHosts)
{
    constexpr pid_t self = 10;
    const GroupMember host{.id = self, .parent = 1, .isHost = true};
    const GroupMember guardian{.id = 20, .parent = 1, .isHost = true};
    const struct {
        std::vector<GroupMember> others;
        bool own;
    } cases[] = {
        {{}, true},
        {{guardian, {21, 20, false}, {22, 21, false}}, true},
        {{{21, 1, false}}, false},           // somebody else's
        {{{21, 99, false}}, false},          // its parent isn't in the group
        {{{21, self, false}}, false},        // started by this host before it asked
        {{{21, 22, false}, {22, 21, false}}, false},
    };
    for (const auto& each : cases) {
        std::vector<GroupMember> members = each.others;
        members.push_back(host);
        EXPECT_EQ(descendFromHosts(members, self), each.own) << &each - cases;
    }
}

TEST(Peers, AProofOfAccessCountsOnce)
{
    const TemporaryFolder folder;
    const FileDescriptor directory = openEntry(AT_FDCWD, folder.path(), O_RDONLY | O_DIRECTORY);
    const std::string path = folder / "proof";
    const auto consume = [&] { return korvo_host_consume_recovery(directory.get(), "proof", ::getuid(), "text"); };
    EXPECT_FALSE(consume().value());
    const std::pair<const char*, int> others[] = {{"text\n", 0666}, {"text", 0600}, {"text\n\n", 0600}, {"texts\n", 0600}};
    for (const auto& [content, mode] : others) {
        std::ofstream(path) << content;
        ::chmod(path.c_str(), static_cast<mode_t>(mode));
        EXPECT_FALSE(consume().value()) << content;
        EXPECT_TRUE(std::filesystem::exists(path)) << content;
    }
    std::ofstream(path) << "text\n";
    ::chmod(path.c_str(), 0600);
    EXPECT_FALSE(korvo_host_consume_recovery(directory.get(), "proof", ::getuid() + 1, "text").value());
    std::filesystem::create_hard_link(path, folder / "link");
    EXPECT_FALSE(consume().value());
    std::filesystem::remove(folder / "link");
    EXPECT_TRUE(consume().value());
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_FALSE(consume().value());
}

} // namespace
} // namespace korvo::host
