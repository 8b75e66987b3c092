#include "host/live/delivery/SessionCommands.h"

#include "base/testing/Flushes.h"
#include "base/testing/SeededRandom.h"
#include "base/testing/SettableClock.h"
#include "base/testing/StandInAgent.h"
#include "host/live/LiveSessions.h"
#include "host/live/recovery/AdoptedRuntime.h"
#include "host/process/testing/GuardedHost.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/request/testing/TestCall.h"
#include "host/session/QueuedTasks.h"
#include "host/session/SessionTransitions.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"
#include "host/store/Schema.h"

#include <chrono>
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/socket.h>
#include <unistd.h>

// What clients say to running agents: over the real store and loop to the other end of the agent's socket.
namespace korvo::host {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;
using testing::TestCall;

class AgentInput : public testing::SessionTest, public Answers {
protected:
    AgentInput()
    {
        createSearchTable(*store);
        database.durability()
            .start(Store::open(database, Store::Access::readWrite).value(),
                   [this] { loop->post([this] { sessions.storeMoved(); }); })
            .value();
        services.commandSettled = [this](std::string_view command) { commands.settled(command); };
    }
    ~AgentInput() override { database.durability().stop(); }

    // An agent that is ready, and its end of the connection.
    struct Agent {
        core::SessionTarget session;
        FileDescriptor connection;
    };

