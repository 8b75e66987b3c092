/*
 * Runs hosts on real directories and checks what the next start makes of them. Locks and crashes
 * need separate processes, so `Daemon` forks a child that goes through open, mark and stop, and
 * reports each step as a line over a pipe; the test answers with one byte, the number of agents to
 * leave behind. `StateDirectories` uses it for whole lives of a host, with copies, moves and kills
 * in between. `Refusals` needs no second process: it calls `openHostState` directly and compares
 * the errors.
 */
#include "host/state/HostState.h"

#include "base/testing/Flushes.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/StateEntries.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;
using korvo::testing::Flushes;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Another process that does with a state directory what the daemon does: opens it and its store, waits, stops. It says
// in one line what became of each step.
class Daemon {
public:
    // It is killed in place of the flush that comes after `flushes` others.
    explicit Daemon(HostStateSettings settings, int flushes = -1)
    {
        // One pipe for each direction. `O_CLOEXEC` keeps the ends out of programs that a test
        // starts, which would otherwise hold them open.
        int toDaemon[2];
        int fromDaemon[2];
        if (::pipe2(toDaemon, O_CLOEXEC) != 0 || ::pipe2(fromDaemon, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        process_ = ::fork();
        // Run by parent and child alike. In the parent these two close on return, so that the end
        // of the child shows as the end of its output.
        FileDescriptor commands(toDaemon[0]);
        FileDescriptor lines(fromDaemon[1]);
        orders_ = FileDescriptor(toDaemon[1]);
        output_ = ::fdopen(fromDaemon[0], "r");
        if (process_ != 0)
            return;
        // The child drops its copy of the writing end; otherwise its read would wait for ever once
        // the parent has gone.
        orders_.reset();
        std::atomic<int> left = flushes;
        const Flushes deadly([&](int file) {
            // Counts down to zero: with 2, two flushes go through and the process dies in place of
            // the third. The default of -1 starts below zero and doesn't trigger.
            if (left-- == 0)
                ::kill(::getpid(), SIGKILL);
            return Flushes::reallyFlush(file);
        });
        // What follows leaves by `_exit`, so the child neither returns into the test nor runs the
        // parent's exit handlers.
        run(settings, commands.get(), lines.get());
        ::_exit(0);
    }

    ~Daemon()
    {
        // Also waits, so the locks are free again once a `Daemon` has been destroyed.
        kill();
        std::fclose(output_);
    }
    Daemon(const Daemon&) = delete;
    Daemon& operator=(const Daemon&) = delete;

    // Empty when the process ended without a word, which is how the tests notice a kill.
    std::string line()
    {
        std::array<char, 4096> line;
        return std::fgets(line.data(), line.size(), output_) ? line.data() : "";
    }

    // With as many agents left running.
    std::string stop(char agents = 0)
    {
        (void)writeAll(orders_.get(), {reinterpret_cast<const Byte*>(&agents), 1});
        // Read before waiting, since the answer comes just ahead of the end of the process.
        std::string said = line();
        wait();
        return said;
    }

    void kill()
    {
        if (process_ > 0)
            ::kill(process_, SIGKILL);
        wait();
    }

    void wait()
    {
        // The id is forgotten as it is waited for: the system may give it to another process,
        // which a second `kill` would then hit.
        if (process_ > 0)
            ::waitpid(std::exchange(process_, -1), nullptr, 0);
    }

private:
    static void run(const HostStateSettings& settings, int commands, int lines)
    {
        const auto say = [&](const std::string& text) { (void)writeAll(lines, asBytes(text + '\n')); };
        StateReport report;
        auto state = openHostState(settings, report);
        // At most one of the two paths is filled for a given error. With neither, the line still
        // ends in a space, as in "HostAlreadyRunning ".
        if (!state)
            return say(fmt::format("{} {}", errorName(state.error()), report.runningFrom + report.missingKeyFile));
        if (state->nothingToEnd())
            return say("nothing to end");

        SchemaCheck check = SchemaCheck::full;
        // Wraps the real inspector only to learn which check it asked for. After an error `check`
        // stays full, and the error still reaches the store.
        auto store = openHostStore(state->folder(), {.inspect = [&](Database& database, const StoreKeyMaterial& keys) {
                                       auto asked = state->storeInspector()(database, keys);
                                       check = asked.value_or(check);
                                       return asked;
                                   }});
        if (!store)
            return say(std::string(errorName(store.error())));
        const Outcome marked = state->markRunning(store->identity);
        if (!marked)
            return say(std::string(errorName(marked.error())));
        say(fmt::format("{} {}", store->identity.identifier.text(), check == SchemaCheck::quick ? "quick" : "full"));

        Byte agents = 0;
        // Blocks until the test decides. If the pipe closes instead, it leaves without
        // `recordStop`, like a host that crashed.
        if (::read(commands, &agents, 1) != 1)
            return;
        // Assigning an error destroys the open store: `recordStop` wants nothing of it to be open
        // any more.
        store = Error::Closed;
        std::vector<core::IncarnationId> left(agents);
        // Gives each guardian another first byte, so that the identifiers differ.
        for (Byte agent = 0; agent < agents; ++agent)
            left[agent].value[0] = agent;
        const Outcome stopped = state->recordStop(left);
        say(stopped ? "stopped" : std::string(errorName(stopped.error())));
    }

    pid_t process_ = -1;
    FileDescriptor orders_;
    FILE* output_ = nullptr;
};

class StateDirectories : public ::testing::Test {
protected:
    HostStateSettings at(const char* name, StateUse use = StateUse::serve)
    {
        // No patience means a single attempt at the process lock, so refusals come at once.
        return {.path = folder / name, .use = use, .identityLocks = folder / "locks", .patience = {}};
    }

    // The host of this directory, after it has run and stopped.
    std::string makeHost(const char* name, char agents = 0)
    {
        Daemon daemon(at(name));
        const std::string said = daemon.line();
        EXPECT_EQ(daemon.stop(agents), "stopped\n");
        // The line begins with the identifier's 32 hex digits, followed by the kind of check.
        return said.substr(0, 32);
    }

    void copy(const char* from, const char* to)
    {
        fs::copy(folder / from, folder / to, fs::copy_options::recursive);
    }

    void put(const std::string& path, std::string_view content = "x")
    {
        std::ofstream(path, std::ios::binary) << content;
        // Other modes could be refused as unsafe, which would hide the error that a test is after.
        ASSERT_EQ(::chmod(path.c_str(), 0600), 0);
    }

    // A set, so the names come sorted and can be compared as a list.
    std::set<std::string> entries(const char* name)
    {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder / name))
            names.insert(entry.path().filename());
        return names;
    }

