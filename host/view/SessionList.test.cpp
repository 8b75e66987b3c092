/*
 * Sends list requests to listSessions and compares the replies, mostly as JSON text. The fixtures
 * write rows and meta records straight into the store, so a test can set up a state without
 * running an agent. SessionLists covers the content of a row, paging in both directions, the
 * search by id and refusals. ProjectFiles adds folders on disk and runs the event loop until the
 * answer no longer asks to wait.
 */
#include "host/view/SessionList.h"

#include "base/JsonValue.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Meta.h"
#include "host/view/testing/AppReaders.h"
#include "host/view/testing/SessionViewTest.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <set>
#include <sys/stat.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// Rows get their numbers in the order of insertion, starting at 1, and the tests use these numbers
// as cursors.
class SessionLists : public testing::SessionViewTest {
protected:
    // `members` is pasted right behind the fixed ones, so it has to be empty or start with a
    // comma.
    std::string list(const std::string& members = "", const Requester& by = {})
    {
        return ask(fmt::format(R"({{"id":"a","op":"session.list"{}}})", members),
                   [this](Call& call) { return listSessions(call, sources()); }, by);
    }

    // The number that the reply gives under this name, or 0.
    static std::uint64_t numberIn(std::string_view reply, std::string_view name)
    {
        Arena arena;
        const json::Value* const found = json::parse(reply, arena)->find(name);
        // The last page has no `next_after`, and the 0 that this gives ends the walk in
        // expectEachOnce.
        return found ? found->unsignedInteger().value() : 0;
    }

    std::vector<std::string> sessionsIn(std::string_view reply)
    {
        Arena arena;
        std::vector<std::string> ids;
        const json::Value tree = json::parse(reply, arena).value();
        for (const json::Value& session : tree.find("sessions")->elements())
            ids.emplace_back(session.find("target")->find("session")->string().value());
        return ids;
    }

    core::SessionTarget addNumbered(int number)
    {
        core::SessionTarget added = target(1);
        // The number overwrites the first bytes of both ids, so each number makes a session of its
        // own; the rest stays as in target(1).
        std::memcpy(added.session.value.data(), &number, sizeof number);
        std::memcpy(added.incarnation.value.data(), &number, sizeof number);
        store->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                       "VALUES(?,?,'claude','/p','/bin/a','running')",
                       added.session.text(), added.incarnation.text())
            .value();
        return added;
    }

    // Walks all pages, while with each a session starts and one ends.
    void expectEachOnce(bool newestFirst)
    {
        // At 128 to a page, 300 sessions take three pages: 128, 128 and the rest.
        constexpr int count = 300;
        std::set<std::string> expected;
        for (int number = 1; number <= count; ++number)
            expected.insert(addNumbered(number).session.text());
        // A multiset keeps a session that comes twice, and the comparison at the end then fails.
        std::multiset<std::string> seen;
        std::uint64_t after = 0;
        // 0 is both the first cursor and the sign of the end, so the first round needs a condition
        // of its own.
        for (int page = 1; page == 1 || after != 0; ++page) {
            const std::string reply =
                list(fmt::format(R"(,"after":{}{})", after, newestFirst ? "" : R"(,"overview_revision":0)"));
            const testing::AskedPage asked{host, after};
            EXPECT_EQ(newestFirst ? testing::faultOfSessionList(reply, asked)
                                  : testing::faultOfSessionOverview(reply, asked),
                      "");
            // Sessions that start during the walk aren't counted. Oldest first, numbers 301 and
            // 302 do turn up on the third page.
            for (const std::string& session : sessionsIn(reply))
                if (expected.contains(session))
                    seen.insert(session);
            after = numberIn(reply, "next_after");
            addNumbered(count + page);
            // After the first page this ends row 1, which has been listed already when going
            // oldest first and still lies ahead when going newest first.
            store->execute("UPDATE sessions SET state='ended' WHERE rowid=?", page).value();
            // Keeps a cursor that doesn't move on from looping for ever.
            ASSERT_LT(page, 10);
        }
        EXPECT_TRUE(std::ranges::equal(seen, expected));
    }
};

