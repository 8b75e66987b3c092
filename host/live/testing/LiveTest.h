#pragma once

#include "base/testing/SeededRandom.h"
#include "host/live/LiveSessions.h"
#include "host/session/testing/SessionTest.h"

namespace korvo::host::testing {

// All that live sessions share, on the real store. None lives yet.
class LiveTest : public SessionTest {
protected:
    korvo::testing::SeededRandom random;
    std::unique_ptr<EventLoop> loop = EventLoop::open(systemClock()).value();
    const HostId host = target(1).host;
    const StoreKeyMaterial keys = deriveStoreKeyMaterial(MasterKey());
    Ingestion ingestion{{*store, keys, random, host, "/state"}};
    Reservations reservations{*store};
    SessionProcesses processes;
    LiveServices services{.loop = *loop,
                          .clock = systemClock(),
                          .random = random,
                          .store = *store,
                          .durability = database.durability(),
                          .host = host,
                          .ingestion = ingestion,
                          .reservations = reservations,
                          .processes = processes};
    LiveSessions sessions{services};
};

} // namespace korvo::host::testing