    korvo::testing::TemporaryFolder folder;
};

TEST_F(StateDirectories, KeepTheirHostAndSpareACleanOneTheFullCheck)
{
    Daemon first(at("state"));
    const std::string said = first.line();
    ASSERT_THAT(said, HasSubstr(" full"));
    const std::string host = said.substr(0, 32);
    EXPECT_EQ(first.stop(), "stopped\n");
    // Without "-wal" and "-shm" files: the store was closed before the stop was recorded.
    EXPECT_THAT(entries("state"), ::testing::ElementsAre("host.lifecycle", "host.lock", "host.processes", "host.sqlite",
                                                         "host.store", "host.store-check", "processes"));
    // The identity lock leaves no file behind after a stop.
    EXPECT_EQ(entries("locks").size(), 0u);
    EXPECT_EQ(entries("").size(), 3u) << "the state directory, the locks and the key";

    // The clean stop left a marker that fits its record, hence the quick check.
    Daemon second(at("state"));
    EXPECT_EQ(second.line(), host + " quick\n");
    // `markRunning` had already replaced the clean record, so the third start can't rely on the
    // old marker.
    second.kill();
    Daemon third(at("state"));
    EXPECT_EQ(third.line(), host + " full\n");
    EXPECT_EQ(third.stop(2), "stopped\n");
    EXPECT_EQ(Daemon(at("state")).line(), host + " quick\n") << "after a stop that left agents running";
}

