#pragma once

#include "base/Random.h"
#include "host/live/LiveSessions.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host::testing {

// All that live sessions share, on the real store. None lives yet.
class LiveTest : public SessionTest {
protected:
    explicit LiveTest(Clock& time = systemClock()) : time(time) {}

    Clock& time;
    RandomSource& random = systemRandom(); // workers draw from it too
    std::unique_ptr<EventLoop> loop = EventLoop::open(time).value();
    const HostId host = target(1).host;
    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    const Secret<32> secret;
    Ingestion ingestion{{*store, keys, random, host, "/state"}};
    Reservations reservations{*store};
    SessionProcesses processes;
    LiveServices services{.loop = *loop,
                          .clock = time,
                          .random = random,
                          .store = *store,
                          .durability = database.durability(),
                          .host = host,
                          .ingestion = ingestion,
                          .reservations = reservations,
                          .processes = processes,
                          .guardianSecret = &secret};
    LiveSessions sessions{services};
};

} // namespace korvo::host::testing