TEST_F(SessionLists, ShowEverythingThatIsKnownOfASession)
{
    // The parent is row 1 and the child row 2, so the child leads the reply and has `order` 2.
    const core::SessionTarget parent = addSession(1);
    const core::SessionTarget session = addChild(2, parent, "helper");
    const std::string id = session.session.text();
    const std::string run = session.incarnation.text();
    store->execute("UPDATE sessions SET cursor=17,project='/state/practice/12' WHERE id=?", id).value();
    store->execute("INSERT INTO provider_sessions(session,provider_id,phase,turn_id,turn_started_at,step_number,step_kind,"
                   "step_title,outcome) VALUES(?,'conversation','failed','turn',1500,3,'edit','Edit a.txt','failed')",
                   id)
        .value();
    store->execute("INSERT INTO session_runs(session,ordinal,incarnation,host,qualification,provider_version,"
                   "reviewed_version) VALUES(?,2,?,'h','unqualified','2.1','2.0')",
                   id, run)
        .value();
    store->execute("INSERT INTO session_origins(session,origin,root,notify) VALUES(?,'agent',?,1)", id,
                   parent.session.text())
        .value();
    // The kind is appended to the run so that the two requests get different ids. With both open,
    // the row is expected to say `question`.
    for (const std::string_view kind : {"approval", "question"})
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input) VALUES(?,?,?2||?3,?3,'{}')", id,
                       run, kind)
            .value();
    writeMetaText(*store, "session-created/v1/" + id, "1800000000").value();
    // `acceptEdits` is a known mode with its own label and risk, while `odd` isn't and shows as
    // "Unlisted mode".
    writeMetaText(*store, "session-permission/v1/" + id, R"({"mode":"acceptEdits","requested":"odd","phase":"awaiting"})")
        .value();
    writeMetaText(*store, "turn-failure/v1/" + id,
                  fmt::format(R"({{"incarnation":"{}","failure":{{"retry_at":5,"reason":"rate_limit"}}}})", run))
        .value();
    // Three events give `state_seq` 3. The queued text is one letter longer than the 160 that a
    // row shows, so it comes back cut and marked as truncated.
    ASSERT_TRUE(inTransaction([&]() -> Outcome {
        TRY(applySessionEvent(*store, session, {SessionCause::IncarnationStarted}, now));
        TRY(applySessionEvent(*store, session, {.cause = SessionCause::TurnStarted}, now));
        AttentionRequest question{.id = "q", .kind = AttentionKind::Question, .sourceId = "s"};
        TRY(applySessionEvent(*store, session, {.cause = SessionCause::RequestOpened, .request = question}, now));
        return enqueueTask(*store, command("queued", session), std::string(161, 'x'), true);
    }));

    const std::string reply = list();
    EXPECT_EQ(testing::faultOfSessionList(reply, {host}), "");
    const std::string expected = fmt::format(
        R"({{"target":{{"host":"{0}","session":"{1}","incarnation":"{2}"}},"provider":"claude",)"
        R"("project":"/state/practice/12","project_name":"12","state":"running","session_state":"waiting_input",)"
        R"("state_seq":3,"waiting_input":{{"id":"q","kind":"question","source":"session","source_id":"s"}},)"
        R"("cursor":17,"order":2,"created_at":1800000000,"provider_session_id":"conversation","agent_state":"failed",)"
        R"("last_failure":{{"reason":"rate_limit","retry_at":5}},"label":"Practice","practice":true,)"
        R"("turn_started_at":1500,"step":{{"number":3,"kind":"edit","title":"Edit a.txt"}},"outcome":"failed",)"
        R"("permission_mode":{{"mode":"acceptEdits","label":"Accept edits","risk":"elevated","phase":"awaiting",)"
        R"("requested":"odd","requested_label":"Unlisted mode"}},)"
        R"("queued":[{{"command":"{3}","state":"held","text":"{4}","truncated":true}}],"parent":"{5}","name":"helper",)"
        R"("blocked":true,"waiting":"question","run":2,"place":{{"host":"h","kind":"direct","vm":""}},)"
        R"("origin":"agent","root":"{5}","notifies":true,)"
        R"("provider_qualification":{{"state":"unqualified","version":"2.1","reviewed":"2.0"}}}})",
        host.text(), id, run, queuedTaskId("queued"), std::string(160, 'x'), parent.session.text());
    // The comma and brace behind the row make sure that another session follows it.
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"({{"id":"a","ok":true,"after":0,"sessions":[{},{{)", expected)));
}

