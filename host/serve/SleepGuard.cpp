/*
 * Derives from the agents' work and the system's sleep notices whether the computer is held awake.
 * Events and timers change a few fields, and `decide` works out the hold anew from them, so it can
 * run at any time and as often as needed.
 */
#include "host/serve/SleepGuard.h"

#include "host/platform/Log.h"

namespace korvo::host {
namespace {

constexpr std::int64_t settleTime = milliseconds(750);
constexpr std::int64_t awakeAfterWork = seconds(1'800);
constexpr std::int64_t retryTime = seconds(60);

} // namespace

SleepGuard::SleepGuard(EventLoop& loop, Controls controls)
    : loop_(loop), controls_(std::move(controls)), settle_(loop.timer([this] { woken(); })),
      again_(loop.timer([this] { decide(); }))
{
}

void SleepGuard::agentsAreWorking(bool working)
{
    if (working == working_)
        return;
    working_ = working;
    if (!working)
        idleSince_ = loop_.now();
    decide();
}

void SleepGuard::sleeping()
{
    sleepPending_ = true;
    settle_.at(loop_.now() + settleTime);
    decide();
}

void SleepGuard::woken()
{
    settle_.cancel();
    // The timer and a real wake-up both lead here; whichever comes second finds nothing pending,
    // so each sleep is allowed once.
    if (!sleepPending_)
        return;
    sleepPending_ = false;
    controls_.allowSleep();
    decide();
}

void SleepGuard::refused()
{
    if (!told_)
        korvo_host_log("{\"event\":\"request_failure\",\"operation\":\"power\",\"failure\":\"other\"}\n");
    told_ = true;
    again_.at(loop_.now() + retryTime);
}

void SleepGuard::decide()
{
    const bool workedLately = idleSince_ && loop_.now() - *idleSince_ < awakeAfterWork;
    controls_.hold((working_ || workedLately) && !sleepPending_);
    // Comes back at the moment when the half hour is over, as no event would then lift the hold.
    if (workedLately && !working_)
        again_.at(*idleSince_ + awakeAfterWork);
}

} // namespace korvo::host
