/*
 * Plays scripted agents against a running daemon and checks what status, history and a separate
 * client program make of their output. Conversation turns a recorded dialogue into such a script,
 * and start() wraps it for the agent's protocol, sends the first message and lets the agent exit
 * at the end. A script stops at its waiting lines, so a test has to send the messages that release
 * it, in step with the turns. RunningHost holds the target of the agent started last, and a test
 * that wants an earlier one has to set it back.
 */
#include "base/Error.h"
#include "base/Text.h"
#include "base/testing/ProcessStatus.h"
#include "core/records/provider/ProviderRecord.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <fstream>
#include <gmock/gmock.h>

// Whatever an agent writes becomes what its clients read, or is refused by name, and its faults are its own.
namespace korvo {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::Program;
using testing::RunningHost;

constexpr std::string_view nextMessage = "<< \"type\":\"user\"\n";

// The agent's half of a conversation that the translators are tested with, without the lines that would end the agent or
// answer what this host hasn't asked. Behind each turn it waits for the next message.
struct Conversation {
    explicit Conversation(std::string_view name)
    {
        std::ifstream file(fmt::format("host/provider/testing/conversations/{}.txt", name));
        for (std::string line; std::getline(file, line);) {
            // A skipped header leaves its records to this same loop, which passes over them
            // because they don't start with "< " either.
            if (!line.starts_with("< ") || line.contains(R"("id":"korvo-)") || line.contains(R"("request_id":"korvo-)"))
                continue;
            // The records up to the next empty line belong to the header above them. They are
            // joined without a separator, as they are only searched from here on.
            std::string records;
            for (std::string record; std::getline(file, record) && !record.empty();)
                records += record;
            // Lines that the translator answers with an error stay out of the script, since they
            // would end the agent.
            if (!errorNamed(records))
                add(line.substr(2), records);
        }
    }

    void add(std::string_view line, std::string_view records)
    {
        // The caller has cut off "< ", so what the recording shows as read from an agent becomes a
        // line that this agent writes.
        script += fmt::format("> {}\n", line);
        const std::size_t turn = records.find(R"("kind":"turn")");
        if (turn == records.npos)
            return;
        script += nextMessage;
        // The search starts at the turn's own record, because an earlier one may have a phase too.
        // The value is kept as raw JSON with its quotes, ready to be put behind "agent_state": in
        // a pattern.
        ends.push_back(testing::memberOf(records.substr(turn), "phase"));
    }

    std::string script;
    std::vector<std::string> ends; // of its turns
};

std::string start(RunningHost& host, std::string_view name, const Conversation& conversation)
{
    constexpr std::string_view message = R"(,"data":"Go")";
    // The opening wait takes "Go", and the wait behind each turn takes one "Go on". With two turns
    // the agent therefore reads three messages, and the last of them lets it reach its exit.
    if (name.starts_with("claude"))
        return host.startClaude(fmt::format("{}{}exit 0\n", nextMessage, conversation.script), message);
    std::string opening(RunningHost::acpOpening());
    // The recording speaks of session s1, while the common opening announces "native". Were that
    // word missing from the opening, find() would return npos and replace() would throw.
    opening.replace(opening.find("native"), 6, "s1");
    return host.startAcp(fmt::format(R"({}< "method":"session/prompt"
        take prompt id
        {}> {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
        exit 0)",
                                     opening, conversation.script),
                         message);
}

// Counts occurrences that don't overlap, as the search goes on behind the last match: "aa" is
// found once in "aaa". The part must not be empty, or the search would stay where it is for ever.
std::size_t countOf(std::string_view part, std::string_view text)
{
    std::size_t count = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + part.size()))
        ++count;
    return count;
}

// What a client shows that has nothing but the library of the app. It fails at the first record that this can't read.
std::string shownBy(const RunningHost& host, const std::string& database)
{
    // The client has to end by itself: its output is read until there is no more, and only then is
    // its exit status checked. Lines without "shown " in front are dropped.
    Program client({testing::builtProgram("session-client"), host.socket(), hexText(host.session().bytes()), database});
    std::string shown;
    while (const auto line = client.readLine())
        if (line->starts_with("shown "))
            shown += *line + '\n';
    EXPECT_EQ(client.wait(), 0) << client.errors();
    return shown;
}

