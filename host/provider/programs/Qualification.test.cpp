#include "host/provider/programs/Qualification.h"

#include "base/Random.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/Processes.h"
#include "host/process/testing/GuardedHost.h"
#include "host/provider/programs/Conformance.h"
#include "host/provider/programs/ProbeWalls.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// The test program stands in for the host's, which becomes the walls when it is run again.
__attribute__((constructor)) void becomeWallsIfAsked(int count, char** values, char**)
{
    // A constructor runs before `main`, so a copy of this program that was started to be the walls
    // acts as such before the test framework begins.
    korvo::testing::actAsToldBy(count, values);
}

// As Claude Code words it, with all that the host needs.
std::string helpText()
{
    const ProgramDeclaration& claude = *programDeclaration(ProviderKind::Claude);
    std::string help = "Usage: claude [options]\n";
    for (const std::string_view option : claude.requiredHelpOptions) {
        help += fmt::format("  {}{} <value>  Explains it\n", option == "--print" ? "-p, " : "", option);
        // An option with a required choice gets a second line that begins with `(choices: `. It
        // stays open here so that the permission modes can be added, and is closed at the end of
        // the loop.
        if (const json::Value* const choice = claude.requiredChoices.find(option))
            help += fmt::format("                        (choices: \"{}\"", *choice->string());
        if (option == "--permission-mode")
            for (const std::string_view mode : claude.permissionModeChoices)
                help += fmt::format(", \"{}\"", mode);
        help += claude.requiredChoices.find(option) ? ")\n" : "";
    }
    return help;
}

TEST(Conformance, NeedsEveryOptionAndChoiceInTheHelpText)
{
    const std::string help = helpText();
    EXPECT_TRUE(offersClaudeOptions(help)) << help;
    // Each case spoils one detail: the indent before an option, the case of a letter, the quotes
    // around a choice, or the choice itself. The check must therefore compare exact forms, not
    // merely find the words somewhere.
    const struct {
        std::string_view part;
        std::string_view instead;
    } cases[] = {
        {"  -p, --print", " -p, --print"}, {"  -p, --print", "       -p, --print"}, {"--mcp-config", "--Mcp-config"},
        {"\"plan\"", "plan"},              {"\"host\"", "\"agent\""},
    };
    for (const auto& each : cases) {
        std::string changed = help;
        // Each part must occur in the help text. If `find` gave `npos`, `replace` would throw and
        // not pass unnoticed.
        changed.replace(changed.find(each.part), each.part.size(), each.instead);
        EXPECT_FALSE(offersClaudeOptions(changed)) << each.part;
    }
}

class QualificationTest : public ::testing::Test {
protected:
    korvo::testing::TemporaryFolder state;
    korvo::testing::TemporaryFolder programs;

    // Runs while both folders still exist, as members are destroyed after this body. A test that
    // puts files into `state` itself has to remove them before it ends.
    ~QualificationTest() override
    {
        EXPECT_TRUE(std::filesystem::is_empty(state.path()));
        EXPECT_TRUE(processesBelow(::getpid()).empty());
    }

    static std::string answer(std::string_view subtype)
    {
        // Doubled braces come out as single ones, so for `success` this is one line of JSON behind
        // the script's `> `.
        return fmt::format(R"(> {{"type":"control_response","response":{{"subtype":"{}",)"
                           R"("request_id":"korvo-qualify-init"}}}})",
                           subtype);
    }

    // Of a program that says so when it is greeted.
    Result<ExecutableVerdict> qualify(std::string_view version, std::string_view answer)
    {
        // The placeholders take the answer first and the version second, the reverse of the
        // parameters.
        std::string script = fmt::format("< \"subtype\":\"initialize\"\n{}\n"
                                         "[--version]\n> {} (Claude Code)\nexit 0\n[--help]\n",
                                         answer, version);
        const std::string help = helpText();
        // Puts `> ` before each line of the help text. The text must end with a line break: the
        // last `find` then leads to `help.size()` and the loop stops. Without one, `npos + 1`
        // would be 0 and the loop would start over for good.
        for (std::size_t at = 0; at < help.size(); at = help.find('\n', at) + 1)
            script += "> " + help.substr(at, help.find('\n', at) - at) + "\n";
        korvo::testing::putStandInAgent(programs / "claude", script + "exit 0\n");
        return qualifyExecutable(ProviderKind::Claude, programs / "claude", state.path(), systemRandom());
    }
};

