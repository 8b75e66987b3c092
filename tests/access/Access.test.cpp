/*
 * Starts korvo-host on a temporary state folder, sends it JSON requests over its socket, and
 * compares the replies. Several cases kill the host and start it again on the same folder, which
 * shows what had reached the disk. Changes to the environment, such as a preloaded library, take
 * effect with the next start. The cases about the owner differ in the process that asks: the test
 * itself, its child, or a stray without its parent.
 */
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/ClientProcess.h"
#include "core/testing/LocalClient.h"
#include "tests/testing/HeldFlushes.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

// Who gets what from a real daemon, and that it happens once: over its sockets, with processes of several origins.
namespace korvo {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using testing::ClientProcess;
using testing::LocalClient;
using testing::Program;

const std::string confirmation(32, 'c');

class Access : public ::testing::Test {
protected:
    void SetUp() override { serve(); }

    // Returns once the host says that it listens, so a call can follow at once. The new Program is
    // made before the old one is let go, so a running host has to be stopped with crash first.
    void serve(std::vector<std::string> options = {})
    {
        std::vector<std::string> command = {testing::builtProgram("korvo-host"), "--state-dir", state};
        command.insert(command.end(), options.begin(), options.end());
        daemon = std::make_unique<Program>(std::move(command), testing::ProgramSettings{.environment = environment});
        daemon->waitForLine("listening on " + socket);
    }

    // SIGKILL leaves the host no time to save or tidy up. Waiting makes sure that it is gone
    // before the next one starts on the same folder.
    void crash()
    {
        daemon->signal(SIGKILL);
        daemon->wait();
    }

    std::string call(std::string_view request) { return LocalClient(socket).call(request); }
    std::string status() { return call(R"({"id":"s","op":"host.status"})"); }

    static std::string rename(std::string_view command, std::string_view name, std::string_view confirmedBy = {})
    {
        const std::string by =
            confirmedBy.empty() ? "" : fmt::format(R"(,"owner_confirmation":"{}")", confirmedBy);
        return fmt::format(R"({{"id":"r","op":"host.rename","command_id":"{}","name":"{}"{}}})", command, name, by);
    }

    static std::string about(std::string_view operation, std::string_view member, std::string_view more = {})
    {
        return fmt::format(R"({{"id":"o","op":"owner.confirmation.{}","{}":"{}"{}}})", operation, member, confirmation,
                           more);
    }

    // A process that left its parent and login session, as an agent's could.
    std::unique_ptr<ClientProcess> stray()
    {
        auto client = std::make_unique<ClientProcess>(socket, ClientProcess::Session::own);
        client->loseParent();
        return client;
    }