TEST_F(SessionLists, SayHowASessionEnded)
{
    const core::SessionTarget session = addSession(1, "terminal");
    const std::string run = session.incarnation.text();
    // 137 is 128 + 9, while 128 and 193 lie just outside the signals' range of 129 to 192. Of the
    // records, the one without a status is ignored, the one with provider_limit overrides the
    // status and drops the signal, and those of another run or with an unknown reason change
    // nothing.
    const struct {
        std::string status;
        std::string record;
        std::string end;
    } cases[] = {
        {"137", "", R"("ended_by":"signal","exit_status":137,"signal":9)"},
        {"128", "", R"("ended_by":"exit_error","exit_status":128)"},
        {"193", "", R"("ended_by":"exit_error","exit_status":193)"},
        {"127", "", R"("ended_by":"launch_failed","exit_status":127)"},
        {"-1", "", R"("ended_by":"host_stopped","exit_status":-1)"},
        {"NULL", run + ";exited;0;0;", R"("ended_by":"host_stopped")"},
        {"137", run + ";provider_limit;70;64;A;B",
         R"("ended_by":"provider_limit","exit_status":137,"limit_bytes":64,"observed_bytes":70,"detail":"A;B")"},
        {"0", "another run;stop_requested;0;0;", R"("ended_by":"exited","exit_status":0)"},
        {"0", run + ";tired;0;0;", R"("ended_by":"exited","exit_status":0)"},
    };
    for (const auto& each : cases) {
        // The statuses are bound as text, so the word NULL is turned into a real one in the
        // statement.
        store->execute("UPDATE sessions SET state='ended',exit_status=CASE ?1 WHEN 'NULL' THEN NULL ELSE ?1 END",
                       each.status)
            .value();
        writeMetaText(*store, "session-end/v1/" + session.session.text(), each.record).value();
        const std::string reply = list();
        // The closing brace is part of what is looked for, so a surplus member, such as a signal
        // left over, fails the test.
        EXPECT_THAT(reply, HasSubstr(fmt::format(R"("end":{{{}}})", each.end)));
        EXPECT_THAT(reply, HasSubstr(R"("shell":"agent")"));
        EXPECT_EQ(testing::faultOfSessionList(reply, {host}), "");
    }
}

TEST_F(SessionLists, GiveEachSessionOnceNewestFirstWhileOthersComeAndGo)
{
    expectEachOnce(true);
}

TEST_F(SessionLists, GiveEachSessionOnceOldestFirstWhileOthersComeAndGo)
{
    expectEachOnce(false);
}

