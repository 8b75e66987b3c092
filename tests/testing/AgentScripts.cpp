#include "tests/testing/AgentScripts.h"

#include "base/testing/StandInAgent.h"
#include "tests/testing/RunningHost.h"

#include <fmt/format.h>

namespace korvo::testing {
namespace {

// Sets both how often the scripts repeat and how far countedNumbers() counts.
constexpr int lastNumber = 300;

// The script stops at < "id":7 until the permission request with that id is answered, so "It
// runs." can't come before a decision. The id of the prompt is taken again in the second turn,
// because each result has to carry the id of its own prompt.
constexpr std::string_view countingAcp = R"(< session/prompt
    take id id
    repeat LAST
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"${count},"}}}}
    end
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"tool_call","toolCallId":"edit","title":"Edit","kind":"edit","status":"pending","content":[{"type":"diff","path":"/notes","oldText":"old\n","newText":"new\n"}]}}}
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"tool_call_update","toolCallId":"edit","status":"completed"}}}
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"tool_call","toolCallId":"run","title":"Run","kind":"execute","status":"in_progress","rawInput":{"command":"rm -rf src"}}}}
    > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"run","title":"Run","kind":"execute","rawInput":{"command":"rm -rf src"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"}]}}
    < "id":7
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"It runs."}}}}
    > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
    < session/prompt
    take id id
    > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Yes."}}}}
    > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
)";

// The text comes twice, as it does with partial messages: first in deltas with the uuids c1 to
// c300, then whole in an assistant message. Both belong to message m1, and NUMBERS has to equal
// the joined deltas, or the two accounts would contradict each other. The script waits at
// control_response before the command goes on.
constexpr std::string_view countingClaude = R"(<< "type":"user"
    > {"type":"system","subtype":"init","session_id":"native","cwd":"/","tools":[],"mcp_servers":[],"model":"m","permissionMode":"manual"}
    > {"type":"stream_event","uuid":"a","session_id":"native","event":{"type":"message_start","message":{"id":"m1","role":"assistant","model":"m","content":[]}}}
    > {"type":"stream_event","uuid":"b","session_id":"native","event":{"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}}}
    repeat LAST
    > {"type":"stream_event","uuid":"c${count}","session_id":"native","event":{"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"${count},"}}}
    end
    > {"type":"assistant","uuid":"d","session_id":"native","message":{"id":"m1","role":"assistant","model":"m","content":[{"type":"text","text":"NUMBERS"}]}}
    > {"type":"stream_event","uuid":"e","session_id":"native","event":{"type":"content_block_stop","index":0}}
    > {"type":"stream_event","uuid":"f","session_id":"native","event":{"type":"message_stop"}}
    > {"type":"assistant","uuid":"g","session_id":"native","message":{"id":"m2","role":"assistant","model":"m","content":[{"type":"tool_use","id":"edit","name":"Edit","input":{"file_path":"/notes","old_string":"old\n","new_string":"new\n"}}]}}
    > {"type":"user","uuid":"h","session_id":"native","message":{"role":"user","content":[{"type":"tool_result","tool_use_id":"edit","content":"Done"}]}}
    > {"type":"assistant","uuid":"i","session_id":"native","message":{"id":"m3","role":"assistant","model":"m","content":[{"type":"tool_use","id":"run","name":"Bash","input":{"command":"rm -rf src"}}]}}
    > {"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"run","input":{"command":"rm -rf src"}}}
    << control_response
    > {"type":"assistant","uuid":"j","session_id":"native","message":{"id":"m4","role":"assistant","model":"m","content":[{"type":"text","text":"It runs."}]}}
    > {"type":"result","uuid":"k","subtype":"success","is_error":false,"session_id":"native","result":"","num_turns":1}
    << "type":"user"
    > {"type":"assistant","uuid":"l","session_id":"native","message":{"id":"m5","role":"assistant","model":"m","content":[{"type":"text","text":"Yes."}]}}
    > {"type":"result","uuid":"m","subtype":"success","is_error":false,"session_id":"native","result":"","num_turns":1}
)";

// Replaces the first place of each mark and no further one, so a script may hold a mark once. LAST
// becomes 300 and NUMBERS the text from "1," to "300,". A mark that isn't found is passed over, as
// NUMBERS is in the ACP script.
std::string withNumbers(std::string_view script)
{
    std::string numbered(script);
    for (const auto& [mark, value] :
         {std::pair("LAST", std::to_string(lastNumber)), {"NUMBERS", countedNumbers()}})
        if (const std::size_t place = numbered.find(mark); place != std::string::npos)
            numbered.replace(place, std::strlen(mark), value);
    return numbered;
}

} // namespace

std::string countingAcpAgent()
{
    // Nothing is put between the two parts, so the opening has to end with its own line break.
    return std::string(RunningHost::acpOpening()) + withNumbers(countingAcp);
}

std::string countingClaudeAgent()
{
    return withNumbers(countingClaude);
}

// Every number is followed by a comma, the last one too, just as the scripts send them. Up to 300
// that makes 9 × 2 + 90 × 3 + 201 × 4 = 1092 characters.
std::string countedNumbers()
{
    std::string numbers;
    for (int number = 1; number <= lastNumber; ++number)
        numbers += fmt::format("{},", number);
    return numbers;
}

// Answers any number of prompts, taking the id anew in each round. The count goes into the text,
// so a test can tell the replies apart: "Hello 1", then "Hello 2".
std::string greeter()
{
    return std::string(RunningHost::acpOpening()) + R"(repeat forever
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"agent_message_chunk","content":{"type":"text","text":"Hello ${count}"}}}}
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        end)";
}

// Writes one script with several ways in: a plain start gets the greeting alone, --resume=native
// the greeting and resumed, --add-dir the greeting and session. The version and the help are
// answered without a conversation.
void putClaudeCode(const std::string& path, std::string_view session, std::string_view resumed)
{
    // The request_id is taken from the request and put back without quotes around ${id}, since the
    // taken value brings its own.
    constexpr std::string_view greeting = R"(< "subtype":"initialize"
        take id request_id
        > {"type":"control_response","response":{"subtype":"success","request_id":${id},"response":{}}}
)";
    // Both sections end with exit 0, so a run that only asks for the version or the options
    // doesn't wait for input.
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
    // The greeting is repeated in each part because a section is played on its own and the daemon
    // opens every conversation with initialize. The scripts go in as arguments, not as the format,
    // so their braces needn't be doubled.
    putStandInAgent(path, fmt::format("{}{}[--resume=native]\n{}{}\n[--add-dir]\n{}{}\n", greeting, options, greeting,
                                      resumed, greeting, session));
}

} // namespace korvo::testing