// Wherever a host is killed, the next start finds the same host, and leaves nothing but what belongs there.
TEST_F(StateDirectories, GoOnWhereverTheirHostWasKilled)
{
    const std::string host = makeHost("state");
    const auto settled = entries("state");
    // Each round lets one more flush through, until a run gets to its end without being killed. So
    // every flush of a start and stop is hit once.
    for (int survived = 0;; ++survived) {
        Daemon killed(at("state"), survived);
        const std::string said = killed.line();
        // An empty line means it died before it could report; then there is nobody left to stop.
        const bool finished = !said.empty() && killed.stop() == "stopped\n";
        killed.wait();

        Daemon next(at("state"));
        ASSERT_THAT(next.line(), StartsWith(host)) << "after " << survived << " flushes";
        ASSERT_EQ(next.stop(), "stopped\n");
        // Temporary files of the interrupted write must be gone as well, not just the host be the
        // same.
        ASSERT_EQ(entries("state"), settled) << "after " << survived << " flushes";
        if (finished) {
            // Guards the test itself: a loop that ended after a few rounds would have tried next
            // to nothing.
            EXPECT_GT(survived, 4);
            break;
        }
    }
}

TEST_F(StateDirectories, GoOnWhereverTheirFirstStartWasKilled)
{
    for (const int survived : {0, 1, 2, 5, 11, 40}) {
        // A first start needs an empty folder each time, since keys and records lie beside the
        // state directory too.
        fs::remove_all(folder.path());
        fs::create_directory(folder.path());
        {
            // The scope makes sure that the process has ended before the next one wants the same
            // place.
            Daemon killed(at("state"), survived);
            if (const std::string said = killed.line(); !said.empty())
                killed.stop();
            killed.wait();
        }
        const std::string host = makeHost("state");
        EXPECT_THAT(Daemon(at("state")).line(), StartsWith(host)) << "after " << survived << " flushes";
        // A first start that was cut off must not leave a second key lying beside the one in use.
        EXPECT_EQ(std::ranges::count_if(entries(""), [](const std::string& name) { return name.contains("-key-"); }),
                  1);
    }
}

// Keepers of a killed daemon's agents hold its process lock until those have ended.
TEST_F(StateDirectories, AreOpenedWhenTheLastAgentsHaveLetGo)
{
    const std::string host = makeHost("state");
    // The shell opens the lock file as descriptor 9, locks it shared and becomes `cat`, which
    // inherits the descriptor. "held" is printed after the lock is taken, and killing `cat` frees
    // it.
    korvo::testing::Program keeper({"/bin/sh", "-c", "exec 9<\"$1\" && flock --shared 9 && echo held && exec cat", "sh",
                                    folder / "state/host.processes"});
    ASSERT_EQ(keeper.readLine(), "held");
    EXPECT_EQ(Daemon(at("state")).line(), "HostAgentsNotDrained \n");

    auto patient = at("state");
    patient.patience = std::chrono::minutes(1);
    // Counted before the daemon starts. Its claim adds an entry beside the directory, so a changed
    // count shows that it has come as far as waiting.
    const std::size_t quiet = entries("").size();
    Daemon daemon(patient);
    while (entries("").size() == quiet) // until it holds its place
        ;
    keeper.signal(SIGKILL);
    EXPECT_THAT(daemon.line(), StartsWith(host));
}