    // The order counts: state and socket are built from the members above them, and daemon,
    // declared last, goes before its folder does.
    testing::TemporaryFolder place;
    const std::string state = place / "state";
    const std::string socket = state + "/host.sock";
    std::vector<std::string> environment{"LC_ALL=C"};
    std::unique_ptr<Program> daemon;
};

TEST_F(Access, ACommandHappensOnceWhateverBecomesOfTheHost)
{
    const std::string first = call(rename("one", "desk"));
    EXPECT_THAT(first, StartsWith(R"({"id":"r","ok":true,"command_id":"one","state":"dispatched")"));
    { // The host may stop before anyone has read the reply.
        LocalClient deaf(socket);
        // This client reads no reply. Its command is followed up over another connection, with a
        // wait of up to 3000 ms, and then the host is killed.
        deaf.send(R"({"id":"p","op":"host.pause","command_id":"two","paused":true})");
        EXPECT_THAT(call(R"({"id":"t","op":"command.receipt","command_id":"two","wait_ms":3000})"),
                    HasSubstr(R"("id":"t","ok":true)"));
    }
    crash();
    serve();
    // The same command after a restart gets the old reply, letter for letter. The same id with
    // another name is a conflict, and not_dispatched is false because "one" did happen.
    EXPECT_EQ(call(rename("one", "desk")), first);
    EXPECT_THAT(call(rename("one", "cellar")), HasSubstr(R"("error":"CommandConflict","not_dispatched":false)"));
    EXPECT_THAT(call(rename("three", "this computer")),
                HasSubstr(R"("error":"InvalidComputerName","not_dispatched":true)"));
    EXPECT_EQ(call(R"({"id":"t","op":"command.receipt","command_id":"three"})"),
              R"({"id":"t","ok":true,"state":"not_found"})");
    EXPECT_THAT(status(), HasSubstr(R"("name":"desk")"));
    EXPECT_THAT(call(R"({"id":"h","op":"hello"})"), HasSubstr(R"("host_name":"desk")"));
}

TEST_F(Access, ACommandLeavesItsReceiptOrNoTraceWhereverTheHostIsKilled)
{
    crash();
    const std::string fatalStep = place / "step";
    environment = testing::preloading("fatal-steps.so", "FATAL_STEP=" + fatalStep);
    serve();
    int step = 0;
    // Kills the host one step later in each round, until a round gets its answer through.
    for (bool isAnswered = false; !isAnswered;) {
        const std::string command = fmt::format("killed-{}", ++step);
        const std::string name = fmt::format("desk {}", step);
        LocalClient client(socket);
        // Written after the host is up, so its start isn't disturbed. The temporary stream closes
        // at the end of the statement, so the process and the step are in the file before the
        // command goes out.
        std::ofstream(fatalStep) << daemon->id() << ' ' << step;
        client.send(rename(command, name));
        isAnswered = client.receive().has_value();
        std::filesystem::remove(fatalStep);

        // Also after an answered round: what was answered must survive a kill.
        crash();
        serve();
        const bool hasHappened = status().contains(name);
        EXPECT_TRUE(hasHappened || !isAnswered) << step;
        EXPECT_THAT(call(fmt::format(R"({{"id":"t","op":"command.receipt","command_id":"{}"}})", command)),
                    HasSubstr(hasHappened ? R"("state":"dispatched")" : R"("state":"not_found")"))
            << step;
        // Sending it again under the same id is right in both cases: the rename either happens now
        // or is already there.
        EXPECT_THAT(call(rename(command, name)), HasSubstr(R"("state":"dispatched")")) << step;
        EXPECT_THAT(status(), HasSubstr(name)) << step;
    }
    EXPECT_GT(step, 2) << "it was killed before the command was stored, flushed and answered";
}

TEST_F(Access, NobodyHearsOfACommandBeforeItIsOnDisk)
{
    crash();
    testing::HeldFlushes flushes;
    environment = flushes.environment();
    serve();

    // Held after the start, so that the start can still write.
    flushes.hold();
    const auto begun = std::chrono::steady_clock::now();
    // The reply comes after at least three seconds. not_dispatched is false, as the rename may yet
    // reach the disk.
    EXPECT_EQ(call(rename("one", "desk")),
              R"({"id":"r","ok":false,"error":"PublicationPending","not_dispatched":false})");
    EXPECT_GE(std::chrono::steady_clock::now() - begun, std::chrono::seconds(3));
    daemon->waitForError(R"({"event":"request_failure","operation":"host.rename","correlation":")");
    EXPECT_THAT(call(R"({"id":"s","op":"stats"})"), HasSubstr(R"("save_pending":true)")) << "others are served";

    flushes.release();
    EXPECT_THAT(call(R"({"id":"t","op":"command.receipt","command_id":"one"})"), HasSubstr(R"("state":"dispatched")"));
    EXPECT_THAT(call(rename("one", "desk")), StartsWith(R"({"id":"r","ok":true,"command_id":"one")"));
}

TEST_F(Access, APausedHostStartsNothing)
{
    const std::string start = R"({"id":"s","op":"session.start","command_id":"start"})";
    EXPECT_THAT(call(R"({"id":"p","op":"host.pause","command_id":"one","paused":true})"), HasSubstr("dispatched"));
    crash();
    serve();
    EXPECT_THAT(call(start), HasSubstr(R"("error":"HostPaused","not_dispatched":true)"));
    EXPECT_THAT(status(), HasSubstr(R"("paused":true)"));
    EXPECT_THAT(call(R"({"id":"p","op":"host.pause","command_id":"two","paused":false})"), HasSubstr("dispatched"));
    // Just the pause is ruled out as a reason. The request says nothing of what to start, and
    // whether it succeeds isn't asked here.
    EXPECT_EQ(call(start).find("HostPaused"), std::string::npos);
}

TEST_F(Access, OnlyTheOwnersProcessesRenameTheComputer)
{
    // A child that keeps its parent counts as the owner's; one that left it does not. The agent
    // socket turns away even the test itself.
    ClientProcess child(socket);
    EXPECT_THAT(child.call(rename("one", "desk")), HasSubstr(R"("ok":true)"));
    EXPECT_THAT(stray()->call(rename("two", "cellar")),
                HasSubstr(R"("error":"OwnerProofRequired","not_dispatched":true)"));
    EXPECT_THAT(status(), HasSubstr(R"("name":"desk")"));
    EXPECT_THAT(LocalClient(state + "/agent.sock").call(R"({"id":"a","op":"hello"})"), HasSubstr("AgentSocket"));
}

TEST_F(Access, AStrayProcessPassesOnceWithTheOwnersWord)
{
    const auto client = stray();
    // The first try is refused but puts the question before the owner, where the list then shows
    // it.
    EXPECT_THAT(client->call(rename("one", "cellar", confirmation)), HasSubstr("OwnerConfirmationRequired"));
    const std::string listed = call(R"({"id":"l","op":"owner.confirmation.list"})");
    EXPECT_THAT(listed, HasSubstr(R"("operation":"host.rename","phrase":"Rename this computer to “cellar” · )"));

    // The phrase goes on after the part checked above, so it is cut from the reply, up to the
    // closing quote. The curly quotes inside don't stop it.
    const std::size_t begin = listed.find("Rename");
    const std::string phrase = listed.substr(begin, listed.find('"', begin) - begin);
    const auto confirm = [&](std::string_view read) {
        return about("confirm", "confirmation_id", fmt::format(R"(,"confirm":"{}")", read));
    };
    EXPECT_THAT(client->call(confirm(phrase)), HasSubstr("OwnerProofRequired")) << "it can't speak for the owner";
    EXPECT_THAT(call(confirm("Rename")), HasSubstr("OwnerConfirmationMismatch"));
    EXPECT_THAT(call(confirm(phrase)), EndsWith(R"("state":"confirmed"})"));

    // The owner's word holds for the command as it was confirmed: another name is refused and
    // doesn't use it up.
    EXPECT_THAT(client->call(rename("one", "attic", confirmation)), HasSubstr("OwnerConfirmationMismatch"));
    EXPECT_THAT(client->call(rename("one", "cellar", confirmation)), HasSubstr(R"("state":"dispatched")"));
    client->connect();
    EXPECT_THAT(client->call(rename("one", "cellar", confirmation)), HasSubstr("OwnerConfirmationUsed"));
    EXPECT_THAT(status(), HasSubstr(R"("name":"cellar")"));
}

TEST_F(Access, AWaitEndsWithTheOwnersWord)
{
    const auto client = stray();
    client->call(rename("one", "cellar", confirmation));
    EXPECT_THAT(client->call(about("wait", "owner_confirmation")), HasSubstr(R"("state":"pending")"));
    EXPECT_THAT(stray()->call(about("wait", "owner_confirmation")), HasSubstr("OwnerConfirmationExpired"))
        << "not its own";

    LocalClient waits(socket);
    waits.send(about("wait", "owner_confirmation", R"(,"wait_ms":3000)"));
    EXPECT_THAT(call(about("decline", "confirmation_id")), EndsWith(R"("state":"declined"})"));
    EXPECT_THAT(waits.receive()->payload, HasSubstr("OwnerConfirmationDeclined"));
    EXPECT_THAT(client->call(rename("one", "cellar", confirmation)), HasSubstr("OwnerConfirmationDeclined"));
    // A fresh id doesn't help after a refusal: the process is told to come back later.
    EXPECT_THAT(client->call(rename("two", "cellar", std::string(32, 'd'))),
                HasSubstr(R"("detail":{"retry_after":600})"));
}

TEST_F(Access, NobodyIsAskedForAProcessThatIsGone)
{
    // The stray process is a temporary and ends with this statement, so its question is gone when
    // the list is read.
    stray()->call(rename("one", "cellar", confirmation));
    EXPECT_EQ(call(R"({"id":"l","op":"owner.confirmation.list"})"), R"({"id":"l","ok":true,"owner_confirmations":[]})");
}

TEST_F(Access, WithOwnerProofRequiredOnlyTheOwnersAppDecides)
{
    crash();
    serve({"--owner-proof", "required"});
    LocalClient client(socket);
    // This same process could rename the computer without the option. Now it needs a confirmation,
    // which it can't give itself, though it may still decline.
    EXPECT_THAT(client.call(rename("one", "desk")), HasSubstr("OwnerProofRequired"));
    EXPECT_THAT(client.call(rename("one", "desk", confirmation)), HasSubstr("OwnerConfirmationRequired"));
    EXPECT_THAT(client.call(about("confirm", "confirmation_id", R"(,"confirm":"x")")), HasSubstr("OwnerProofRequired"));
    EXPECT_THAT(client.call(about("decline", "owner_confirmation")), EndsWith(R"("state":"declined"})"));
}

} // namespace
} // namespace korvo
