/*
 * Tries `identifyLocalPeer` on real processes that connect through a real socket. The fixture
 * makes up the host's origin from the process tree, and each test changes what decides: the
 * parent, the login session, the start time or the control group. Agents exist only as entries in
 * `sessions`, added for a client's parent.
 */
#include "host/serve/LocalPeers.h"

#include "base/testing/TemporaryFolder.h"
#include "core/testing/ClientProcess.h"
#include "core/testing/ControlGroup.h"
#include "host/platform/Peers.h"
#include "host/platform/Sockets.h"
#include "host/request/Requester.h"
#include "host/session/SessionProcesses.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using korvo::testing::ClientProcess;
using korvo::testing::ControlGroup;

// The test stands for the shell that the host was started from, and some other process for the host.
class LocalPeers : public ::testing::Test {
protected:
    static ProcessIdentity identityOf(pid_t process) { return korvo_host_process_snapshot(process).value().identity; }

    Requester identify(ClientProcess& client)
    {
        client.connect();
        const FileDescriptor socket = korvo_host_accept(listener.get());
        Requester requester;
        identifyLocalPeer(socket.get(), origin, sessions, requester);
        // Zero stands for a peer that couldn't be told; the id of any other process would be a
        // mix-up.
        EXPECT_TRUE(requester.process == client.id() || requester.process == 0);
        return requester;
    }

    static AgentIdentity agent()
    {
        AgentIdentity agent;
        agent.session.value.fill(1);
        return agent;
    }

    // Members are made in this order, and each needs those before it: the path its folder, the
    // listener the path, and `origin` a running `host`.
    korvo::testing::TemporaryFolder folder;
    const std::string path = folder / "host.sock";
    FileDescriptor listener = std::move(korvo_host_listen(path).value());
    ClientProcess host{path};
    // The parent of the `host` client plays the host. `hasOwnGroup` stays false.
    const HostOrigin origin{.self = identityOf(host.parent()), .ancestors = {identityOf(::getpid())}};
    SessionProcesses sessions;
};

TEST_F(LocalPeers, AreTheOwnersBelowWhatTheHostWasStartedFrom)
{
    ClientProcess client(path);
    const Requester owner = identify(client);
    EXPECT_EQ(owner.process, client.id());
    EXPECT_EQ(owner.processStart, identityOf(client.id()).started);
    EXPECT_FALSE(owner.limited);
    EXPECT_FALSE(owner.agent);

    // The walk starts at the client itself and meets `origin.self` one level up, before it could
    // reach the test process that counts as the owner's.
    EXPECT_TRUE(identify(host).limited) << "a child of the host that no session knows";
}

TEST_F(LocalPeers, AreAgentsAsLongAsTheyStayInTheirSession)
{
    ClientProcess stays(path);
    ClientProcess leaves(path, ClientProcess::Session::own);
    for (ClientProcess* client : {&stays, &leaves}) {
        sessions.add(identityOf(client->parent()), agent());
        EXPECT_EQ(identify(*client).agent, agent());
        // From here on the walk upwards no longer meets the agent's process, so only the login
        // session can still lead to it.
        client->loseParent();
    }
    EXPECT_EQ(identify(stays).agent, agent()) << "its login session is still the agent's";
    const Requester away = identify(leaves);
    EXPECT_FALSE(away.agent);
    EXPECT_TRUE(away.limited) << "nobody knows where it comes from";

    sessions.remove(agent());
    EXPECT_FALSE(identify(stays).agent);
    EXPECT_TRUE(identify(stays).limited);
}

TEST_F(LocalPeers, AreNotTakenForOthersThatHadTheirId)
{
    ClientProcess client(path);
    ProcessIdentity former = identityOf(client.id());
    // The id is the same and only the start differs, which must be enough to make it another
    // process.
    former.started -= 1;
    sessions.add(former, agent());
    EXPECT_FALSE(identify(client).agent);
}

TEST_F(LocalPeers, AreNotTheOwnersWhereAgentsOfAnEarlierDaemonRan)
{
    // `HostOrigin::find` would make this call, but the fixture puts its origin together by hand.
    korvo_host_origin_begin();
    const ControlGroup group;
    ClientProcess client(path, ClientProcess::Session::own);
    if (!group.take(client.parent()) || !group.take(client.id()))
        GTEST_SKIP() << "no control groups can be made here";
    client.loseParent();
    EXPECT_FALSE(identify(client).limited) << "another service, or another terminal of the owner's";

    ClientProcess second(path, ClientProcess::Session::own);
    ASSERT_TRUE(group.take(second.parent()));
    // The agent is added and removed at once: no session is left to find, but that one ran in this
    // control group must still be remembered. The same client that passed as the owner's above is
    // now limited.
    sessions.add(identityOf(second.parent()), agent());
    sessions.remove(agent());
    EXPECT_TRUE(identify(client).limited);
}

} // namespace
} // namespace korvo::host