TEST(AgentOutput, IsReadableWhateverItIs)
{
    struct Case {
        std::string_view conversation;
        std::vector<std::string> once; // each is one item, however many lines told of it
    };
    // The space at the end belongs to the pattern. Without it a kind of 1 would also be found in
    // "kind=12 ".
    const std::string edit = fmt::format("kind={} ", static_cast<int>(ProviderRecordKind::FileEdit));
    const std::string command = fmt::format("kind={} ", static_cast<int>(ProviderRecordKind::Command));
    const Case cases[] = {
        {"claude-turn", {"|Let me see.\n", "|I look \n", command}},
        {"claude-trouble", {"|Half\n", "|Compacted.\n", "|Model is at capacity · provider retry 2 of 10\n"}},
        {"claude-real-subagents", {R"(detail={"description":"Look"} )", "name=SendMessage "}},
        {"acp-session", {"|Hi\n", "|Hm\n", command, edit}},
    };
    RunningHost host;
    // One folder serves all conversations, but each gets a database named after it, so that a
    // client starts without what an earlier one has stored.
    const testing::TemporaryFolder databases;
    host.serve();
    for (const auto& [name, once] : cases) {
        SCOPED_TRACE(name);
        const Conversation conversation(name);
        ASSERT_THAT(start(host, name, conversation), HasSubstr(R"("state":"dispatched")"));
        for (const std::string& end : conversation.ends) {
            // Waiting for the recorded phase keeps "Go on" from being sent while the turn still
            // runs.
            host.statusUntil(fmt::format(R"("agent_state":{})", end));
            EXPECT_THAT(host.tell(R"("op":"session.message","data":"Go on")"), HasSubstr(R"("state":"dispatched")"));
        }
        EXPECT_THAT(host.statusUntil(R"("session_state":"ended")"), HasSubstr(R"("ended_by":"exited")"));
        const std::string shown = shownBy(host, databases / std::string(name).c_str());
        for (const std::string& part : once)
            EXPECT_EQ(countOf(part, shown), 1u) << part << "\n" << shown;
    }
}

