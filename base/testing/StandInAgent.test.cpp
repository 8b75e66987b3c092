#include "base/testing/StandInAgent.h"

#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

namespace korvo::testing {
namespace {

class StandInAgent : public ::testing::Test {
protected:
    std::string agent(std::string_view script)
    {
        putStandInAgent(folder / "agent", script);
        return folder / "agent";
    }

    TemporaryFolder folder;
};

TEST_F(StandInAgent, PlaysItsScript)
{
    const std::string path = agent(R"(
        # An agent that speaks JSON-RPC
        < "initialize"
        take id id
        take client client
        > {"id":${id},"result":${client},"home":"${AGENT_HOME}"}
        << "prompt"
        repeat 2
            repeat 2
                > {"chunk":${count}}
            end
        end
        ! done
        exit 3

        [--version]
        > 1.2.3 (${arguments}))");

    Program program({path}, {.environment = {"AGENT_HOME=/here"}});
    // The name holds an escaped quote and a brace, which would cut the value short if strings
    // weren't respected.
    program.write("{\"method\":\"initialize\",\"client\":{\"name\":\"a \\\"}, b\",\"v\":[1,2]},\"id\": 17}\n");
    EXPECT_EQ(program.readLine(), R"({"id":17,"result":{"name":"a \"}, b","v":[1,2]},"home":"/here"})");
    program.write("{\"method\":\"other\"}\n{\"method\":\"prompt\"}\n");
    // The count is that of the inner loop and starts again at 1 in each outer round.
    EXPECT_EQ(program.readToEnd(), "{\"chunk\":1}\n{\"chunk\":2}\n{\"chunk\":1}\n{\"chunk\":2}\n");
    EXPECT_EQ(program.wait(), 3);
    EXPECT_EQ(program.errors(), "done\n");

    Program version({path, "--version", "--json"});
    EXPECT_EQ(version.readLine(), "1.2.3 (--version --json)");
    version.closeInput();
    EXPECT_EQ(version.wait(), 0);
}

TEST_F(StandInAgent, SaysWhatItMissed)
{
    Program program({agent("< hello")});
    program.write("good bye\n");
    EXPECT_EQ(program.wait(), 97);
    program.waitForError("expected hello but got good bye");

    Program unfinished({agent("< hello")});
    // Input that ends before the expected line counts as unexpected too.
    unfinished.closeInput();
    EXPECT_EQ(unfinished.wait(), 97);
}

} // namespace
} // namespace korvo::testing
