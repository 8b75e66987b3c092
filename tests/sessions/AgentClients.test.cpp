#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

// Agents that call their own host, and what it lets them do.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::memberOf;
using testing::RunningHost;

// Plays these lines for each prompt, and then says what they left in `said`, a JSON text.
std::string speaker(std::string_view lines)
{
    return fmt::format(R"({}repeat forever
        < "method":"session/prompt"
        take prompt id
        {}
        > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":${{said}}}}}}}}}}
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        end)",
                       RunningHost::acpOpening(), lines);
}

constexpr std::string_view enter = R"(connect ${KORVO_AGENT_SOCKET}
        ask {"id":"a1","op":"hello","agent_token":"${KORVO_AGENT_TOKEN}"}
        take entered ok
)";

TEST(AgentClients, GetInWithTheirTokenAndSeeTheirOwnTreeAlone)
{
    RunningHost host;
    host.serve();
    host.startAcp(speaker("take said method"), R"(,"data":"Hi")");
    const std::string other = host.target;
    const std::string stop = fmt::format(
        R"({}ask {{"id":"a2","op":"session.stop","command_id":"agents","target":{}}}
        take said error)",
        enter, other);
    host.startAcp(speaker(stop), R"(,"data":"Hi")");
    host.activityUntil("AgentOutOfTree");
}

} // namespace
} // namespace korvo
