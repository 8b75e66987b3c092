/*
 * Keeps a host process running and tells how it fares. start() launches run(), which starts the
 * process and watches its end descriptor; once that is readable, wasEnded() goes by the exit
 * status to Stopped, Failed or tryAgain(), which pauses and enters run() again. Through all of
 * this `state` stays Starting or Running, which is what turns away a second start().
 */
#include "hostinstall/LocalHost.h"

#include "base/Clock.h"
#include "client/observe/Workers.h"

#include <algorithm>
#include <sys/wait.h>

namespace korvo {
namespace {

using namespace std::chrono_literals;

constexpr auto firstPause = 500ms;
constexpr auto longestPause = 30s;
constexpr std::int64_t steadyAfter = seconds(60); // a host that ran so long has got over what made it crash

} // namespace

LocalHost::LocalHost(SocketLoop& loop, HostStart start) : loop_(loop), start_(std::move(start)) {}

void LocalHost::start()
{
    if (host_ || state() == State::Starting)
        return;
    crashes_ = 0;
    tasks_.start(run());
}

Task<> LocalHost::run()
{
    state = State::Starting;
    if (!knowsPath_) {
        // The shell can take seconds to answer, so a worker thread asks it, once, while the loop
        // goes on.
        Workers workers(1);
        const std::string path = co_await on(workers, loginPath);
        if (!path.empty())
            start_.environment["PATH"] = path;
        knowsPath_ = true;
    }
    Result<HostProgram> host = startHost(start_);
    if (!host) {
        reason = std::string(errorName(host.error()));
        state = State::Failed;
        co_return;
    }
    host_ = std::move(*host);
    startedAt_ = systemClock().monotonicNanoseconds();
    auto watch = loop_.events().watch(host_->end.get(), Readiness::readable, [this](Readiness) { wasEnded(); });
    if (watch)
        end_ = std::move(*watch);
    state = State::Running;
}

void LocalHost::wasEnded()
{
    int status = 0;
    end_.end();
    ::waitpid(host_->process, &status, WNOHANG);
    host_.reset();
    reason = lastLine(start_.log);

    if (WIFEXITED(status) && WEXITSTATUS(status) == 0) {
        state = State::Stopped;
    } else if (WIFSIGNALED(status)) {
        if (systemClock().monotonicNanoseconds() - startedAt_ > steadyAfter)
            crashes_ = 0;
        tryAgain();
    } else {
        state = State::Failed; // also where another app was quicker, whose host then answers
    }
}

void LocalHost::tryAgain()
{
    // The pause doubles with each crash in a row: 500 ms, 1 s, 2 s and so on to 16 s, then 30 s.
    // The limit of 7 keeps the shift in range however high the count gets.
    const auto wait = std::min<std::chrono::nanoseconds>(firstPause * (1 << std::min(crashes_++, 7)), longestPause);
    state = State::Starting;
    // It captures nothing, since the lambda itself is gone when the pause ends; parameters live on
    // in the coroutine.
    const auto later = [](LocalHost& self, std::chrono::nanoseconds time) -> Task<> {
        co_await pause(time);
        co_await self.run();
    };
    tasks_.start(later(*this, wait));
}

} // namespace korvo
