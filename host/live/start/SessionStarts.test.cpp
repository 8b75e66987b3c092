#include "host/live/start/SessionStarts.h"

#include "base/testing/StandInAgent.h"
#include "host/live/SessionControl.h"
#include "host/live/testing/LiveTest.h"
#include "host/platform/Processes.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/process/testing/GuardedHost.h"
#include "host/request/Reply.h"
#include "host/request/testing/TestCall.h"
#include "host/session/RuntimeSync.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using testing::TestCall;

// The client's side: what it is told in the end.
class ToldClient final : public Answers {
public:
    void answer(const ReplyAddress&, std::string_view reply) override { told = reply; }
    void refuse(const ReplyAddress& address, Error error, bool notDispatched, const ErrorDetail& detail) override
    {
        Arena arena;
        told = writeErrorReply(arena, address.request, error, notDispatched, detail).value();
    }

    std::string told;
};

class SessionStartsTest : public testing::LiveTest {
protected:
    SessionStartsTest()
    {
        korvo::testing::putStandInAgent(program, "exit 3");
        bumpProviderAuthorityEpoch(*store).value(); // as each start of a daemon does
        services.workers = &workers;
        services.commandSettled = [this](std::string_view command) { starts.settled(command); };
    }

    ~SessionStartsTest() override
    {
        for (LiveSession* const session : sessions.all())
            (void)controlSessionProcess(*session, ProcessControl::Kill).has_value(); // it may be ending
        until([&] { return sessions.all().empty(); });
    }

    static std::string makeFolder(const std::string& path)
    {
        std::filesystem::create_directory(path);
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
        return path;
    }

    void until(const std::function<bool()>& isDone)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!isDone() && std::chrono::steady_clock::now() < end)
            loop->pass(milliseconds(5)).value();
        ASSERT_TRUE(isDone());
    }

    // What the client of a start hears, with these members besides the usual ones.
    std::string start(std::string_view members, const Requester& by = {})
    {
        TestCall call(fmt::format(R"({{"id":"a","op":"session.start","command_id":"c{}",{}}})", ++calls, members), by);
        client.told.clear();
        const auto answer = starts.start(call);
        if (!answer)
            return std::string(
                writeErrorReply(call.arena, "a", answer.error(), !call.call.dispatched, call.call.detail).value());
        until([&] { return !client.told.empty(); });
        return client.told;
    }

    std::string acp(std::string_view more = {}) const
    {
        return fmt::format(R"("provider":"acp","executable":"{}","project":"{}"{})", program, project, more);
    }

    const std::string state = makeFolder(folder / "state");
    const std::string project = makeFolder(folder / "project");
    const std::string program = folder / "agent";
    korvo::testing::GuardedHost guarded{state};
    Workers workers{*loop};
    CommandJournal commands{*store, host};
    ToldClient client;
    const ExecutablePins pins;
    SessionStarts starts{{.sessions = sessions,
                          .commands = commands,
                          .answers = client,
                          .workers = workers,
                          .pins = pins,
                          .places = {.stateFolder = state, .executable = "/korvo-host", .offersMcp = false}}};
    int calls = 0;
};

TEST_F(SessionStartsTest, LeaveNothingWhenTheStoreRefusesToWriteThemDown)
{
    const std::string before = everything();
    for (const char* const table : {"sessions", "session_runs", "agent_credentials", "runtime_checkpoints", "commands"}) {
        const std::string trigger = fmt::format("CREATE TRIGGER refuses BEFORE INSERT ON {} BEGIN SELECT "
                                                "RAISE(ABORT,'no'); END",
                                                table);
        store->runScript(trigger.c_str()).value();
        EXPECT_THAT(start(acp()), HasSubstr(R"("not_dispatched":true)")) << table;
        store->runScript("DROP TRIGGER refuses").value();
        EXPECT_EQ(everything(), before) << table;
        EXPECT_TRUE(std::filesystem::is_empty(state + "/assets"));
        until([] {
            korvo_host_spawn_reap_cancelled();
            return processesBelow(::getpid()).empty();
        });
    }
    EXPECT_TRUE(sessions.all().empty());
    EXPECT_THAT(start(acp()), HasSubstr(R"("ok":true)")) << "nothing else is in the way";
}

