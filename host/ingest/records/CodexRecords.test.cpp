/*
 * Feeds Codex records as JSON lines through the ingest and checks two things: the words told for
 * each, or the name of the error, and the rows left in the store. The fixture begins with a
 * session in turn-1, and its helpers write rows that a record is then matched against. In the
 * tables of cases one store serves the whole loop, so a case may depend on those before it.
 */
#include "host/ingest/requests/CodexItems.h"
#include "host/ingest/testing/RecordTest.h"

namespace korvo::host {
namespace {

class CodexRecords : public testing::RecordTest {
protected:
    void SetUp() override
    {
        start(AgentKind::Codex);
        beginTurn("turn-1");
    }

    // A record with the digest of the line that it came from.
    std::string lifecycle(char digest, std::string_view members)
    {
        // The digest is one character 32 times over. Two calls with the same character count as
        // the same line read twice, and another character as another line with perhaps the same
        // members.
        return record(fmt::format(R"({{"lifecycle_digest":"{}",{}}})", std::string(32, digest), members));
    }

    // A reply is accepted only when such a row is there. The row is left without a reply, so the
    // next one counts as the first.
    void sendRequest(std::string_view id)
    {
        store->execute("INSERT INTO provider_rpc(session,incarnation,id,request) VALUES(?,?,?,zeroblob(32))",
                       session.session.text(), session.incarnation.text(), id)
            .value();
    }

    // Writes the row directly instead of sending a request record, so a test can choose a state, a
    // parent or an input such as `[]`. An empty parent stands for a request of the main
    // conversation.
    void ask(std::string_view id, std::string_view kind, std::string_view input, std::string_view state = "pending",
             std::string_view parent = "", std::optional<std::string_view> command = {})
    {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state,parent,command_id) "
                       "VALUES(?,?,?,?,?,?,?,?)",
                       session.session.text(), session.incarnation.text(), id, kind, input, state, parent, command)
            .value();
    }

    void command(std::string_view id, std::string_view op)
    {
        store->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) VALUES(?,X'00',?,?,?,"
                       "'dispatched')",
                       id, session.session.text(), session.incarnation.text(), op)
            .value();
    }
};

// The order of the cases matters, as each meets the rows of the earlier ones. An end before its
// start is refused. Start `a` is then bound, and only `a` may repeat it; end `c` likewise, so `b`
// and `d` are refused. The case with turn-0 has the right digest but another owner. Tool `q` may
// name thread `h` again, yet changes nothing.
TEST_F(CodexRecords, BindTurnsAndSubAgentsOnce)
{
    struct Case {
        char digest;
        std::string_view members;
        std::string_view told;
    };
    constexpr std::string_view wrong = "ProviderTurnMismatch";
    constexpr Case cases[]{
        {'a', R"("kind":"turn","name":"turn/completed","event_id":"x1","turn_id":"turn-1")", wrong},
        {'a', R"("kind":"turn","name":"turn/started","event_id":"x1","turn_id":"turn-1")", "turn turn/started"},
        {'a', R"("kind":"turn","name":"turn/started","event_id":"x1","turn_id":"turn-1")", "turn turn/started"},
        {'b', R"("kind":"turn","name":"turn/started","event_id":"x1","turn_id":"turn-1")", wrong},
        {'a', R"("kind":"turn","name":"turn/started","event_id":"x1","turn_id":"turn-0","scope":"historical")", wrong},
        {'c', R"("kind":"turn","name":"turn/completed","event_id":"x1","turn_id":"turn-1")", "turn turn/completed"},
        {'c', R"("kind":"turn","name":"turn/completed","event_id":"x1","turn_id":"turn-1")", "turn turn/completed"},
        {'d', R"("kind":"turn","name":"turn/completed","event_id":"x1","turn_id":"turn-1")", wrong},
        {'a', R"("kind":"turn","name":"turn/started","turn_id":"turn-1")", "MissingProviderIdentity"},
        {'0', R"("kind":"status","name":"subAgentThread","native_thread":"h","parent_tool_id":"p")",
         "status subAgentThread"},
        {'9', R"("kind":"status","name":"subAgentThread","native_thread":"h","parent_tool_id":"q")",
         "status subAgentThread"},
        {'e', R"("kind":"status","name":"subAgentTurn","text":"started","native_thread":"h")",
         "MissingProviderIdentity"},
        {'e', R"("kind":"status","name":"subAgentTurn","text":"started","native_thread":"h","event_id":"x1")",
         "status subAgentTurn"},
        {'f', R"("kind":"status","name":"subAgentTurn","text":"failed","native_thread":"h","event_id":"x1")",
         "status subAgentTurn"},
    };
    for (const Case& test : cases)
        EXPECT_EQ(lifecycle(test.digest, test.members), test.told) << test.digest << " " << test.members;
    // Three rows come of all these cases, in the order in which they were bound. The thread still
    // belongs to `p` with digest `0`, although `q` came later, and has no end. Its turn belongs to
    // `h` and ended with `f`, since any text but `started` is an end.
    EXPECT_EQ(rows("SELECT command,CAST(started AS TEXT),CAST(completed AS TEXT) FROM codex_turns ORDER BY rowid"),
              fmt::format("turn-1|{}|{}\np|{}|-\nh|{}|{}", std::string(32, 'a'), std::string(32, 'c'),
                          std::string(32, '0'), std::string(32, 'e'), std::string(32, 'f')));

    // Another Codex turn, x2, may belong to the same turn-1, so only the limit can refuse it. A
    // count of 65536 is full, while 65535 leaves room for just this one.
    const std::string_view next = R"("kind":"turn","name":"turn/started","event_id":"x2","turn_id":"turn-1")";
    store->execute("UPDATE provider_authority_counts SET count=65536 WHERE kind='codex'").value();
    EXPECT_EQ(lifecycle('a', next), "ProviderIdentityLimit");
    store->execute("UPDATE provider_authority_counts SET count=65535 WHERE kind='codex'").value();
    EXPECT_EQ(lifecycle('a', next), "turn turn/started");
}