TEST_F(StateDirectories, AreUsedByOneHostAtATime)
{
    Daemon first(at("state"));
    const std::string said = first.line();
    EXPECT_EQ(Daemon(at("state")).line(), "HostAlreadyRunning \n");
    // Leads to the same directory by another path, so a lock that went by the spelling of the path
    // would let both in.
    fs::create_directory_symlink(folder.path(), folder / "elsewhere");
    EXPECT_EQ(Daemon(at("elsewhere/state")).line(), "HostAlreadyRunning \n");
    EXPECT_EQ(openStateDirectory(folder / "state", Agents::allowed).error(), Error::HostAlreadyRunning);
    // Its lock beside the directory is still worth something.
    EXPECT_EQ(StateClaim::take(folder / "state", Error::StateErasureBusy).error(), Error::StateErasureBusy);
    EXPECT_EQ(first.stop(), "stopped\n");
    // `Agents::ended` is accepted because the stop left none behind.
    EXPECT_TRUE(openStateDirectory(folder / "state", Agents::ended));
}

TEST_F(StateDirectories, AreRecognisedAsCopies)
{
    const std::string host = makeHost("state");
    // Taken after a clean stop; the second copy below is taken while the host runs, so its record
    // isn't clean.
    copy("state", "clean");
    Daemon original(at("state"));
    ASSERT_THAT(original.line(), StartsWith(host));
    copy("state", "running");

    // Both stamps differ from the record and its phase isn't clean: no one can tell which agents
    // belong to it.
    EXPECT_EQ(Daemon(at("running")).line(), "HostCopyUnclean \n");
    // A clean copy gets as far as the identity lock, which the original holds, and is told where
    // that one runs.
    EXPECT_EQ(Daemon(at("clean")).line(), "HostIdentityRunning " + folder / "state" + "\n");
    EXPECT_FALSE(fs::exists(folder / "clean/host.copy-check"));
    EXPECT_EQ(original.stop(), "stopped\n") << "it was left alone";

    // With the original stopped, the copy may run, but its store gets the full check in spite of
    // the clean stop.
    Daemon copied(at("clean"));
    EXPECT_EQ(copied.line(), host + " full\n");
    EXPECT_TRUE(fs::exists(folder / "clean/host.copy-check"));
    // Now the roles are swapped: whichever starts first keeps the other out.
    EXPECT_EQ(Daemon(at("state")).line(), "HostIdentityRunning " + folder / "clean" + "\n");
}

TEST_F(StateDirectories, CanBeMovedButNotLoseTheirProcessLock)
{
    const std::string host = makeHost("state");
    {
        Daemon killed(at("state"));
        killed.line();
    }
    // A rename keeps the inodes of the directory and of its lock file, so both still fit the
    // record.
    fs::rename(folder / "state", folder / "moved");
    ASSERT_THAT(Daemon(at("moved")).line(), StartsWith(host)) << "even after a crash";

    fs::rename(folder / "moved/host.processes", folder / "old"); // a removed file's inode may come again
    // The start finds a lock file other than the recorded one in the same directory, after a run
    // that didn't stop cleanly.
    EXPECT_EQ(Daemon(at("moved")).line(), "HostProcessLeaseChanged \n");
    fs::rename(folder / "old", folder / "moved/host.processes");
    Daemon last(at("moved"));
    ASSERT_THAT(last.line(), StartsWith(host));

    // While it runs, too: the record would vouch for a lock that no guardian holds.
    fs::rename(folder / "moved/host.processes", folder / "old");
    // A file of the right name and mode, so only its stamp can give it away.
    put(folder / "moved/host.processes");
    EXPECT_EQ(last.stop(), "HostProcessLeaseChanged\n");
}

