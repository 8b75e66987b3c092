#include "tests/testing/AgentScripts.h"

#include "base/testing/StandInAgent.h"
#include "tests/testing/RunningHost.h"

#include <fmt/format.h>

namespace korvo::testing {

std::string greeter()
{
    return std::string(RunningHost::acpOpening()) + R"(repeat forever
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Hello ${count}"}}}}
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        end)";
}

void putClaudeCode(const std::string& path, std::string_view session, std::string_view resumed)
{
    constexpr std::string_view greeting = R"(< "subtype":"initialize"
        take id request_id
        > {"type":"control_response","response":{"subtype":"success","request_id":${id},"response":{}}}
)";
    constexpr std::string_view options = R"([--version]
        > 2.1.303 (Claude Code)
        exit 0
        [--help]
        > Usage: claude [options]
        >   -p, --print                   Prints
        >   --input-format <format>       (choices: "text", "stream-json")
        >   --output-format <format>      (choices: "text", "stream-json")
        >   --verbose                     Says more
        >   --permission-mode <mode>      (choices: "manual", "plan", "dontAsk", "acceptEdits", "auto", "bypassPermissions")
        >   --permission-prompts <who>    (choices: "host", "none")
        >   --resume <id>                 Goes on
        >   --include-partial-messages    Streams
        >   --add-dir <folder>            One more
        >   --append-system-prompt <text> Tells more
        >   --system-prompt-snapshot <on> Keeps it
        >   --model <model>               Which
        >   --effort <level>              How hard
        >   --plugin-dir <folder>         Skills
        >   --mcp-config <json>           Tools
        exit 0
)";
    putStandInAgent(path, fmt::format("{}{}[--resume=native]\n{}{}\n[--add-dir]\n{}{}\n", greeting, options, greeting,
                                      resumed, greeting, session));
}

} // namespace korvo::testing