TEST_F(CodexRecords, AnswerEachRequestOfTheHostOnce)
{
    const auto reply = [&](std::string_view data, std::string_view id = "korvo-initialize-v1") {
        return record(
            fmt::format(R"({{"kind":"control","request_id":"{}","control_status":"success","data":{}}})", id, data));
    };
    // Nothing has been sent yet, so there is no row that this reply could answer.
    EXPECT_EQ(reply(R"({"a":1})"), "UnexpectedProviderResponse");
    sendRequest("korvo-initialize-v1");
    EXPECT_EQ(reply(R"({"a":1,"b":2})"), "control korvo-initialize-v1 success");
    // The data is compared by content and not by its text: the same members in another order are a
    // repeat, which tells nothing. A different value for `a` is a conflict.
    EXPECT_EQ(reply(R"({"b":2,"a":1})"), "") << "it says the same again";
    EXPECT_EQ(reply(R"({"a":2})"), "ProviderResponseConflict");

    // Both prompts are waiting, but the session is in turn-1. The reply to the other is taken
    // without an error and without a word.
    sendRequest("korvo-prompt-turn-0");
    sendRequest("korvo-prompt-turn-1");
    EXPECT_EQ(reply("{}", "korvo-prompt-turn-0"), "") << "the prompt of an earlier turn";
    EXPECT_EQ(reply("{}", "korvo-prompt-turn-1"), "control korvo-prompt-turn-1 success");
}

// A Codex cancellation must fit the request's thread or parent tool: `main` is closed from s1 but
// not from sub-agent thread `h`, and `plain` only when `p` is named. OpenCode also needs a fitting
// name if there is one, so a question's reply doesn't close an approval. For Acp and Claude the id
// is enough. An id that isn't stored passes.
TEST_F(CodexRecords, CloseOnlyTheRequestsOfTheirOwnConversation)
{
    struct Case {
        AgentKind agent;
        std::string_view members;
        bool closes;
    };
    constexpr Case cases[]{
        {AgentKind::Codex, R"("request_id":"main","session_id":"s1")", true},
        {AgentKind::Codex, R"("request_id":"main","session_id":"s1","native_thread":"h")", false},
        {AgentKind::Codex, R"("request_id":"plain","parent_tool_id":"p")", true},
        {AgentKind::Codex, R"("request_id":"plain")", false},
        {AgentKind::Codex, R"("request_id":"broken","parent_tool_id":"p")", false},
        {AgentKind::Codex, R"("request_id":"unknown")", true},
        {AgentKind::OpenCode, R"("request_id":"plain","parent_tool_id":"p","name":"permission.replied")", true},
        {AgentKind::OpenCode, R"("request_id":"plain","parent_tool_id":"p","name":"question.replied")", false},
        {AgentKind::OpenCode, R"("request_id":"plain","parent_tool_id":"p")", true},
        {AgentKind::Acp, R"("request_id":"plain")", true},
        {AgentKind::Claude, R"("request_id":"plain")", true},
    };
    ask("main", "approval", R"({"threadId":"s1"})");
    ask("plain", "approval", "{}", "pending", "p");
    // The input isn't an object, so no thread can be read from it. The request then stays open
    // even though the parent is right.
    ask("broken", "approval", "[]", "pending", "p");
    // The requests are stored once for all cases. `plain` is cancelled several times, so an
    // earlier cancellation doesn't keep a later one from being told.
    for (const Case& test : cases) {
        runtime.kind = test.agent;
        const std::string told = record(fmt::format(R"({{"kind":"approval_cancelled",{}}})", test.members));
        // Both checks are needed: an error's name would pass the first where nothing should close,
        // and the second where something should.
        EXPECT_EQ(told.starts_with("approval_cancelled "), test.closes) << test.members << ": " << told;
        EXPECT_EQ(told == "status provider_resolution_ignored", !test.closes) << test.members << ": " << told;
    }
}