TEST_F(SessionStartsTest, AreRefusedByNameBeforeAnythingRuns)
{
    std::ofstream(folder / "file") << "not a program";
    std::filesystem::copy_file(program, folder / "grok");
    std::filesystem::create_symlink(folder / "grok", folder / "renamed");
    const std::string there = fmt::format(R"("provider":"acp","executable":"{}","project":)", program);
    const auto runs = [&](std::string_view path) {
        return fmt::format(R"("provider":"acp","project":"{}","executable":"{}")", project, path);
    };
    const struct {
        std::string members;
        std::string_view refusal;
    } cases[] = {
        {there + R"("tmp")", R"("RelativePath","not_dispatched":true,"detail":{"path":"tmp","field":"project"})"},
        {there + '"' + folder.path().string() + '"', "ProjectHoldsHostState"},
        {there + '"' + state + '"', "ProjectHoldsHostState"},
        {there + '"' + program + '"', "ProjectNotDirectory"},
        {there + R"("/nowhere")", "ProjectNotFound"},
        {runs("/nowhere"), "ExecutableNotFound"},
        {runs(folder / "file"), "ExecutableNotExecutable"},
        {runs("agent"), R"("RelativePath","not_dispatched":true,"detail":{"path":"agent","field":"executable"})"},
        {runs(folder / "renamed"), "GrokNotQualified"},
        {acp(R"(,"data":"")"), "EmptyInput"},
        {acp(fmt::format(R"(,"data":"{}")", std::string(65'536, 'x'))), R"("InputLimit","not_dispatched":true,"detail":{"limit":65536,"size":65)"},
        {acp(R"(,"settings":{"permission":"plan"})"), "UnsupportedPermissionMode"},
        {acp(R"(,"settings":{"model":"m"})"), "UnsupportedProviderSettings"},
        {fmt::format(R"("provider":"claude","project":"{}","settings":{{"permission":"bypassPermissions"}})", project),
         "PermissionConfirmationRequired"},
        {acp(R"(,"account_id":"mine")"), "UnknownAccount"},
    };
    const std::string before = everything();
    for (const auto& [members, refusal] : cases)
        EXPECT_THAT(start(members), HasSubstr(refusal)) << members.substr(0, 200);
    EXPECT_THAT(start(acp(), {.agent = AgentIdentity(), .limited = true}), HasSubstr("UnknownOperation"));
    EXPECT_EQ(everything(), before);
}

TEST_F(SessionStartsTest, KeepAVerdictThatCantBeStoredYet)
{
    korvo::testing::putStandInAgent(folder / "claude", "exit 3\n[--version]\n> 2.1.303 (Claude Code)");
    TestCall call(fmt::format(R"({{"id":"a","op":"session.start","command_id":"c","provider":"claude","executable":"{}",)"
                              R"("project":"{}"}})",
                              folder / "claude", project));
    store->hold(true);
    ASSERT_TRUE(starts.start(call.call).value().isLater());
    // Behind the look at the files comes the judging of the program, and behind that this.
    bool isJudged = false;
    const auto judged = [&](int) { isJudged = true; };
    const auto looked = [&](int) { workers.submit(WorkerLane::Providers, [] { return 0; }, judged).value(); };
    workers.submit(WorkerLane::Projects, [] { return 0; }, looked).value();
    until([&] { return isJudged; });
    EXPECT_EQ(client.told, "");
    EXPECT_TRUE(starts.isUnderWay("c"));

    store->hold(false);
    until([&] { return !client.told.empty(); });
    EXPECT_THAT(client.told, Not(HasSubstr("Storage")));
    EXPECT_EQ(rows("SELECT provider,version FROM provider_qualifications"), "claude|2.1.303");
}

TEST_F(SessionStartsTest, GiveANameToOneSessionOnly)
{
    const auto& [own, session, run] = target(1);
    const std::string same = fmt::format(R"("target":{{"host":"{}","session":"{}","incarnation":"{}"}},)", own.text(),
                                         session.text(), run.text());
    const auto begin = [&](std::string_view command) {
        TestCall call(fmt::format(R"({{"id":"a","op":"session.start","command_id":"{}",{}{}}})", command, same, acp()));
        return starts.start(call.call);
    };
    EXPECT_TRUE(begin("one").value().isLater());
    EXPECT_EQ(begin("two").error(), Error::InvalidTarget) << "the first isn't stored yet";
    until([&] { return client.told.contains(R"("ok":true)"); });
    EXPECT_EQ(begin("two").error(), Error::InvalidTarget);
}

} // namespace
} // namespace korvo::host
