/*
 * Kills the daemon at chosen moments of a command, starts it again and checks what it then knows
 * of session, queue and requests. crashAfter() lets the agent get the command but fills the disk
 * before the outcome can be recorded, while HeldFlushes stops a command before it is published.
 * The first must not leave the agent or the person stuck, and the second leaves the session
 * uncertain until the person does something. The agent's process outlives the daemon, so its
 * script goes on from where it stood.
 */
#include "tests/testing/AgentScripts.h"
#include "tests/testing/FullDisk.h"
#include "tests/testing/HeldFlushes.h"
#include "tests/testing/OpenStore.h"

#include <gmock/gmock.h>
#include <poll.h>

// The daemon is killed while it tells an agent something. Nothing of that may be lost, said twice, or in the way.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::FullDisk;
using testing::HeldFlushes;
using testing::memberOf;
using testing::RunningHost;

class Crashes : public ::testing::Test {
protected:
    // Returns the disk's variables followed by those a test has put into more, which therefore has
    // to be filled before serve() is called.
    std::vector<std::string> environment() const
    {
        std::vector<std::string> all = disk.environment();
        std::ranges::copy(more, std::back_inserter(all));
        return all;
    }
    void serve() { host.serve({}, environment()); }

    // The agent has heard it, but the daemon can't write that down any more.
    void crashAfter(std::string_view command, std::string_view members)
    {
        std::string reply;
        // StorageFull means that the command was turned down, so it is repeated under the same
        // name with the disk emptied and filled anew. The loop ends with a reply of another kind,
        // which has to be "pending".
        do { // an earlier flush may have filled the disk too soon
            disk.empty();
            disk.fill("after");
            reply = host.tellAs(command, members);
        } while (reply.contains("StorageFull"));
        EXPECT_THAT(reply, HasSubstr(R"("state":"pending")"));
        host.crash();
        // The disk needs room again before the daemon starts, or the new one could write no more
        // than the old one.
        disk.empty();
        serve();
    }

    void dispatch(std::string_view members) { EXPECT_THAT(host.tell(members), HasSubstr(R"("state":"dispatched")")); }

    // The texts of the messages in the order in which they are shown.
    std::string messages()
    {
        std::string told;
        std::istringstream lines(host.history());
        // The history has one record on each line. The texts keep their JSON quotes and are
        // followed by a space, so two messages read as "Hi" "Hello 1" with a space at the end.
        for (std::string line; std::getline(lines, line);)
            if (line.contains(R"("kind":"message")"))
                told += memberOf(line, "text") + " ";
        return told;
    }

    // Declared before the host, so it is destroyed after it: the daemon writes to this disk for as
    // long as it runs.
    FullDisk disk;
    std::vector<std::string> more;
    RunningHost host;
};

// Asks whether it may use a tool, uses it, and asks again.
std::string asker()
{
    // The two requests get the ids 1 and 2, which the host shows as n:1 and n:2. The second is
    // sent only after the first was allowed, so seeing n:2 proves that the agent has read the
    // answer to n:1.
    return std::string(RunningHost::acpOpening()) + R"(repeat forever
        < "method":"session/prompt"
        take prompt id
        > {"jsonrpc":"2.0","id":1,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"t1","title":"Look","kind":"execute","rawInput":{"command":"ls"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"}]}}
        << "optionId":"yes"
        > {"jsonrpc":"2.0","method":"session/update","params":{"sessionId":"native","update":{"sessionUpdate":"tool_call_update","toolCallId":"t1","status":"completed"}}}
        > {"jsonrpc":"2.0","id":2,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"t2","title":"Look","kind":"execute","rawInput":{"command":"ls"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"}]}}
        << "optionId":"yes"
        > {"jsonrpc":"2.0","id":${prompt},"result":{"stopReason":"end_turn"}}
        end)";
}

TEST_F(Crashes, LeaveWhatWasSaidBeforeItsAnswer)
{
    serve();
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    crashAfter("said", R"("op":"session.message","data":"Hi")");
    host.statusUntil(R"("session_state":"idle")");
    // The message and its answer stand there once each and in this order, although the daemon that
    // sent the message never recorded that it had done so.
    EXPECT_EQ(messages(), R"("Hi" "Hello 1" )");
    // The same command name with the same content asks for the outcome of the first attempt. What
    // was "pending" before the crash is now known to be dispatched.
    EXPECT_THAT(host.tellAs("said", R"("op":"session.message","data":"Hi")"), HasSubstr(R"("state":"dispatched")"));
    dispatch(R"("op":"session.message","data":"Again")");
    host.activityUntil("Hello 2");
}

TEST_F(Crashes, LetThePersonSayAgainWhatNeverArrived)
{
    HeldFlushes flushes;
    more = flushes.environment();
    disk.empty();
    host.serve({}, more);
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    // Held from here on, the flush can't finish, so the message is accepted but not yet published,
    // and the crash comes before the agent could hear it.
    flushes.hold();
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Lost")"), HasSubstr("PublicationPending"));
    host.crash();
    // The order matters: released before the crash, the message could still go out, and held
    // beyond it, the new daemon couldn't flush either.
    flushes.release();
    host.serve({}, more);
    host.statusUntil(R"("session_state":"uncertain")");
    dispatch(R"("op":"session.message","data":"Hi")");
    host.activityUntil("Hello 1");
    host.statusUntil(R"("session_state":"idle")");

    // The same loss again, to try the other way out of the uncertain state: an interrupt instead
    // of a new message.
    flushes.hold();
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Lost too")"), HasSubstr("PublicationPending"));
    host.crash();
    flushes.release();
    host.serve({}, more);
    host.statusUntil(R"("session_state":"uncertain")");
    dispatch(R"("op":"session.interrupt")");
    host.statusUntil(R"("session_state":"idle")");
}