// The answer to a followup question goes out as a prompt, so the reply to that prompt settles the
// question under the question's own id. Success names only the question. A failure with code
// -32600 fails both the turn and the question, while one with -1 gives only a status and leaves
// the question unsettled.
TEST_F(CodexRecords, SettleAFollowupByThePromptThatAnswersIt)
{
    const std::string question = followupQuestionId(session.incarnation, "n:7");
    const auto reply = [](std::string_view members) {
        return fmt::format(R"({{"request_id":"korvo-prompt-turn-1",{}}})", members);
    };
    struct Case {
        std::string_view reply;
        std::string told;
    };
    const Case cases[]{
        {R"("kind":"control","control_status":"success","data":{})", fmt::format("control {} success", question)},
        {R"("kind":"turn","phase":"failed","control_status":"failed","data":{"code":-32600})",
         fmt::format("turn korvo-prompt-turn-1 failed\ncontrol {} failed", question)},
        {R"("kind":"turn","phase":"failed","control_status":"failed","data":{"code":-1})",
         "status korvo-prompt-turn-1 failed"},
    };
    EXPECT_EQ(record(R"({"kind":"question","request_id":"n:7","data":{"korvoQuestionMode":"followup"}})"),
              fmt::format("question {}", question));
    // Together these rows link the prompt to the question: the turn's command is an answer, its
    // prompt has been sent, and the question names that command. The update has no condition, so
    // the question has to be stored before it.
    command("turn-1", "session.answer");
    sendRequest("korvo-prompt-turn-1");
    store->runScript("UPDATE provider_requests SET state='uncertain',command_id='turn-1'").value();
    for (const Case& test : cases) {
        // Without this the second case would be held against the reply stored by the first, and be
        // a conflict.
        store->runScript("UPDATE provider_rpc SET reply=X''").value();
        EXPECT_EQ(record(reply(test.reply)), test.told) << test.reply;
    }
    // The command still says that it answers a question, but the stored input no longer has the
    // followup mode. The two contradict each other, which is reported as an error of the store.
    store->runScript("UPDATE provider_requests SET input='{}'; UPDATE provider_rpc SET reply=X''").value();
    EXPECT_EQ(record(reply(cases[0].reply)), "CorruptStorage");
}

TEST_F(CodexRecords, ShowWhatAnApprovalIsAbout)
{
    const std::string_view edit =
        R"({"kind":"file_edit","tool_id":"i1","tool_status":"running","name":"fileChange","data":{"changes":[{"path":"/home/me/project/a","diff":"+a","kind":{"type":"add"}}]}})";
    // The approval itself doesn't say which files change. It shares the id i1 with the edit, which
    // has to come first for its changes to be found.
    const std::string_view approval =
        R"({"kind":"approval","name":"fileChange","tool_id":"i1","request_id":"n:1","data":{"itemId":"i1","availableDecisions":["accept"]}})";
    EXPECT_EQ(record(fmt::format("{}\n{}", edit, approval)),
              "file_edit i1 running fileChange\napproval i1 fileChange");
    EXPECT_EQ(record(approval), "") << "it's stored already";
    // The review is complete only because the edit's path and diff were joined to the approval.
    // The summary has the path shortened to `a`.
    EXPECT_EQ(rows("SELECT json_extract(input,'$.korvoReview.complete'),approvable,summary FROM provider_requests"),
              "1|1|fileChange a");
    EXPECT_EQ(record(R"({"kind":"approval","name":"fileChange","request_id":"n:2","data":[]})"),
              "InvalidProviderMessage");
}

} // namespace
} // namespace korvo::host
