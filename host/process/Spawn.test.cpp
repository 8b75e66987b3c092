/*
 * Starts real programs, mostly short shell scripts, through the host's spawn calls and checks what
 * comes back: start status, output, exit status or an error. `Agent` wraps the result of a spawn
 * call and is how a test writes, reads and waits. The tests about leftover processes hand the
 * writing end of a named pipe to the programs and watch the reading end, which reports its end
 * once nobody holds the other side. They rely on a Linux system with `/bin/sh`, `ps` and `setsid`.
 */
#include "host/process/Spawn.h"

#include "base/testing/TemporaryFolder.h"
#include "host/platform/ErrorOutput.h"
#include "host/process/testing/Agent.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using korvo::testing::Agent;
using korvo::testing::TemporaryFolder;
using korvo::testing::waitFor;

ProgramStart shell(const std::string& script)
{
    // The first argument is the name the program gets as its own, so the script comes third.
    return {.program = "/bin/sh", .arguments = {"sh", "-c", script}, .folder = "/"};
}

// A pipe with a name: its reader learns when the last writer is gone.
struct NamedPipe {
    explicit NamedPipe(const TemporaryFolder& folder) : path(folder / "pipe")
    {
        EXPECT_EQ(::mkfifo(path.c_str(), 0600), 0);
        // Without `O_NONBLOCK` this open would block until somebody opens the pipe for writing,
        // and the writers are started later.
        reading = openEntry(AT_FDCWD, path, O_RDONLY | O_NONBLOCK);
    }
    // No event is asked for, as `poll` reports a hang-up regardless. Asking for input as well
    // could end the wait while a writer is still there.
    void waitForEnd() { waitFor(reading.get(), 0); }

    std::string path;
    FileDescriptor reading;
};

TEST(Spawn, TalksToAProgramAndLearnsItsStatus)
{
    Agent agent(korvo_host_spawn_session(
        {.program = shell("read line; echo trouble >&2; echo got $line in $PWD; exit 3"), .errorPlace = 20}));
    EXPECT_EQ(agent.startStatus(), SpawnStatus::running);
    // The script's `read` needs the newline to go on.
    agent.write("it\n");
    EXPECT_EQ(agent.readToEnd(), "got it in /\n");
    EXPECT_EQ(agent.wait(), 3);
    // Standard error was kept apart under place 20, so it didn't show up in the output read above.
    EXPECT_EQ(korvo_host_agent_stderr_take(20), "trouble\n");
}

TEST(Spawn, SaysWhatCantBeStarted)
{
    Agent missing(korvo_host_spawn_stream({.program = "/no/such/program", .arguments = {"program"}, .folder = "/"}));
    EXPECT_EQ(missing.startStatus(), SpawnStatus::failed);
    EXPECT_EQ(missing.wait(), 127);

    // The statuses follow the shell's custom: 127 for a program that isn't found, 126 for one that
    // is there but can't be run, here because its folder can't be entered.
    Agent nowhere(korvo_host_spawn_stream({.program = "/bin/true", .arguments = {"true"}, .folder = "/no/such/folder"}));
    EXPECT_EQ(nowhere.startStatus(), SpawnStatus::failed);
    EXPECT_EQ(nowhere.wait(), 126);

    // From here on the result itself is an error and there is no agent to ask: for a start without
    // arguments, an authenticated one without a scope, and a scope with the credential helper in
    // the plain scoped call.
    EXPECT_EQ(korvo_host_spawn_stream({.program = "/bin/true", .folder = "/"}).error(), Error::InvalidArgument);
    EXPECT_EQ(korvo_host_spawn_authenticated(shell("")).error(), Error::InvalidArgument);
    const HomeScope helped{.variable = "HOME", .folder = "/x", .credentialHelper = true};
    ProgramStart start = shell("");
    start.scope = &helped;
    EXPECT_EQ(korvo_host_spawn_scoped(start).error(), Error::UnsupportedAccountAdapter);
}