TEST_F(StateDirectories, AreRefusedWithoutTheirKeyAndStayAsTheyAre)
{
    makeHost("state");
    // Part of the key's file name isn't known here, so it is found by its prefix.
    const auto key =
        std::ranges::find_if(fs::directory_iterator(folder.path()), fs::directory_iterator(), [](const auto& entry) {
            return entry.path().filename().string().starts_with(".korvo-store-key-");
        })->path();
    fs::rename(key, folder / "away");
    // A directory's time changes when an entry is made or removed in it, so an equal time shows
    // that neither happened.
    const auto before = fs::last_write_time(folder / "state");
    EXPECT_EQ(Daemon(at("state")).line(), "StoreKeyMissing " + key.string() + "\n");
    EXPECT_EQ(fs::last_write_time(folder / "state"), before);
}

TEST_F(StateDirectories, EndSessionsOnlyWhereThereAreSome)
{
    // This use doesn't make a missing directory, unlike `serve`.
    EXPECT_EQ(Daemon(at("state", StateUse::endSessions)).line(), "UnsafeStateDirectory \n");
    EXPECT_FALSE(fs::exists(folder / "state"));
    fs::create_directory(folder / "state");
    fs::permissions(folder / "state", fs::perms::owner_all);
    // No store, no record of a run and no guardian: all three are needed for this answer.
    EXPECT_EQ(Daemon(at("state", StateUse::endSessions)).line(), "nothing to end\n");

    makeHost("state", 1);
    {
        Daemon ending(at("state", StateUse::endSessions));
        ending.line();
        // The refused stop writes nothing, so the next start finds a run that didn't end, and can
        // still be stopped properly.
        EXPECT_EQ(ending.stop(1), "HostAgentsNotDrained\n");
    }
    Daemon ending(at("state", StateUse::endSessions));
    ending.line();
    EXPECT_EQ(ending.stop(), "stopped\n");
    fs::remove(folder / "state/host.sqlite");
    // The record of the earlier run is still there, so a missing store is a loss and not an empty
    // directory.
    EXPECT_EQ(Daemon(at("state", StateUse::endSessions)).line(), "HostRecoveryRequired \n");
}

class Refusals : public StateDirectories {
protected:
    Error errorFor(HostStateSettings settings)
    {
        StateReport report;
        const auto state = openHostState(settings, report);
        // Copied on success too, so a test sees the report of the latest call and nothing older.
        conflictingHost = report.conflictingHost;
        return state ? Error::Unexpected : state.error();
    }

    Error errorFor(const char* name) { return errorFor(at(name)); }

    // The name of a record beside the state directory.
    std::string beside(std::string_view ending)
    {
        // The claim is gone when this returns, so the place is free for the `errorFor` that
        // follows.
        return folder / StateClaim::take(folder / "state").value().recordName().c_str() + std::string(ending);
    }

    std::string conflictingHost;
};

TEST_F(Refusals, OfPathsThatCantBeStateDirectories)
{
    using namespace std::string_literals;
    // Fills the path up to 92 characters: folder, slash and as many "d" as are missing. With the
    // 11 of "/agent.sock" that makes 103, and one more "d" is refused.
    const std::string deep = folder / std::string(92 - folder.path().string().size() - 1, 'd').c_str();
    const std::pair<std::string, Error> cases[] = {
        {"", Error::InvalidStateDirectory},
        {"/", Error::InvalidStateDirectory},
        {"state", Error::InvalidStateDirectory},
        {folder / "state/", Error::InvalidStateDirectory},
        {folder / "..", Error::InvalidStateDirectory},
        {folder / std::string(256, 'n').c_str(), Error::InvalidStateDirectory},
        {folder / "st" + "\0ate"s, Error::InvalidStateDirectory},
        {folder / "missing/state", Error::FileNotFound},
        {deep + "d", Error::ListenerFailed},
    };
    for (const auto& [path, error] : cases) {
        auto settings = at("");
        settings.path = path;
        EXPECT_EQ(errorFor(settings), error) << path;
    }
    // Holds for all the cases together: none may leave a lock or a directory before its path is
    // refused.
    EXPECT_TRUE(fs::is_empty(folder.path())) << "nothing was made";
    auto settings = at("");
    settings.path = deep;
    EXPECT_EQ(errorFor(settings), Error::Unexpected) << "the longest path whose sockets have room";
}

