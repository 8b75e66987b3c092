/*
 * Checks recovery against a guardian that refuses claims and against damaged rows.
 * `ForeignGuardian` takes the place of a real one in the processes folder and answers with
 * `unsupported`, while `GuardedHost` works on the same state folder. The tests run whole starts
 * and compare what the store holds afterwards.
 */
#include "host/live/recovery/SessionRecovery.h"

#include "host/live/testing/LiveTest.h"
#include "host/process/guardian/GuardianFiles.h"
#include "host/process/guardian/GuardianMessage.h"
#include "host/process/testing/GuardedHost.h"
#include "host/store/Schema.h"

#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <sys/socket.h>

namespace korvo::host {
namespace {

// A guardian that only speaks the language of another version.
class ForeignGuardian {
public:
    ForeignGuardian(const std::string& state, const core::IncarnationId& run)
        : processes_(::open((state + "/processes").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
          lease_(createLease(processes_.get(), run).value()), listener_(listenAsGuardian(processes_.get(), run).value())
    {
        // Waits without a time limit; the `shutdown` in the destructor wakes it, `accept4` then
        // fails, and the thread ends.
        refuser_ = std::jthread([listener = listener_.get(), run] {
            pollfd awaited{.fd = listener, .events = POLLIN, .revents = 0};
            while (::poll(&awaited, 1, -1) > 0) {
                const FileDescriptor claim(::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
                if (!claim)
                    return;
                (void)readGuardianMessage(claim.get()).has_value();
                (void)sendGuardianMessage(claim.get(), {.operation = GuardianMessage::Operation::unsupported,
                                                        .incarnation = run,
                                                        .epoch = 1})
                    .has_value();
            }
        });
    }
    ~ForeignGuardian() { ::shutdown(listener_.get(), SHUT_RDWR); }

private:
    // The order matters: lease and listener are made from `processes_`, and `refuser_`, declared
    // last, is joined before the listener that it uses is closed.
    FileDescriptor processes_;
    FileDescriptor lease_;
    FileDescriptor listener_;
    std::jthread refuser_;
};

class Recovery : public testing::LiveTest {
protected:
    Recovery() { createSearchTable(*store); }

    korvo::testing::GuardedHost guarded{folder.path()};
};

TEST_F(Recovery, LeavesAgentsInPeaceThatItCannotReach)
{
    const core::SessionTarget session = addSession(1, "acp");
    std::optional<ForeignGuardian> guardian(std::in_place, folder.path(), session.incarnation);
    // Outlives the loop below, so its timer can go on asking. Those made in the loop are gone at
    // the end of their line, and their timers with them.
    SessionRecovery recovery(sessions);
    // The second start finds the run still stored as running and must not add another notice: it's
    // one row, `failed|0`, both times.
    for (int start = 0; start < 2; ++start) {
        SessionRecovery(sessions).recoverRunningSessions().value();
        EXPECT_EQ(rows("SELECT state FROM sessions"), "running");
        EXPECT_EQ(rows("SELECT kind,handled FROM attention"), "failed|0");
    }
    recovery.recoverRunningSessions().value();
    // With the guardian gone, a later round finds that the run has ended. The 20 seconds merely
    // keep a failure from hanging.
    guardian.reset();
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (rows("SELECT state FROM sessions") == "running" && std::chrono::steady_clock::now() < end)
        loop->pass(milliseconds(10)).value();
    EXPECT_EQ(rows("SELECT state FROM sessions"), "ended");
    EXPECT_TRUE(std::filesystem::is_empty(folder.path() / "processes"));
}

TEST_F(Recovery, EndsWhatIsDamagedAndNothingElse)
{
    addSession(1, "acp");
    // No provider has this name, so the row counts as damaged. Session 1 names a real one, but no
    // guardian was made for it.
    addSession(2, "nobody's");
    store->execute("UPDATE sessions SET cursor=cursor+1").value();
    SessionRecovery(sessions).recoverRunningSessions().value();
    EXPECT_EQ(rows("SELECT state FROM sessions"), "ended\nended");
    const std::string stored = everything();
    // No row is starting or running any more, so this start has nothing to claim and must leave
    // what is stored as it was.
    SessionRecovery(sessions).recoverRunningSessions().value();
    EXPECT_EQ(everything(), stored);
}

} // namespace
} // namespace korvo::host