TEST(Spawn, ATerminalIsTheProgramsOwn)
{
    Agent agent(korvo_host_spawn_session(
        {.program = shell("stty size; tty <&2; ps -o tpgid= -p $$; echo me $$"), .connection = Connection::terminal}));
    // For a shell with the id 4711 this is `24 80`, a terminal such as `/dev/pts/3`, `4711` and
    // `me 4711`, each ended by `\r\n` because a terminal turns newlines into that. `tty` looks at
    // standard error, so that has to be the terminal too.
    const std::string said = agent.readToEnd();
    EXPECT_THAT(said, ::testing::StartsWith("24 80\r\n/dev/pts/"));
    // The shell itself is the foreground job.
    const std::string id = said.substr(said.rfind(' ') + 1);
    // The id after the last space is cut at `\r` and must also stand right before the line with
    // `me`, where `ps` printed the terminal's foreground process group.
    EXPECT_THAT(said, ::testing::HasSubstr(id.substr(0, id.find('\r')) + "\r\nme"));
    EXPECT_EQ(agent.wait(), 0);
}

TEST(Spawn, RunsOnlyTheFileThatWasChecked)
{
    const TemporaryFolder folder;
    const std::string path = folder / "program";
    const auto put = [&](const std::string& text) {
        // The stream is a temporary and closes at the end of this statement. The text is then
        // written out, and no open writer keeps the system from running the file.
        std::ofstream(path) << "#!/bin/sh\necho " << text << "\n";
        std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    };
    const auto start = [&](const FileDescriptor& file) {
        return korvo_host_spawn_session(
            {.program = {.program = path, .arguments = {path}, .folder = "/"}, .executable = file.get()});
    };
    put("checked");
    const FileDescriptor checked = openEntry(AT_FDCWD, path, O_RDONLY);
    Agent same(start(checked));
    EXPECT_EQ(same.startStatus(), SpawnStatus::running);
    EXPECT_EQ(same.readToEnd(), "checked\n");

    // Removing the file first makes `put` create a new one. Writing to the old one would change
    // the very file that `checked` has open, and both starts would see the same file.
    std::filesystem::remove(path);
    put("replaced");
    Agent other(start(checked));
    EXPECT_EQ(other.startStatus(), SpawnStatus::failed);
    EXPECT_EQ(other.readToEnd(), "");
}

TEST(Spawn, NothingOutlivesTheProgram)
{
    const TemporaryFolder folder;
    NamedPipe pipe(folder);
    // One stays in the session, the other leaves both session and parent. Both are there before the program ends.
    Agent agent(korvo_host_spawn_stream(shell("exec 9> " + pipe.path + "; sleep 1000 & setsid -f sleep 1000; exit 5")));
    EXPECT_EQ(agent.wait(), 5);
    // Both sleeps inherited descriptor 9 from the shell, so the end comes only when both are gone.
    // Left alone they would hold the pipe for 1000 seconds.
    pipe.waitForEnd();
}

TEST(Spawn, NothingOutlivesTheHost)
{
    const TemporaryFolder folder;
    NamedPipe pipe(folder);
    const pid_t host = ::fork();
    if (host == 0) {
        const auto spawned =
            korvo_host_spawn_stream(shell("exec 9> " + pipe.path + "; setsid -f sleep 1000; echo ready >&9; sleep 1000"));
        ::pause();
        ::_exit(spawned ? 0 : 1);
    }
    // The script writes after `setsid -f`, so the detached process exists before the host is
    // killed. The wait is also needed because the descriptor doesn't block on reading.
    waitFor(pipe.reading.get(), POLLIN);
    char text[16];
    // `ready` and its newline are 6 bytes.
    EXPECT_EQ(::read(pipe.reading.get(), text, sizeof text), 6);
    ::kill(host, SIGKILL);
    // `SIGKILL` gave the host no chance to tidy up, so the programs must end without its help.
    EXPECT_EQ(::waitpid(host, nullptr, 0), host);
    pipe.waitForEnd();
}

TEST(Spawn, AnAccountsCredentialsAreForOneProgramAtATime)
{
    const TemporaryFolder account;
    const HomeScope scope{.variable = "HOME", .folder = account.path(), .holdCredentials = true};
    ProgramStart login = shell("echo here >&2; read line");
    login.scope = &scope;
    {
        Agent first(korvo_host_spawn_account_login(login));
        // The script now sits in `read line`, so the first login still holds the account when the
        // second is tried.
        EXPECT_EQ(first.readUntil("\n"), "here\n"); // standard error too
        EXPECT_EQ(korvo_host_spawn_account_login(login).error(), Error::AccountCredentialBusy);
    }
    // The end of the block destroyed the first agent and so freed the account's credentials.
    Agent next(korvo_host_spawn_account_login(login));
    EXPECT_EQ(next.readUntil("\n"), "here\n");
}

} // namespace
} // namespace korvo::host
