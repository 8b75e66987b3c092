/*
 * Writes rows of ended sessions straight into the store of a host that is stopped, so that a test
 * can start it with a past it didn't live through.
 */
#pragma once

#include "base/Bytes.h"
#include "host/store/HostStore.h"
#include "host/store/StateFolder.h"
#include "tests/testing/RunningHost.h"

namespace korvo::testing {

// What a host keeps, open to be added to while it isn't running: sessions that ended long ago.
class HostPast {
public:
    explicit HostPast(const RunningHost& host)
        : opened_(host::openHostStore(host::StateFolder::open(host.state()).value(), {}).value())
    {
    }
    // Stopped here because `opened_`, with the database in it, is destroyed after this body.
    ~HostPast() { opened_.database->durability().stop(); }

    Store& store() { return *opened_.connection; }

    core::SessionTarget addSession(std::uint32_t number)
    {
        core::SessionTarget session{.host = opened_.identity.identifier, .session = {}, .incarnation = {}};
        // The number fills the first bytes, highest first: 258 begins with 00 00 01 02. The same
        // number gives the same target again.
        storeBigEndian(session.session.value.data(), number);
        storeBigEndian(session.incarnation.value.data(), number);
        store()
            .execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state,exit_status) "
                     "VALUES(?,?,'acp','/project','/agent','ended',0)",
                     session.session.text(), session.incarnation.text())
            .value();
        return session;
    }

private:
    host::HostStore opened_;
};

} // namespace korvo::testing