    Agent start(Byte number = 1, AgentKind kind = AgentKind::Claude)
    {
        const core::SessionTarget session = addSession(number, nameOf(kind));
        const std::string id = session.session.text();
        store->execute("INSERT INTO provider_sessions(session,phase) VALUES(?,'finished')", id).value();
        store->execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", id, session.incarnation.text())
            .value();
        inTransaction([&]() -> Outcome {
            TRY(applySessionEvent(*store, session, {.cause = SessionCause::IncarnationStarted}, now));
            return applySessionEvent(
                *store, session, {.cause = SessionCause::ProviderConfirmed, .outcome = TurnOutcome::Finished}, now);
        }).value();

        std::array<int, 2> ends{};
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends.data()), 0);
        auto live = std::make_unique<LiveSession>();
        live->slot = {.target = session, .provider = *valueNamed<ProviderKind>(nameOf(kind)), .agent = AgentState()};
        live->runtime = {.kind = kind, .project = "/home/me/project", .conversation = "native", .isReady = true};
        if (kind == AgentKind::Acp)
            live->runtime.translation = AcpState();
        live->errorPlace = *sessions.freePlace();
        live->isStartSettled = true;
        live->connection = FileDescriptor(ends[0]);
        sessions.add(std::move(live));
        return {session, FileDescriptor(ends[1])};
    }

    // As if the session had just been started with this text, by that command.
    void prompt(const Agent& agent, std::string_view start, std::string_view text)
    {
        NewCommand begun = command(start, agent.session);
        begun.op = Method::SessionStart;
        inTransaction([&] { return insertCommand(*store, begun); }).value();
        LiveSession& session = *sessions.find(agent.session);
        session.startCommand = start;
        session.firstPrompt = text;
        session.isStartSettled = false;
        sessions.wake(session);
    }

    // Sends a request, whose answer is then in `replies` under its command.
    void send(const Agent& to, std::string_view op, std::string_view command, std::string_view more)
    {
        const auto& [host, session, incarnation] = to.session;
        TestCall call(fmt::format(R"({{"id":"{0}","op":"session.{1}","command_id":"{0}","target":{{"host":"{2}",)"
                                  R"("session":"{3}","incarnation":"{4}"}}{5}}})",
                                  command, op, host.text(), session.text(), incarnation.text(), more),
                      requester);
        call.call.now.monotonic = clock.nanoseconds;
        const Result<Answer> answer = commands.serve(call);
        if (!answer)
            refuse({.request = std::string(command)}, answer.error(), !call.call.dispatched, {});
        else if (!answer->isLater())
            this->answer({.request = std::string(command)}, answer->reply());
    }
    void say(const Agent& to, std::string_view command, std::string_view text = "hello", std::string_view more = "")
    {
        send(to, "message", command, fmt::format(R"(,"data":"{}"{})", text, more));
    }

    void answer(const ReplyAddress& address, std::string_view reply) override
    {
        Arena arena;
        const auto receipt = json::parse(reply, arena).value();
        replies[address.request] = receipt.find("state")->string().value();
    }
    void refuse(const ReplyAddress& address, Error error, bool notDispatched, const ErrorDetail&) override
    {
        replies[address.request] = fmt::format("{}{}", errorName(error), notDispatched ? "" : " perhaps");
    }

    void until(const std::function<bool()>& isDone)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (!isDone() && std::chrono::steady_clock::now() < end) {
            loop->pass(milliseconds(5)).value();
            clock.advance(1);
        }
        EXPECT_TRUE(isDone());
    }
    std::string reply(std::string_view command)
    {
        until([&] { return replies.contains(std::string(command)); });
        return replies[std::string(command)];
    }

    std::string heard(const Agent& agent)
    {
        std::string text(200'000, '\0');
        const ssize_t size = ::read(agent.connection.get(), text.data(), text.size());
        text.resize(static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
        return text;
    }

    void write(const Agent& from, std::string line)
    {
        line += '\n';
        EXPECT_EQ(::write(from.connection.get(), line.data(), line.size()), std::ssize(line));
    }
    const std::string turnEnd =
        R"({"type":"result","subtype":"success","session_id":"native","uuid":"e","is_error":false})";

    std::string states() { return rows("SELECT id,state FROM commands ORDER BY rowid"); }
    std::string activity(const Agent& agent)
    {
        Arena arena;
        return std::string(korvo::nameOf(readSessionStatus(*store, agent.session, false, arena).value().activity));
    }

    korvo::testing::SettableClock clock;
    korvo::testing::SeededRandom random;
    std::unique_ptr<EventLoop> loop = EventLoop::open(clock).value();
    const HostId host = target(1).host;
    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    Ingestion ingestion{{*store, keys, random, host, "/state"}};
    Reservations reservations{*store};
    SessionProcesses processes;
    LiveServices services{*loop, clock, random, *store, database.durability(), host, ingestion, reservations, processes};
    LiveSessions sessions{services};
    CommandJournal journal{*store, host};
    SessionCommands commands{{sessions, journal, *this, "/state"}};
    Requester requester;
    std::map<std::string, std::string> replies; // by command: its state, or the error's name
};

TEST_F(AgentInput, ArrivesAsALineAndIsTold)
{
    const Agent agent = start();
    say(agent, "c1");
    EXPECT_EQ(reply("c1"), "dispatched");
    const std::string line = heard(agent);
    EXPECT_THAT(line, HasSubstr(R"("content":"hello")"));
    EXPECT_TRUE(line.ends_with("}\n") && std::ranges::count(line, '\n') == 1) << line;
    EXPECT_EQ(activity(agent), "working");
    EXPECT_EQ(rows("SELECT phase,turn_id FROM provider_sessions"), "working|c1");
    EXPECT_EQ(rows("SELECT text FROM search_messages"), "hello");

    say(agent, "c1");
    EXPECT_EQ(replies.at("c1"), "dispatched");
    say(agent, "c1", "other");
    EXPECT_EQ(replies.at("c1"), "CommandConflict perhaps");
    EXPECT_EQ(heard(agent), "");
}

TEST_F(AgentInput, OfAnotherAgentNamesItsSender)
{
    const Agent parent = start(1);
    const Agent child = start(2);
    const Agent stranger = start(3);
    store->execute("INSERT INTO session_parents(child,parent,parent_incarnation,name,outlive) VALUES(?,?,?,'child',0)",
                   child.session.session.text(), parent.session.session.text(), parent.session.incarnation.text())
        .value();
    const auto begunBy = [&](const Agent& agent, std::string_view origin) {
        const std::string id = agent.session.session.text();
        store->execute("INSERT INTO session_origins(session,origin,root) VALUES(?1,?2,?1)", id, origin).value();
    };
    begunBy(parent, "human");
    begunBy(child, "agent");
    begunBy(stranger, "human");
    requester.agent = AgentIdentity{parent.session.session, parent.session.incarnation};

    const std::string before = everything();
    say(child, "c1", " ");
    EXPECT_EQ(reply("c1"), "InputLimit");
    say(child, "c2", std::string(16'300, 'x'));
    EXPECT_EQ(reply("c2"), "InputLimit") << "with the words around it";
    sqlite3_commit_hook(store->handle(), [](void*) { return 1; }, nullptr);
    say(child, "c3", "Look there");
    EXPECT_THAT(reply("c3"), StartsWith("Storage"));
    sqlite3_commit_hook(store->handle(), nullptr, nullptr);
    EXPECT_EQ(everything(), before);

    replies.clear();
    say(child, "c3", "Look there");
    EXPECT_EQ(reply("c3"), "dispatched");
    EXPECT_EQ(rows("SELECT request=?,session,outcome FROM grant_decisions ORDER BY sequence", queuedTaskId("c3")),
              fmt::format("0|{0}|delivered\n1|{0}|delivered", parent.session.session.text()));
    std::string line;
    until([&] { return (line += heard(child)).contains('\n'); });
    EXPECT_THAT(line, HasSubstr(fmt::format(R"(\"sender\":\"{}\")", parent.session.session.text())));
    EXPECT_THAT(line, HasSubstr("Look there"));

    say(stranger, "c4");
    EXPECT_EQ(reply("c4"), "GrantRefused");
    EXPECT_EQ(heard(stranger), "");
}

TEST_F(AgentInput, WaitsForTheDisk)
{
    const Agent agent = start();
    until([&] { return database.durability().durable() == database.durability().current(); });
    std::mutex disk;
    disk.lock();
    const korvo::testing::Flushes flushes([&](int file) {
        const std::scoped_lock waits(disk);
        return korvo::testing::Flushes::reallyFlush(file);
    });
    say(agent, "c1");
    until([&] { return states() == "c1|pending"; });
    for (int pass = 0; pass < 10; ++pass)
        loop->pass(0).value();
    EXPECT_EQ(heard(agent), "");

    // Whoever sends it again gets the same answer, and an interrupt can still take it back.
    say(agent, "c1");
    say(agent, "c1", "other");
    EXPECT_EQ(replies.at("c1"), "CommandConflict perhaps");
    replies.clear();
    send(agent, "interrupt", "c2", "");
    EXPECT_EQ(replies.at("c2"), "dispatched");
    EXPECT_EQ(reply("c1"), "failed");
    disk.unlock();
    until([&] { return database.durability().durable() == database.durability().current(); });
    EXPECT_EQ(heard(agent), "");
    EXPECT_EQ(activity(agent), "idle");
    say(agent, "c3");
    EXPECT_EQ(reply("c3"), "dispatched");
}

TEST_F(AgentInput, SharesATransactionAndNoFault)
{
    std::vector<Agent> agents;
    for (Byte number = 1; number <= 6; ++number)
        agents.push_back(start(number));
    // The third session's state is damaged, which only shows within the transaction.
    ASSERT_EQ(store->execute("UPDATE meta SET value='{' WHERE key GLOB 'session-state/*'||?", agents[2].session.session.text()),
              1);
    for (std::size_t number = 0; number < agents.size(); ++number)
        say(agents[number], fmt::format("c{}", number + 1));
    say(agents[0], "again");
    EXPECT_EQ(replies.at("again"), "InputBusy");

    for (const char* const command : {"c1", "c2", "c4", "c5", "c6"})
        EXPECT_EQ(reply(command), "dispatched");
    EXPECT_EQ(reply("c3"), "UnexpectedEndOfInput");
    EXPECT_EQ(states(), "c1|dispatched\nc2|dispatched\nc4|dispatched\nc5|dispatched\nc6|dispatched");
    const auto links = ReservationWitness::from(readMetaText(*store, commandChain).value().value()).value().count;
    EXPECT_TRUE(links >= 4 && links < 10) << links << " transactions for five messages and what became of them";
}

TEST_F(AgentInput, StaysOutOfATurnThatBeganMeanwhile)
{
    const Agent agent = start();
    say(agent, "c1");
    EXPECT_TRUE(commands.isUnderWay("c1"));
    sessions.find(agent.session)->slot.agent->tracker.phase = TurnPhase::Working;
    EXPECT_EQ(reply("c1"), "InputBusy");
    EXPECT_FALSE(commands.isUnderWay("c1"));
    EXPECT_EQ(states() + heard(agent), "");
}

TEST_F(AgentInput, LeavesNothingOfAFailedCommit)
{
    const Agent agent = start();
    until([&] { return database.durability().durable() == database.durability().current(); });
    sqlite3_commit_hook(store->handle(), [](void*) { return 1; }, nullptr);
    say(agent, "c1");
    send(agent, "interrupt", "c2", "");
    for (const char* const command : {"c1", "c2"}) {
        const std::string refused = reply(command);
        EXPECT_TRUE(refused.starts_with("Storage") && !refused.ends_with("perhaps")) << refused;
    }
    sqlite3_commit_hook(store->handle(), nullptr, nullptr);
    EXPECT_EQ(states() + heard(agent), "");
    replies.clear();
    say(agent, "c1");
    EXPECT_EQ(reply("c1"), "dispatched");
}

TEST_F(AgentInput, StopsOnceSomebodyChangedTheChain)
{
    const Agent agent = start();
    const Agent other = start(2);
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    const std::string chain = readMetaText(*store, commandChain).value().value();
    ASSERT_TRUE(writeMetaText(*store, commandChain, "9" + chain));
    say(other, "c2");
    EXPECT_EQ(reply("c2"), "CorruptStorage");
    EXPECT_EQ(states() + heard(other), "c1|dispatched");
}

TEST_F(AgentInput, BeginsWithTheStartsOwnPrompt)
{
    const Agent agent = start();
    prompt(agent, "begin", "Clean up");
    until([&] { return states() == "begin|dispatched"; });
    EXPECT_THAT(heard(agent), HasSubstr("Clean up"));
    EXPECT_EQ(rows("SELECT phase,turn_id FROM provider_sessions"), "working|begin");
}

TEST_F(AgentInput, IsToldBeforeItsAnswer)
{
    const Agent agent = start();
    say(agent, "c1");
    std::string line;
    until([&] { return !(line += heard(agent)).empty(); });
    int failures = 1; // of the commit that tells it
    const auto fail = [](void* left) { return (*static_cast<int*>(left))-- > 0 ? 1 : 0; };
    sqlite3_commit_hook(store->handle(), fail, &failures);
    write(agent, R"({"type":"assistant","session_id":"native","uuid":"a","message":{"id":"m","role":"assistant",)"
                 R"("content":[{"type":"text","text":"I look"}]}})");
    until([&] {
        clock.advance(10);
        return rows("SELECT COUNT(*) FROM search_messages") == "2";
    });
    sqlite3_commit_hook(store->handle(), nullptr, nullptr);
    EXPECT_EQ(rows("SELECT text FROM search_messages ORDER BY rowid"), "hello\nI look");
}

TEST_F(AgentInput, GoesOnOnceAnEarlierOneIsKnownToHaveArrived)
{
    const Agent agent = start();
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    heard(agent);
    write(agent, R"({"type":"assistant","session_id":"native","uuid":"a0","message":{"id":"m0","role":"assistant",)"
                 R"("content":[{"type":"tool_use","id":"t1","name":"Bash","input":{"command":"ls"}}]}})");
    write(agent, R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash",)"
                 R"("tool_use_id":"t1","input":{"command":"ls"}}})");
    until([&] { return activity(agent) == "waiting_input"; });
    send(agent, "approve", "c2", R"(,"provider_request_id":"r1")");
    ASSERT_EQ(reply("c2"), "dispatched");
    // As a new daemon finds them.
    store->execute("UPDATE commands SET state='uncertain'").value();
    store->execute("UPDATE provider_requests SET state='uncertain'").value();
    sessions.find(agent.session)->runtime.hasUncertainInput = true;

    write(agent, R"({"type":"assistant","session_id":"native","uuid":"a","message":{"id":"m","role":"assistant",)"
                 R"("content":[{"type":"text","text":"I look"}]}})");
    until([&] { return states() == "c1|dispatched\nc2|uncertain"; });
    say(agent, "c3", "hello", R"(,"deliver":"now")");
    EXPECT_EQ(replies.at("c3"), "ProviderInputUncertain");
    write(agent, R"({"type":"user","session_id":"native","uuid":"a2","message":{"role":"user","content":)"
                 R"([{"type":"tool_result","tool_use_id":"t1","content":"a.txt"}]}})");
    until([&] { return states() == "c1|dispatched\nc2|dispatched"; });
    EXPECT_EQ(rows("SELECT state FROM provider_requests"), "handled");
    write(agent, turnEnd);
    until([&] { return activity(agent) == "idle"; });
    replies.clear();
    say(agent, "c3");
    EXPECT_EQ(reply("c3"), "dispatched");
}

TEST_F(AgentInput, IsNoAgentsToGive)
{
    const Agent agent = start();
    const Agent other = start(2);
    requester.agent = {other.session.session, other.session.incarnation};
    say(agent, "c1");
    EXPECT_EQ(replies.at("c1"), "GrantRefused");
    say(other, "c2");
    EXPECT_EQ(replies.at("c2"), "GrantRefused") << "it has no parent";
    EXPECT_EQ(states() + heard(agent) + heard(other), "");
}

TEST_F(AgentInput, WaitsForTheEndOfATurn)
{
    const Agent agent = start();
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    heard(agent);
    say(agent, "now", "hello", R"(,"deliver":"now")");
    EXPECT_EQ(replies.at("now"), "InputBusy");
    say(agent, "c2", "second");
    say(agent, "c3", "third");
    say(agent, "note-1", "mine");
    EXPECT_EQ(replies.at("c2") + replies.at("c3") + replies.at("note-1"), "dispatcheddispatchedInvalidRequest");
    send(agent, "unqueue", "c4", R"(,"queued":"c2")");
    send(agent, "unqueue", "c5", R"(,"data":"c2")");
    EXPECT_EQ(replies.at("c4") + replies.at("c5"), "dispatchedQueuedTaskNotFound");
    EXPECT_EQ(heard(agent), "");

    write(agent, turnEnd);
    until([&] { return rows("SELECT COUNT(*) FROM queued_tasks") == "0"; });
    const std::string line = heard(agent);
    EXPECT_THAT(line, HasSubstr("third"));
    EXPECT_EQ(rows("SELECT state FROM commands WHERE id=?", queuedTaskId("c3")), "dispatched");
}

TEST_F(AgentInput, DoesNotWaitForWhatRunsInTheBackground)
{
    const Agent agent = start();
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    heard(agent);
    write(agent, R"({"type":"assistant","session_id":"native","uuid":"u1","message":{"id":"m1","role":"assistant","content":)"
                 R"([{"type":"tool_use","id":"t1","name":"Bash","input":{"command":"make"}}]}})");
    write(agent, R"({"type":"system","subtype":"task_started","session_id":"native","uuid":"u2","task_id":"b1",)"
                 R"("tool_use_id":"t1","description":"Build","is_backgrounded":true})");
    say(agent, "c2", "second");
    write(agent, turnEnd);
    until([&] { return rows("SELECT COUNT(*) FROM queued_tasks") == "0"; });
    EXPECT_THAT(heard(agent), HasSubstr("second"));
    write(agent, turnEnd);
    until([&] { return activity(agent) == "waiting_subagents"; });
    EXPECT_EQ(rows("SELECT COUNT(*) FROM attention WHERE kind='finished'"), "0") << "nobody is told before all is done";
}

TEST_F(AgentInput, SettlesWhatTheAgentAsked)
{
    const Agent agent = start();
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    heard(agent);
    write(agent, R"({"type":"control_request","request_id":"r1","request":{"subtype":"can_use_tool","tool_name":"Bash",)"
                 R"("tool_use_id":"t1","input":{"command":"ls"}}})");
    until([&] { return activity(agent) == "waiting_input"; });
    const std::string id = rows("SELECT id FROM provider_requests");
    send(agent, "approve", "c2", fmt::format(R"(,"provider_request_id":"{}")", id));
    EXPECT_EQ(reply("c2"), "dispatched");
    EXPECT_THAT(heard(agent), HasSubstr(R"("behavior":"allow")"));
    EXPECT_EQ(rows("SELECT state FROM provider_requests"), "handled");
    EXPECT_EQ(rows("SELECT kind,handled FROM attention"), "approval|1");
    EXPECT_EQ(activity(agent), "working");
    send(agent, "interrupt", "c3", "");
    EXPECT_EQ(reply("c3"), "dispatched");
    EXPECT_EQ(rows("SELECT phase FROM provider_sessions"), "stopping");
}

// An ACP agent waits until everything it has asked is answered.
TEST_F(AgentInput, InterruptsAnAgentThatWaitsForApproval)
{
    const Agent agent = start(1, AgentKind::Acp);
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    heard(agent);
    const auto ask = [&](int request) {
        write(agent, fmt::format(R"({{"jsonrpc":"2.0","id":{0},"method":"session/request_permission","params":)"
                                 R"({{"sessionId":"native","toolCall":{{"toolCallId":"t{0}"}},"options":[{{"optionId":"no",)"
                                 R"("name":"No","kind":"reject_once"}}]}}}})",
                                 request));
    };
    const auto hearsThatItIsCancelled = [&](int request) {
        std::string lines;
        until([&] {
            return (lines += heard(agent)).contains(fmt::format(R"("id":{},"result":{{"outcome":{{"outcome":"cancelled"}}}})",
                                                                request));
        });
        return lines;
    };
    ask(1);
    until([&] { return activity(agent) == "waiting_input"; });
    send(agent, "interrupt", "c2", "");
    EXPECT_EQ(reply("c2"), "dispatched");
    EXPECT_THAT(hearsThatItIsCancelled(1), HasSubstr("session/cancel"));
    EXPECT_EQ(activity(agent), "stopping");
    ask(2); // it hasn't heard of the interrupt yet
    hearsThatItIsCancelled(2);
    EXPECT_EQ(rows("SELECT COUNT(*) FROM attention WHERE handled=0"), "0");
}

TEST_F(AgentInput, DoesNotLockAnAgentThatSaysNothingToASetting)
{
    const Agent agent = start(1, AgentKind::Acp);
    const std::array<acp::ConfigOption, 1> options{
        {{.id = "web", .name = "Web", .kind = acp::OptionKind::Boolean, .enabled = false}}};
    acp::writeAgentState(*store, agent.session, {.snapshot = acp::Configuration{"r1", options}}).value();
    const auto configure = [&](std::string_view command, std::string_view change) {
        send(agent, "configure", command, fmt::format(R"(,"configuration":{{"revision":"r1",{}}})", change));
        return reply(command);
    };
    EXPECT_EQ(configure("c1", R"("id":"web","kind":"boolean","enabled":true)"), "dispatched");
    EXPECT_EQ(configure("c2", R"("acknowledge":"c1")"), "ACPConfigurationAwaiting");
    clock.advance(30'000);
    until([&] { return states().contains("c1|uncertain"); });
    EXPECT_EQ(configure("c3", R"("acknowledge":"c1")"), "dispatched");
    say(agent, "c4");
    EXPECT_EQ(reply("c4"), "dispatched");
}

TEST_F(AgentInput, CanBeAStop)
{
    korvo::testing::GuardedHost guarded(folder.path());
    const std::string program = folder / "agent";
    korvo::testing::putStandInAgent(program, "");
    Agent agent = start();
    LiveSession& session = *sessions.find(agent.session);
    Spawned spawned = guarded.start(agent.session.incarnation, Connection::stream, {program}).value();
    session.guardian = spawned.process;
    session.connection = std::move(spawned.connection);
    session.startStatus = std::move(spawned.status);
    until([&] { return !session.isStarting(); });

    send(agent, "stop", "c1", "");
    EXPECT_EQ(reply("c1"), "dispatched");
    until([&] { return !sessions.find(agent.session); });
    EXPECT_EQ(rows("SELECT state FROM sessions"), "ended");
    send(agent, "kill", "c2", "");
    EXPECT_EQ(replies.at("c2"), "SessionEnded");
}

TEST_F(AgentInput, IsGivenUpInTime)
{
    const Agent agent = start();
    const int few = 1;
    LiveSession& session = *sessions.find(agent.session);
    ::setsockopt(session.connection.get(), SOL_SOCKET, SO_SNDBUF, &few, sizeof few);
    say(agent, "c1", std::string(60'000, 'a'));
    until([&] { return session.delivery && session.delivery->written != 0; });
    clock.advance(3'001);
    EXPECT_EQ(reply("c1"), "pending") << "the client isn't kept waiting";
    clock.advance(30'000);
    until([&] { return states() == "c1|uncertain"; });
}

TEST_F(AgentInput, IsSettledAlsoWhereTheRestCantBeStored)
{
    const Agent agent = start();
    say(agent, "c1");
    ASSERT_EQ(reply("c1"), "dispatched");
    send(agent, "interrupt", "c2", "");
    store->execute("UPDATE meta SET value='{' WHERE key GLOB 'session-state/*'").value();
    const LiveSession& session = *sessions.find(agent.session);
    until([&] { return !session.delivery || session.delivery->hasOnlyReceipt; });
    clock.advance(250);
    EXPECT_EQ(reply("c2"), "dispatched");
    EXPECT_FALSE(session.delivery) << "there is room for the next one";
}

TEST_F(AgentInput, WaitsWhileASettingIsChanged)
{
    const Agent agent = start(1, AgentKind::Acp);
    acp::raiseBarrier(*store, agent.session.incarnation, "s1").value();
    say(agent, "c1", "hello", R"(,"deliver":"after_turn")");
    EXPECT_EQ(replies.at("c1"), "dispatched");
    for (int pass = 0; pass < 5; ++pass)
        loop->pass(0).value();
    EXPECT_EQ(rows("SELECT state FROM queued_tasks"), "queued");
    acp::clearBarrier(*store, agent.session.incarnation, "s1").value();
    sessions.wake(*sessions.find(agent.session));
    until([&] { return rows("SELECT COUNT(*) FROM queued_tasks") == "0"; });
    EXPECT_THAT(heard(agent), HasSubstr("hello"));
}

// What is known to have failed leaves no doubt behind, though its start is "uncertain".
TEST_F(AgentInput, IsDoubtedByTheNextDaemonOnlyWhileItsTurnIsOpen)
{
    const Agent agent = start();
    const auto isDoubted = [&] {
        return adoptProviderRuntime(services, agent.session).value().session->runtime.hasUncertainInput;
    };
    const std::string id = agent.session.session.text();
    store->execute("INSERT INTO session_runs(session,ordinal,incarnation,host) VALUES(?,1,?,?)", id,
                   agent.session.incarnation.text(), host.text())
        .value();
    store->execute("UPDATE runtime_checkpoints SET ready=1").value();
    const LiveSession& session = *sessions.find(agent.session);
    {
        std::mutex disk;
        const korvo::testing::Flushes flushes([&](int file) {
            const std::scoped_lock waits(disk);
            return korvo::testing::Flushes::reallyFlush(file);
        });
        const std::scoped_lock held(disk);
        prompt(agent, "begin", "Clean up");
        until([&] { return session.delivery && session.delivery->after; });
        send(agent, "interrupt", "c1", "");
        until([&] { return states() == "begin|uncertain\nc1|dispatched"; });
    }
    EXPECT_EQ(heard(agent), "");
    EXPECT_FALSE(isDoubted());

    say(agent, "c2");
    ASSERT_EQ(reply("c2"), "dispatched");
    EXPECT_FALSE(isDoubted());
    store->execute("UPDATE commands SET state='uncertain' WHERE id='c2'").value();
    EXPECT_TRUE(isDoubted());
}

} // namespace
} // namespace korvo::host
