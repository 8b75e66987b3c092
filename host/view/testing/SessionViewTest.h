#pragma once

#include "base/EventLoop.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"
#include "host/view/SessionProjects.h"
#include "host/view/SessionRow.h"

namespace korvo::host::testing {

// A store with sessions, and what their views are made from.
class SessionViewTest : public SessionTest {
protected:
    SessionViewTest()
    {
        workers.emplace(*loop);
        projects.emplace(*workers, folder / "home", [this] { arrived = true; });
    }

    // A client that doesn't wait for files of the projects.
    template <class Handler>
    std::string ask(const std::string& request, Handler handler, const Requester& by = {})
    {
        TestCall call(request, by);
        call.call.waitingSince = 0;
        return testing::textOf(handler(call.call));
    }

    SessionSources sources() { return {*store, host, practiceRoot, *projects}; }

    const HostId host = target(1).host;
    const std::string practiceRoot = "/state";
    const std::unique_ptr<EventLoop> loop = EventLoop::open(systemClock()).value();
    bool arrived = false;
    std::optional<SessionProjects> projects;
    std::optional<Workers> workers; // goes first
};

} // namespace korvo::host::testing