TEST_F(SessionLists, EndEarlyRatherThanGrowTooLarge)
{
    // addNumbered runs as an argument, so the row exists before the update. Two projects of some
    // 900'000 characters fit into a reply, three don't.
    for (int number = 1; number <= 3; ++number)
        store->execute("UPDATE sessions SET project=? WHERE id=?", std::string(900'000, 'p') + "/x",
                       addNumbered(number).session.text())
            .value();
    const std::string first = list(R"(,"overview_revision":0)");
    EXPECT_EQ(sessionsIn(first).size(), 2u);
    // Without a revision the order is newest first, and a cursor of 2 + 1 covers rows 2 and 1, the
    // same two as before.
    const std::string second = list(fmt::format(R"(,"after":{})", numberIn(first, "next_after") + 1));
    EXPECT_EQ(numberIn(first, "next_after"), 2u);
    EXPECT_EQ(sessionsIn(second).size(), 2u);
}

TEST_F(SessionLists, FindASessionByTheBeginningOfItsId)
{
    const std::string first = addSession(0xAB).session.text();
    const std::string second = addSession(0xAC).session.text();
    EXPECT_THAT(list(R"(,"name":"AB")"), HasSubstr(fmt::format(R"("target":{{"host":"{}","session":"{}")", host.text(), first)));
    EXPECT_THAT(list(fmt::format(R"(,"name":"{}")", second)), HasSubstr(second));
}

TEST_F(SessionLists, RefuseWhatMakesNoSense)
{
    addSession(0xAB);
    addSession(0xAC);
    // Both ids begin with `a`, which makes it ambiguous. The zeros are 33 digits, one more than
    // the longest id, and 9223372036854775808 is one more than a signed 64-bit number holds.
    const struct {
        std::string_view members;
        std::string_view error;
    } cases[] = {
        {R"(,"name":"a")", "AmbiguousSession"},
        {R"(,"name":"b")", "SessionNotFound"},
        {R"(,"name":"")", "InvalidTarget"},
        {R"(,"name":"g")", "InvalidTarget"},
        {R"(,"name":"000000000000000000000000000000000")", "InvalidTarget"},
        {R"(,"name":"a","after":1)", "InvalidCursor"},
        {R"(,"after":9223372036854775808)", "InvalidCursor"},
        {R"(,"overview_revision":9999)", "OverviewChanged"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(list(std::string(each.members)), each.error) << each.members;
    // A request by an agent is refused before its cursor or name is looked at.
    EXPECT_EQ(list("", {.agent = AgentIdentity{target(1).session, {}}}), "UnknownOperation");
}

TEST_F(SessionLists, FailForADamagedSessionAlone)
{
    const core::SessionTarget damaged = addSession(1);
    addSession(2);
    writeMetaText(*store, "session-state/v1/" + damaged.session.text(), "{").value();
    // One broken record fails the whole page that it would be on. The second request starts behind
    // row 1 and so leaves it out.
    EXPECT_EQ(list(), "UnexpectedEndOfInput");
    EXPECT_THAT(list(R"(,"after":1,"overview_revision":0)"), HasSubstr(target(2).session.text()));
}

// The projects' own files are read by a worker, and nobody waits long for them.
class ProjectFiles : public SessionLists {
protected:
    std::string addProject(int number, const std::string& name)
    {
        const std::string project = folder / name.c_str();
        std::filesystem::create_directories(project);
        store->execute("UPDATE sessions SET project=? WHERE id=?", project, addNumbered(number).session.text()).value();
        return project;
    }

    // What the reply is once everything that it waits for has arrived.
    std::string listWaiting()
    {
        // Each round asks anew with a call of its own, as an answer that waits carries no rows.
        for (;;) {
            testing::TestCall call(R"({"id":"a","op":"session.list"})");
            const auto answer = listSessions(call.call, sources());
            if (!answer || !answer->waitsUntil())
                return testing::textOf(answer);
            EXPECT_EQ(*answer->waitsUntil(), call.call.now.monotonic + 250'000'000);
            // Cleared before the loop runs, or an arrival from the round before would end this
            // wait at once.
            arrived = false;
            while (!arrived)
                loop->pass(seconds(10)).value();
        }
    }
};

TEST_F(ProjectFiles, NameTheRepositoryOfAWorktree)
{
    std::ofstream(addProject(1, "x") + "/.git") << "gitdir: /r/repository/.git/worktrees/x\n";
    // No .git file is written here; both names come from the path, around `.worktrees`.
    addProject(2, "b/.worktrees/feature");
    ::mkfifo((addProject(3, "pipe") + "/.git").c_str(), 0600); // to which nobody ever writes
    std::ofstream(folder / "elsewhere") << "gitdir: /r/other/.git/worktrees/link\n";
    std::filesystem::create_symlink(folder / "elsewhere", addProject(4, "link") + "/.git");

    EXPECT_THAT(list(), HasSubstr(R"("project_name":"x",)")); // before anything was read
    const std::string reply = listWaiting();
    EXPECT_THAT(reply, HasSubstr(R"("project_name":"repository","worktree":"x")"));
    EXPECT_THAT(reply, HasSubstr(R"("project_name":"b","worktree":"feature")"));
    // `state` directly behind the name shows that no worktree is given: the pipe yields nothing,
    // and the link isn't followed although its target names one.
    EXPECT_THAT(reply, HasSubstr(R"("project_name":"pipe","state")"));
    EXPECT_THAT(reply, HasSubstr(R"("project_name":"link","state")"));
}

} // namespace
} // namespace korvo::host