TEST(AgentOutput, IsAnsweredWhenNobodyServesWhatItAsks)
{
    // 32 pieces of 65,536 bytes make 2,097,152 bytes. Pieces written with ">-" end without a line
    // break, so all of this lands inside the one record that is open around it.
    const std::string tooLong = fmt::format("repeat 32\n>- {}\nend\n", std::string(65'536, 'x'));
    const std::string claude = fmt::format(R"(<< "type":"user"
        > {{"type":"control_request","request_id":"r1","request":{{"subtype":"hook_callback","callback_id":"c"}}}}
        << "subtype":"error","request_id":"r1"
        > {{"type":"control_request","request_id":"r2","request":{{"subtype":"can_use_tool","tool_name":"Bash","tool_use_id":"t2","input":[]}}}}
        << "subtype":"error","request_id":"r2"
        >- {{"type":"control_request","request_id":"r3","request":{{"subtype":"can_use_tool","tool_name":"Write","tool_use_id":"t3","input":{{"content":"
        {}> "}}}}}}
        << "subtype":"error","request_id":"r3"
        > {{"type":"result","subtype":"success","session_id":"native","uuid":"end","is_error":false,"result":"I went on"}}
)",
                                           tooLong);
    // The same for JSON-RPC, where -32601 means an unknown method and -32602 invalid parameters.
    // The ids are a number in one place and a text in another, and have to come back in the type
    // in which they were sent. In the third request the id stands before the long title, and the
    // answer must name it although the line is too long.
    const std::string acp = fmt::format(R"({}< "method":"session/prompt"
        take prompt id
        > {{"jsonrpc":"2.0","id":1,"method":"fs/read_text_file","params":{{"sessionId":"native","path":"/etc/passwd"}}}}
        << "id":1,"error":{{"code":-32601
        > {{"jsonrpc":"2.0","id":"two","method":"session/request_permission","params":{{"sessionId":"native"}}}}
        << "id":"two","error":{{"code":-32602
        >- {{"jsonrpc":"2.0","id":3,"method":"session/request_permission","params":{{"sessionId":"native","options":[],"toolCall":{{"toolCallId":"t3","title":"
        {}> "}}}}}}
        << "id":3,"error":{{"code":-32602
        > {{"jsonrpc":"2.0","method":"session/update","params":{{"sessionId":"native","update":{{"sessionUpdate":"agent_message_chunk","content":{{"type":"text","text":"I went on"}}}}}}}}
        > {{"jsonrpc":"2.0","id":${{prompt}},"result":{{"stopReason":"end_turn"}}}}
)",
                                        RunningHost::acpOpening(), tooLong);
    RunningHost host;
    host.serve();
    for (const bool isAcp : {false, true}) {
        ASSERT_THAT(isAcp ? host.startAcp(acp, R"(,"data":"Go")") : host.startClaude(claude, R"(,"data":"Go")"),
                    HasSubstr(R"("state":"dispatched")"));
        host.statusUntil(R"("idle_outcome":"finished")");
        const std::string history = host.history();
        // One entry for each request of the script, so a refusal that is recorded twice fails here
        // as well as one that is missing.
        EXPECT_EQ(countOf(R"("name":"provider_request_refused")", history), 3u) << history;
        EXPECT_THAT(history, AllOf(HasSubstr("ProviderLineLimit"), HasSubstr("I went on")));
    }
}

TEST(AgentOutput, MayBeALineOfAQuarterOfAGigabyte)
{
    // 4000 pieces of 65,536 bytes are 262,144,000 bytes, or 250 MiB, in the text of a single
    // record on a single line.
    constexpr std::int64_t pieces = 4000;
    const std::string script = fmt::format(R"(<< "type":"user"
        >- {{"type":"assistant","session_id":"native","uuid":"u","message":{{"id":"m","role":"assistant","model":"x","content":[{{"type":"text","text":"
        repeat {}
        >- {}
        end
        > "}}]}}}}
        > {{"type":"result","subtype":"success","session_id":"native","uuid":"end","is_error":false}}
)",
                                           pieces, std::string(65'536, 'x'));
    RunningHost host;
    host.serve({}, {"ASAN_OPTIONS=quarantine_size_mb=1"}); // what was freed is no memory in use
    ASSERT_THAT(host.startClaude(script), HasSubstr(R"("state":"dispatched")"));
    // VmHWM is the highest resident size that the process has had, in kB. It doesn't fall again,
    // so a short peak during the long line is still there when it is read afterwards.
    const auto peak = [&] { return testing::readProcessStatus(host.daemon().id(), "VmHWM:"); };
    // The agent runs by now but waits for its first message, so this value includes the start of a
    // session and nothing of the long line.
    const std::int64_t before = peak();
    ASSERT_THAT(host.tell(R"("op":"session.message","data":"Go")"), HasSubstr(R"("state":"dispatched")"));
    int answers = 0;
    // Each round is a full question and answer while the line is still coming in. A daemon that
    // read the line in one go would answer few of them before the session is idle.
    while (!host.ask(fmt::format(R"("op":"session.status","target":{})", host.target)).contains(R"("idle")"))
        ++answers;
    EXPECT_GT(answers, 20) << "it had time for nobody else";
    // Both sides are in kB, so the limit is 64 MiB, about a quarter of the line. Holding the whole
    // text in memory even once would exceed it.
    EXPECT_LT(peak() - before, 64 * 1024);
    // The history has to own up to the cut: it names the field, its full length of 262,144,000
    // bytes and the 65,536 bytes that were kept.
    EXPECT_THAT(host.history(), AllOf(HasSubstr(fmt::format(R"("decoded_bytes":{},"kept_bytes":65536)", pieces * 65'536)),
                                      HasSubstr(R"("field":"text")")));
}

TEST(AgentOutput, ThatMakesNoSenseEndsItsAgentAlone)
{
    // The text also serves as the uuid and the message id, so it has to differ from call to call
    // within a script.
    const auto says = [](std::string_view text) {
        return fmt::format(R"(> {{"type":"assistant","session_id":"native","uuid":"{0}","message":{{"id":"{0}","role":"assistant","model":"m","content":[{{"type":"text","text":"{0}"}}]}}}})"
                           "\n",
                           text);
    };
    RunningHost host;
    host.serve();
    host.startAcp(testing::greeter());
    // Each start moves the host's target to the new session, so this one has to be remembered now
    // to be reached at the end.
    const std::string bystander = host.target;

    // The middle record breaks off after a name without a value, which no JSON parser can accept.
    // "After" is well formed, so its absence from the history shows that reading stopped at the
    // bad record.
    host.startClaude(fmt::format("{}{}> {{\"type\":\"assistant\",\"Private\"}}\n{}", nextMessage, says("Before"),
                                 says("After")),
                     R"(,"data":"Go")");
    EXPECT_THAT(host.statusUntil(R"("session_state":"ended")"), HasSubstr(R"("ended_by":"provider_protocol")"));
    EXPECT_THAT(host.history(), AllOf(HasSubstr("Before"), Not(HasSubstr("After")),
                                      HasSubstr("The provider returned an unsupported or incomplete response.")));
    // The log names the kind of error but must not quote the record, as agents write about private
    // work. "Private" stands in the broken line to reveal such a quotation.
    host.daemon().waitForError(R"("decoder_error":"SyntaxError")");
    EXPECT_THAT(host.daemon().errors(), Not(HasSubstr("Private")));

    // This string isn't passed through fmt, so its braces are single. The agent answers the
    // handshake with a version that isn't supported and is refused before it has a session to talk
    // in.
    EXPECT_THAT(host.startAcp(R"(< "method":"initialize"
        take id id
        > {"jsonrpc":"2.0","id":${id},"result":{"protocolVersion":99}})"),
                HasSubstr("Korvo stopped this agent before it started: it sent a response record Korvo could not accept "
                          "(UnsupportedProviderVersion)."));

    // Back to the first agent, which has to take a message and answer it although two others have
    // failed beside it.
    host.target = bystander;
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Hi")"), HasSubstr(R"("state":"dispatched")"));
    host.activityUntil("Hello 1");
}

} // namespace
} // namespace korvo
