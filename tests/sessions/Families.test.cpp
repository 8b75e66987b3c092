/*
 * Builds a line of three sessions, a child, its parent and its grandparent, and checks that what
 * the child asks shows in both above it until it is answered. The kinship is written straight into
 * the store while the child is ended, and the child is then resumed with a program that asks for a
 * permission. The helpers move host.target from session to session, and it has to name the child
 * again before the next request.
 */
#include "tests/testing/AgentScripts.h"
#include "tests/testing/OpenStore.h"

#include <filesystem>
#include <gmock/gmock.h>

// What a session that others have started does shows in those above it.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using testing::memberOf;
using testing::OpenStore;
using testing::RunningHost;

// Takes the child's session, then the session and the incarnation of its parent.
constexpr Sql insertParent = "INSERT INTO session_parents VALUES(?,?,?,'helper',0)";
constexpr Sql countNotes = "SELECT count(*) FROM agent_pending_notes WHERE child=? AND kind=?";

// May do something only once it is allowed.
constexpr std::string_view asking = R"(< "method":"session/prompt"
    take prompt id
    > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"t1","title":"Look","kind":"execute","rawInput":{"command":"ls"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
    < "optionId":"yes"
    > {"jsonrpc":"2.0","id":${prompt},"result":{"stopReason":"end_turn"}}
)";

// The fixture does its work in the constructor, where GoogleTest's ASSERT macros can't be used;
// hence EXPECT throughout.
class Families : public ::testing::Test {
protected:
    Families()
    {
        host.serve();
        for (std::string& session : above) {
            EXPECT_THAT(host.startAcp(testing::greeter()), HasSubstr(R"("ok":true)"));
            host.statusUntil(R"("session_state":"idle")");
            session = host.target;
        }
        // The child has to end before its parents are entered, because it is the next run that
        // looks for them.
        EXPECT_THAT(host.startAcp(RunningHost::acpOpening()), HasSubstr(R"("ok":true)"));
        EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
        host.statusUntil(R"("session_state":"ended")");

        // Agents can't start others yet. The next run finds out that it belongs to one.
        OpenStore store(host);
        const std::string ended = host.target;
        child = host.session();
        // Climbs one step a round: the first row joins the child to above[0], the second joins
        // above[0] to above[1], which makes above[1] the grandparent.
        core::SessionTarget below = child;
        for (const std::string& session : above) {
            host.target = session;
            const core::SessionTarget parent = host.session();
            store->execute(insertParent, below.session.text(), parent.session.text(), parent.incarnation.text()).value();
            below = parent;
        }
        host.target = ended;
        testing::putStandInAgent(host.project() + "/next", fmt::format("{}{}", RunningHost::acpReopening(), asking));
        // The child was the third agent started on this host, hence the number.
        std::filesystem::rename(host.project() + "/next", host.project() + "/agent-3"); // in place of its program
        // The data matters: the program asks for its permission after a prompt has come.
        host.target = memberOf(host.tell(R"("op":"session.resume","data":"Go on")"), "target");
    }

    // Waits for the part in each session above, then gives host.target back, so that the caller
    // goes on talking to the child.
    void expectAbove(std::string_view part)
    {
        const std::string own = host.target;
        for (const std::string& session : above) {
            host.target = session;
            host.statusUntil(part);
        }
        host.target = own;
    }

    // Exactly one note counts. A missing note fails, and so does one told twice.
    bool isTold(std::string_view kind)
    {
        return OpenStore(host)->queryInteger(countNotes, child.session.text(), kind).value() == 1;
    }

    RunningHost host;
    std::array<std::string, 2> above; // the parent first
    core::SessionTarget child;
};

TEST_F(Families, SeeWhatTheirChildrenAskUntilItIsAnswered)
{
    // The agent's request has the number 7 as its id, which the host gives out as "n:7". The child
    // is approved under that same name.
    expectAbove(R"("waiting_input":{"id":"n:7","kind":"approval","source":"korvo_child")");
    EXPECT_THAT(host.tell(R"("op":"session.approve","provider_request_id":"n:7")"), HasSubstr(R"("ok":true)"));
    expectAbove(R"("session_state":"idle")");
    EXPECT_THAT(host.tell(R"("op":"session.stop")"), HasSubstr(R"("ok":true)"));
    host.statusUntil(R"("session_state":"ended")");
    for (const std::string_view kind : {"approval", "finished", "ended"})
        EXPECT_TRUE(isTold(kind)) << kind;
}

} // namespace
} // namespace korvo