TEST_F(QualificationTest, JudgesAProgramByItsVersionAndItsDeeds)
{
    // 2.1.303 is the reviewed version, as the last expectation below confirms, so these cases must
    // move along when the declaration does. With the same good answer, 2.1.358 passes as
    // unqualified and 2.1.1 is refused; with the same version, a bad answer or an early exit is
    // refused for conformance.
    const struct {
        std::string_view version;
        std::string answer;
        std::optional<Qualification> state;
        std::optional<VersionRefusal> refusal;
    } cases[] = {
        {"2.1.303", answer("success"), Qualification::Qualified, {}},
        {"2.1.358", answer("success"), Qualification::Unqualified, {}},
        {"2.1.303", answer("error"), {}, VersionRefusal::Conformance},
        {"2.1.303", "exit 0", {}, VersionRefusal::Conformance},
        {"2.1.1", answer("success"), {}, VersionRefusal::Older},
        {"new", answer("success"), {}, VersionRefusal::Unrecognized},
    };
    for (const auto& each : cases) {
        const auto verdict = qualify(each.version, each.answer);
        // Refusals also arrive as values. An error here would mean that the program wasn't judged.
        ASSERT_TRUE(verdict) << errorName(verdict.error());
        EXPECT_EQ(verdict->state, each.state) << each.version;
        EXPECT_EQ(verdict->refusal, each.refusal) << each.version;
        EXPECT_EQ(verdict->reviewed, "2.1.303");
    }
}

TEST_F(QualificationTest, KnowsNothingOfAProgramThatDidntRun)
{
    // Nothing in this test removes it, so the check for an empty folder in the destructor shows
    // that judging did.
    std::filesystem::create_directory(state / "qualify-1"); // by a daemon that was killed
    korvo::testing::putStandInAgent(programs / "claude", "exit 1\n");
    const auto verdict = qualifyExecutable(ProviderKind::Claude, programs / "claude", state.path(), systemRandom());
    ASSERT_FALSE(verdict);
    EXPECT_EQ(verdict.error(), Error::ProviderProbeFailed);
}

TEST_F(QualificationTest, ShowsAProgramNothingOfThisComputer)
{
    const std::string home = state / "qualify-1";
    std::filesystem::create_directory(home);
    std::ofstream(programs / "secret") << "secret";
    std::ofstream(state / "host.sock") << "the host's";
    // The path is resolved first, as `python3` is often a link to a file with a version in its
    // name.
    const WalledProgram python(std::filesystem::canonical("/usr/bin/python3"), home);
    // With `-c`, the arguments after the script start at `sys.argv[1]`: the home, the secret file
    // and the port. A failed assertion ends the script before it can print, so `alone` as the
    // whole output means that all of them held and the connection failed. The four descriptors are
    // the three standard ones and the one that lists the folder.
    const std::string script = "import os, socket, sys\n"
                               "assert os.environ['HOME'] == os.getcwd() == sys.argv[1]\n"
                               "open('mine', 'w').write('x')\n"
                               "assert not os.path.exists(sys.argv[2])\n"
                               "assert not os.path.exists('/home') and not os.path.exists('/root')\n"
                               "assert os.listdir('..') == [os.path.basename(sys.argv[1])]\n"
                               "assert len(os.listdir('/proc/self/fd')) == 4\n" // one of them to look there
                               "assert len([p for p in os.listdir('/proc') if p.isdigit()]) < 4\n"
                               "try: socket.create_connection(('127.0.0.1', int(sys.argv[3])), 1)\n"
                               "except OSError: print('alone')\n";
    const auto output = runProviderCommand(python.run({"-c", script, home, programs / "secret", "22"}),
                                           after(commandTime), 10'000);
    ASSERT_TRUE(output) << errorName(output.error());
    EXPECT_EQ(output->text, "alone\n");
    // The home inside the walls is the real folder, not a copy, so what the program wrote is found
    // here.
    EXPECT_TRUE(std::filesystem::exists(home + "/mine"));
    std::filesystem::remove_all(home);
    std::filesystem::remove(state / "host.sock");
}

} // namespace
} // namespace korvo::host
