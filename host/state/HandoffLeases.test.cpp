/*
 * Tries each way in which an agent left running can be accounted for, and two in which it can't.
 * Lease files are made in a temporary folder, and sessions are rows in tables cut down to the
 * columns that the check reads.
 */
#include "host/state/HandoffLeases.h"

#include "base/PrivateFile.h"
#include "host/store/testing/StoreTest.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

class HandoffLeases : public testing::StoreTest {
protected:
    HandoffLeases()
    {
        std::filesystem::create_directory(folder / "processes");
        ::chmod((folder / "processes").c_str(), 0700);
        store->runScript("CREATE TABLE sessions(id TEXT,incarnation TEXT,state TEXT);"
                         "CREATE TABLE session_runs(session TEXT,incarnation TEXT)")
            .value();
    }

    // A guardian that lives and holds its lease.
    FileDescriptor guardian(const core::IncarnationId& incarnation)
    {
        return openLocked(state.get(), "processes/" + incarnation.text() + ".lease").value();
    }

    // The run's identifier doubles as the session's, so each run gets a session of its own. `now`
    // is the incarnation the session has at present; one that differs from `run` means it began
    // anew.
    void addRun(const core::IncarnationId& run, const core::IncarnationId& now, const char* sessionState)
    {
        const std::string session = run.text();
        store->execute("INSERT INTO sessions VALUES(?,?,?)", session, now.text(), sessionState).value();
        store->execute("INSERT INTO session_runs VALUES(?,?)", session, run.text()).value();
    }

    Outcome check(std::vector<core::IncarnationId> incarnations)
    {
        return checkHandoffLeases({.phase = HostLifecyclePhase::handoff, .incarnations = std::move(incarnations)},
                                  state.get(), *store);
    }

    std::unique_ptr<Store> store = open();
    FileDescriptor state = openEntry(AT_FDCWD, folder.path(), O_RDONLY | O_DIRECTORY);
};

TEST_F(HandoffLeases, AccountForEveryAgentThatWasLeftRunning)
{
    const core::IncarnationId guarded{{1}};
    const core::IncarnationId ended{{2}};
    const core::IncarnationId replaced{{3}};
    const core::IncarnationId unseen{{4}};
    addRun(ended, ended, "ended");
    // Still running, but as incarnation 9, so run 3 is over.
    addRun(replaced, {{9}}, "running");
    addRun(unseen, unseen, "running");

    // The same incarnation fails below, once a guardian lives.
    EXPECT_TRUE(check({unseen})) << "no guardian lives, so no agent does";
    // Has to stay in scope, as the held lease is what makes a guardian count as living.
    const FileDescriptor lease = guardian(guarded);
    // One passes by its lease, the other two by their rows in the store.
    EXPECT_TRUE(check({guarded, ended, replaced}));
    EXPECT_EQ(check({guarded, unseen}).error(), Error::HostProcessLeaseChanged);
    // Incarnation 5 has neither a lease nor a row.
    EXPECT_EQ(check({{{5}}}).error(), Error::HostProcessLeaseChanged) << "a session that nobody knows";
}

} // namespace
} // namespace korvo::host