TEST_F(Crashes, KeepTheQueueOfAnAgentThatGoesOn)
{
    serve();
    ASSERT_THAT(host.startAcp(asker(), R"(,"data":"Look")"), HasSubstr(R"("ok":true)"));
    // The agent now waits for an approval, so its turn is open and the next message has to queue
    // behind it.
    host.statusUntil(R"("id":"n:1")");
    dispatch(R"("op":"session.message","data":"And then?")");
    host.crash();
    serve();
    // After the restart n:1 must still be there to be approved, though it was asked of the daemon
    // that is gone. Both approvals end the turn, and that makes room for the queued message.
    for (const std::string_view request : {"n:1", "n:2"}) {
        host.statusUntil(fmt::format(R"("id":"{}")", request));
        dispatch(fmt::format(R"("op":"session.approve","provider_request_id":"{}")", request));
    }
    host.activityUntil("And then?");
}

TEST_F(Crashes, KeepTheTextOfATaskThatWasLeavingTheQueue)
{
    HeldFlushes flushes;
    more = flushes.environment();
    host.serve({}, more);
    ASSERT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    flushes.hold();
    EXPECT_THAT(host.tell(R"("op":"session.message","data":"Last words","deliver":"after_turn")"),
                HasSubstr("PublicationPending"));
    {
        testing::OpenStore store(host);
        // The reply comes before the task is marked as sending, and a crash in between would test
        // something else. The store is therefore asked every 5 ms, and closed again at the end of
        // this block before the daemon is killed.
        while (store->queryInteger("SELECT COUNT(*) FROM queued_tasks WHERE state='sending'").value() == 0)
            ::poll(nullptr, 0, 5);
    }
    host.crash();
    flushes.release();
    host.serve({}, more);
    EXPECT_THAT(host.statusUntil(R"("session_state":"uncertain")"), HasSubstr("Last words"));
    dispatch(R"("op":"session.message","data":"Hi")");
    host.activityUntil("Hello 1");
}

TEST_F(Crashes, LeaveNoAgentWaitingForAnAnswerThatItHas)
{
    serve();
    ASSERT_THAT(host.startAcp(asker(), R"(,"data":"Look")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("id":"n:1")");
    crashAfter("yes", R"("op":"session.approve","provider_request_id":"n:1")");
    // Nobody approves n:1 a second time. The agent had its answer before the crash and asks its
    // next question, which the new daemon has to pick up.
    host.statusUntil(R"("id":"n:2")");
    dispatch(R"("op":"session.approve","provider_request_id":"n:2")");
    host.statusUntil(R"("session_state":"idle")");
    // The first reply to this command was "pending". Its receipt has to be settled in the end, so
    // that whoever sent it can learn that it arrived.
    EXPECT_THAT(host.ask(R"("op":"command.receipt","command_id":"yes")"), HasSubstr(R"("state":"dispatched")"));
}

TEST_F(Crashes, LetAnInterruptBeRepeated)
{
    serve();
    ASSERT_THAT(host.startAcp(asker(), R"(,"data":"Look")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("id":"n:1")");
    dispatch(R"("op":"session.approve","provider_request_id":"n:1")");
    host.statusUntil(R"("id":"n:2")");
    crashAfter("stop", R"("op":"session.interrupt")"); // to which this agent doesn't listen
    // A new command rather than the old name again: the interrupt with the unknown outcome must
    // not block the next one.
    dispatch(R"("op":"session.interrupt")");
}

TEST_F(Crashes, LeaveNoDoubtAboutAPermissionModeForEver)
{
    // This script reads the request for the mode but doesn't answer it, so the crash leaves the
    // switch in doubt. The mode turns up later in the init record that follows the first message.
    const std::string program = host.project() + "/claude";
    testing::putClaudeCode(program, R"(<< "subtype":"set_permission_mode"
        << "type":"user"
        > {"type":"system","subtype":"init","session_id":"s","uuid":"u1","permissionMode":"plan"}
        > {"type":"result","subtype":"success","session_id":"s","uuid":"u5","is_error":false,"result":"done"}
        )");
    serve();
    ASSERT_THAT(host.start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}")", program, host.project())),
                HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"idle")");
    crashAfter("switch", R"("op":"session.permission","mode":"plan")");
    host.statusUntil(R"("phase":"uncertain")");
    // The message makes the agent write its init record, and the "plan" in there settles the doubt
    // without another request for the mode.
    dispatch(R"("op":"session.message","data":"Hi")");
    EXPECT_THAT(host.statusUntil(R"("phase":"applied")"), HasSubstr(R"("mode":"plan")"));
}

} // namespace
} // namespace korvo