TEST_F(Refusals, OfDirectoriesThatOthersCanReach)
{
    fs::create_directory(folder / "state");
    fs::permissions(folder / "state", fs::perms(0750));
    EXPECT_EQ(errorFor("state"), Error::UnsafeStateDirectory);
    fs::permissions(folder / "state", fs::perms(0700));
    fs::create_directory_symlink("state", folder / "link");
    // The link's target is a proper directory, so it is the link itself that is refused.
    EXPECT_EQ(errorFor("link"), Error::UnsafeStateDirectory);
    // The records and locks lie in the parent, so its mode counts as well.
    fs::permissions(folder.path(), fs::perms(0777));
    EXPECT_EQ(errorFor("state"), Error::UnsafeStateFile);
}

TEST_F(Refusals, OfWhatIsUnfinished)
{
    fs::create_directory(folder / "state");
    fs::permissions(folder / "state", fs::perms(0700));
    const std::string state = folder / "state/";
    // The first three lie inside the directory, the others beside it under the claim's own record
    // name. "reviewed" is the one that doesn't stop a start.
    const std::tuple<std::string, std::string_view, Error> cases[] = {
        {state + "host.rotation-ready", "x", Error::StoreRotationIncomplete},
        {state + "host.restore-pending", "x", Error::BackupRestoreIncomplete},
        {state + "host.lifecycle", "{", Error::UnexpectedEndOfInput},
        {beside(""), R"({"version":1,"phase":"erasing","review":{}})", Error::HostDataErasurePending},
        {beside(""), R"({"version":1,"phase":"complete"})", Error::HostDataErasurePending},
        {beside(""), R"({"version":1,"phase":"reviewed"})", Error::Unexpected},
        {beside(""), R"({"version":2,"phase":"shredding"})", Error::UnsupportedStateErasure},
        {beside(""), "[]", Error::UnexpectedToken},
    };
    for (const auto& [path, content, error] : cases) {
        put(path, content);
        EXPECT_EQ(errorFor("state"), error) << path << ' ' << content;
        // Otherwise the file would decide the cases after it.
        fs::remove(path);
    }
}

TEST_F(Refusals, OfAHostThatAnotherComputerRuns)
{
    const std::string host = "0123456789abcdef0123456789abcdef";
    // Makes the directory, so the marker has a place to lie in.
    ASSERT_EQ(errorFor("state"), Error::Unexpected);
    put(folder / "state/host.copy-conflict", host);
    EXPECT_EQ(errorFor("state"), Error::Unexpected) << "nobody else can reach this one";
    auto settings = at("state");
    // The same marker counts as soon as a relay is configured.
    settings.relay = true;
    EXPECT_EQ(errorFor(settings), Error::HostCopyConflict);
    EXPECT_EQ(conflictingHost, host);
}

TEST_F(Refusals, LeaveNothingOfAnUnfinishedWrite)
{
    ASSERT_EQ(errorFor("state"), Error::Unexpected);
    const std::string digits(32, 'a');
    // A leftover's name ends in exactly 32 lower-case hex digits. One digit more or capital
    // letters make it a foreign file, which the sweep must leave alone.
    const std::string stale[] = {folder / "state/.korvo-record-" + digits, beside(".tmp-" + digits)};
    const std::string others[] = {folder / "state/.korvo-record-" + digits + "a",
                                  folder / "state/.korvo-record-" + std::string(32, 'A')};
    for (const std::string& path : {stale[0], stale[1], others[0], others[1]})
        put(path);
    ASSERT_EQ(errorFor("state"), Error::Unexpected);
    for (const std::string& path : stale)
        EXPECT_FALSE(fs::exists(path)) << path;
    for (const std::string& path : others)
        EXPECT_TRUE(fs::exists(path)) << path;
}

} // namespace
} // namespace korvo::host
