/*
 * Disturbs the daemon's storage and checks that it doesn't claim or send more than it has
 * recorded. FullDisk and HeldFlushes reach the daemon through its environment and are then
 * switched from the test, while OpenStore changes or reads the store directly. The usual course is
 * to bring a session to idle, cause the trouble, give a command, and compare the reply with the
 * receipt and the history. Several tests start the daemon again, because what counts is what a new
 * one finds in the store.
 */
#include "host/store/Meta.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/FullDisk.h"
#include "tests/testing/HeldFlushes.h"
#include "tests/testing/OpenStore.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <poll.h>

// What a person says leaves for the agent only if the store can vouch for it.
namespace korvo {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::FullDisk;
using testing::memberOf;
using testing::OpenStore;
using testing::RunningHost;
using testing::TemporaryFolder;

constexpr std::string_view message = R"("op":"session.message","data":"Hi")";

// The reply alone could be wrong, so the receipt is asked for as well. Since none is kept, the
// same command id can be used again later.
void expectNothingCameOfIt(RunningHost& host, std::string_view command, std::string_view reply, std::string_view error)
{
    EXPECT_THAT(reply, HasSubstr(fmt::format(R"("error":"{}","not_dispatched":true)", error)));
    EXPECT_THAT(host.ask(fmt::format(R"("op":"command.receipt","command_id":"{}")", command)),
                HasSubstr(R"("state":"not_found")"));
}

// The disk can be full at any point of a message's way. The agent counts what it hears.
TEST(Storage, SendsAMessageOnceOrNotAtAllWhenTheDiskIsFull)
{
    FullDisk disk;
    RunningHost host;
    host.serve({}, disk.environment());
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    int heard = 0;
    int refused = 0;
    // The steps grow with the number: 0, 1, 2, 4, 7, 11, 17 and so on up to 472. Early points are
    // tried closely and later ones more widely, which keeps the test short.
    for (int writes = 0; writes < 500; writes += writes / 2 + 1) {
        // What the turn before still has to store must be done first, or it would use up room that
        // is meant for this message.
        host.statusUntil(R"("session_state":"idle")");
        const std::string command = fmt::format("message-{}", writes);
        disk.fill(std::to_string(writes));
        const std::string reply = host.tellAs(command, message);
        disk.empty();
        if (reply.contains(R"("state":"dispatched")")) {
            // The agent numbers its greetings by the prompts it got, so this number must agree
            // with the messages that were reported as sent.
            host.activityUntil(fmt::format("Hello {}", ++heard));
        } else {
            ++refused;
            expectNothingCameOfIt(host, command, reply, "StorageFull");
        }
    }
    // Both outcomes must have occurred, or the loop would have tested only one side of the limit.
    EXPECT_GT(refused, 0);
    EXPECT_GT(heard, 1);
    host.statusUntil(R"("session_state":"idle")");
    // A refused message that reached the agent all the same would have brought one more greeting
    // than was counted.
    EXPECT_THAT(host.history(), Not(HasSubstr(fmt::format("Hello {}", heard + 1))));
}

// The verdict on an agent program, which takes a while to find, is the first thing that a start stores.
TEST(Storage, TakesAVerdictOnceThereIsRoomAlsoWhenNobodyWaits)
{
    FullDisk disk;
    RunningHost host;
    host.serve({}, disk.environment());
    const std::string program = host.project() + "/claude";
    testing::putClaudeCode(program, "");
    disk.fill("0");
    // The client is a temporary and is gone at the end of this statement, so nobody is there to
    // receive the reply. The start has to go on without its caller.
    testing::LocalClient(host.socket())
        .send(fmt::format(R"({{"id":"1","op":"session.start","command_id":"start","provider":"claude",)"
                          R"("executable":"{}","project":"{}"}})",
                          program, host.project()));
    // With no reply to read, the receipt under the id "start" is the way to learn the session's
    // target.
    host.target = memberOf(
        host.askUntil(R"("op":"command.receipt","command_id":"start")", R"("state":"dispatched")"), "target");
    host.statusUntil(R"("session_state":"idle")");
}

// Then nobody can know what is saved, so the host says and hears nothing more until it is started again.
TEST(Storage, SendsNothingOnceAFlushHasFailed)
{
    FullDisk disk;
    RunningHost host;
    host.serve({}, disk.environment());
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    disk.fill("flush");
    testing::LocalClient person(host.socket());
    // The message is only sent and no reply is awaited, since none can be counted on after a
    // failed flush. The statistics tell when the failure has been noticed.
    person.send(fmt::format(R"({{"id":"1",{},"command_id":"lost","target":{}}})", message, host.target));
    host.askUntil(R"("op":"stats")", R"("save_failed":true)");
    disk.empty();
    EXPECT_EQ(host.stop(), 0);
    host.serve();
    // The same command id asks about the earlier message and doesn't make a new one. The new
    // daemon can't know how far that message got, so it says so instead of sending it again.
    EXPECT_THAT(host.tellAs("lost", message), HasSubstr(R"("state":"uncertain")"));
    EXPECT_THAT(host.history(), Not(HasSubstr("Hello")));
}

// An agent may be what fills the disk. With a failed flush not even the request is known to be saved.
TEST(Storage, StopsAgentsAlsoWhenThatCantBeStored)
{
    for (const std::string_view op : {"session.stop", "session.kill"}) {
        // The two troubles differ in what is known: with "0" the write is refused at once, while
        // with "flush" it is unclear whether anything was saved.
        for (const std::string_view trouble : {"0", "flush"}) {
            FullDisk disk;
            RunningHost host;
            host.serve({}, disk.environment());
            ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
            host.statusUntil(R"("session_state":"idle")");
            disk.fill(trouble);
            testing::LocalClient person(host.socket());
            const std::string request =
                fmt::format(R"({{"id":"1","op":"{}","command_id":"stop","target":{}}})", op, host.target);
            // The error says that the request couldn't be stored, but not_dispatched must be
            // absent, because the agent is stopped nevertheless.
            if (trouble == "0")
                EXPECT_THAT(person.call(request), AllOf(HasSubstr(R"("error":"StorageFull")"),
                                                        Not(HasSubstr(R"("not_dispatched":true)"))));
            else
                person.send(request);
            // This wait doesn't throw when its time is up, so that the check below can name the
            // command and the trouble that failed.
            const auto until = std::chrono::steady_clock::now() + std::chrono::seconds(30);
            while (!host.agents().empty() && std::chrono::steady_clock::now() < until)
                ::poll(nullptr, 0, 5);
            EXPECT_THAT(host.agents(), IsEmpty()) << op << ' ' << trouble;
            disk.empty();
            EXPECT_EQ(host.stop(), 0);
        }
    }
}

TEST(Storage, KeepsToAStopThatWasAcceptedBeforeARestart)
{
    // Flushes can be held back here, which stretches the moment between accepting a stop and
    // having it saved.
    testing::HeldFlushes flushes;
    RunningHost host;
    host.serve({}, flushes.environment());
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    flushes.hold();
    testing::LocalClient person(host.socket());
    person.send(fmt::format(R"({{"id":"1","op":"session.stop","command_id":"stop","target":{}}})", host.target));
    // Waits until the stop is on its way to the disk; a crash before that could come before the
    // daemon had even read the request.
    host.askUntil(R"("op":"stats")", R"("save_pending":true)");
    host.crash();
    host.serve();
    EXPECT_THAT(host.statusUntil(R"("state":"ended")"), HasSubstr(R"("ended_by":"stop_requested")"));
    // Giving the stop again under its old id returns what became of it, which shows that its
    // receipt survived together with its effect.
    EXPECT_THAT(host.tellAs("stop", R"("op":"session.stop")"), HasSubstr(R"("state":"dispatched")"));
}

std::string exchangeMeta(OpenStore& store, std::string_view key, std::string_view value)
{
    // The first value() is for the reading and the second for the entry, so the key must already
    // exist. The old text is returned so that the caller can put it back.
    const std::string before = host::readMetaText(*store, key).value().value();
    host::writeMetaText(*store, key, value).value();
    return before;
}

// The practice agent would go on with whatever reached it.
TEST(Storage, SendsNothingWhileItsWitnessesAreNotAsTheHostLeftThem)
{
    RunningHost host;
    host.serve();
    ASSERT_THAT(host.start(R"("practice":true,"provider":"claude","data":"Hello")"), HasSubstr(R"("ok":true)"));
    // The store is opened beside the running daemon, so a changed witness meets a daemon that
    // doesn't expect it.
    OpenStore store(host);
    struct Case {
        std::string_view ready;
        std::string_view command;
        std::string_view witness;
    };
    // The cases follow the course of the practice conversation: an approval, then an answer, then
    // a new message. Each one depends on the command before it having been sent, so their order
    // can't be changed.
    const Case cases[] = {
        {R"("practice-request-3")", R"("op":"session.approve","provider_request_id":"practice-request-3")",
         "reservation-witness/v1"},
        {R"("practice-request-8")", R"("op":"session.answer","provider_request_id":"practice-request-8","data":"Voice")",
         "reservation-witness/v1"},
        {R"("session_state":"idle")", R"("op":"session.message","data":"More")", "command-phase-witness/v1"},
    };
    for (const auto& [ready, command, witness] : cases) {
        host.statusUntil(ready);
        const std::string history = host.history();
        const std::string before = exchangeMeta(store, witness, "9:" + std::string(64, '0'));
        // The id "refused" serves for each case, which works only because a refused command leaves
        // no receipt.
        expectNothingCameOfIt(host, "refused", host.tellAs("refused", command), "CorruptStorage");
        EXPECT_EQ(host.history(), history);
        exchangeMeta(store, witness, before);
        // With the old witness back, the same command goes through. The refusal was thus due to
        // the witness and left no lasting harm in the session.
        EXPECT_THAT(host.tell(command), HasSubstr(R"("state":"dispatched")"));
    }
    // A refused command that had reached the agent would have made it say more, and its numbers
    // would have moved on.
    host.activityUntil("practice-result-14"); // it numbers all that it says
}

TEST(Storage, TellsWhyAStartCantGiveItsPrompt)
{
    RunningHost host;
    host.serve();
    // The store is a temporary and is closed again at the end of this statement, before the start
    // needs it.
    host::writeMetaText(*OpenStore(host), "reservation-witness/v1", "damaged").value();
    EXPECT_THAT(host.startAcp(testing::greeter(), R"(,"data":"Hi")"), HasSubstr(R"("CorruptStorage")"));
    // The failed start must not leave a session behind that would seem to be starting for ever.
    EXPECT_THAT(host.ask(R"("op":"session.list")"), Not(HasSubstr(R"("starting")")));
}

// Whoever finds out how an agent ended, and however often the host starts again.
TEST(Storage, KeepsOneEndOfEachRun)
{
    struct Case {
        std::string_view script; // once it has something to do
        std::string_view endedBy;
        std::vector<std::size_t> killed = {}; // while no host runs: the guardian, the agent
    };
    // If the guardian lives, it sees how the agent died and the next daemon can still learn of the
    // signal. If both are killed, nobody saw it, and host_stopped is all that can be said.
    const Case cases[] = {
        {"exit 3", "exit_error"},
        {"die 9", "signal"},
        {"< \"never\"", "signal", {1}},
        {"< \"never\"", "host_stopped", {0, 1}},
    };
    RunningHost host;
    host.serve();
    const auto status = [&] { return host.statusUntil(R"("state":"ended")"); };
    std::vector<std::pair<std::string, std::string>> ends; // targets and what is known of them
    for (const Case& example : cases) {
        ASSERT_THAT(host.startAcp(fmt::format("{}< \"session/prompt\"\n{}", RunningHost::acpOpening(), example.script),
                                  R"(,"data":"Go")"),
                    HasSubstr(R"("ok":true)"));
        // The prompt has to be in the activity before anything is killed, so that the run ends in
        // the middle of its work.
        host.activityUntil("Go");
        if (!example.killed.empty()) {
            const auto processes = host.agents();
            host.crash();
            // In the last case the guardian is killed before the agent, so it can't record the
            // agent's end.
            for (const std::size_t process : example.killed)
                ::kill(processes.at(process), SIGKILL);
            host.serve();
        }
        ends.emplace_back(host.target, status());
        EXPECT_THAT(ends.back().second, HasSubstr(fmt::format(R"("ended_by":"{}")", example.endedBy)));
    }
    host.crash();
    host.serve();
    // The complete status texts are compared, so a restart may not change any detail of an end,
    // not just its reason.
    for (const auto& [target, known] : ends) {
        host.target = target;
        EXPECT_EQ(status(), known);
    }
    OpenStore store(host);
    // Four runs must have left four lifecycle events. A fifth would mean that an end was recorded
    // both by the one who saw it and by a later start.
    EXPECT_EQ(store->queryInteger("SELECT count(*) FROM events WHERE kind='lifecycle'").value(), std::ssize(cases));
    EXPECT_EQ(store->queryInteger("SELECT count(*) FROM sessions WHERE state='ended'").value(), std::ssize(cases));
}

} // namespace
} // namespace korvo
