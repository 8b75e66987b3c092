/*
 * Wins an agent from its guardian step by step, without waiting for an answer. `advance` first
 * asks, proves the key once the socket becomes readable, and reports the grant when it is readable
 * again; `take` then turns the claim into the agent. A refusal drops the claim, and a later
 * `advance` begins anew.
 */
#include "host/live/recovery/AgentClaim.h"

#include "base/EventLoop.h"

#include <poll.h>

namespace korvo::host {
namespace {

constexpr std::int64_t patience = seconds(1);
constexpr std::int64_t pause = milliseconds(250);

bool isReadable(int socket)
{
    // With a timeout of 0 poll returns at once. A hang-up counts as readable too, as poll reports
    // it unasked.
    pollfd state{.fd = socket, .events = POLLIN, .revents = 0};
    return ::poll(&state, 1, 0) > 0;
}

} // namespace

AgentClaim::State AgentClaim::advance(std::int64_t now)
{
    const State unchanged = isForeign_ ? State::Foreign : State::Waiting;
    if (!claim_)
        return now < askAgainAt_ ? unchanged : ask(now);
    if (isReadable(claim_->socket.get())) {
        if (isProven_)
            return State::Granted;
        const Outcome proven = korvo_host_guardian_prove(*claim_, key_);
        isProven_ = proven.has_value();
        return proven ? State::Waiting : refused(proven.error());
    }
    // Once it's proven the guardian may be handing the agent over, and it does that but once for a daemon.
    if (now >= answerBy_ && !isProven_)
        return refused(Error::Disconnected);
    return unchanged;
}

AgentClaim::State AgentClaim::ask(std::int64_t now)
{
    // Set before anything can fail, so a refusal 100 ms after asking still leaves 150 ms until the
    // next try.
    askAgainAt_ = now + pause;
    const auto status = korvo_host_guardian_status(run_);
    if (status && status->state != GuardianState::live)
        return end(*status);
    auto claim = korvo_host_guardian_request(run_, epoch_);
    if (!claim)
        return refused(claim.error());
    claim_ = std::move(*claim);
    isProven_ = false;
    answerBy_ = now + patience;
    return State::Waiting;
}

AgentClaim::State AgentClaim::end(const GuardianStatus& status)
{
    // No claim is held here, so waiting leads back to `ask` after the pause, and that tries to
    // contain the rest again.
    if (status.state == GuardianState::died && !korvo_host_guardian_contain(run_, key_))
        return State::Waiting; // something of it still runs
    if (status.state == GuardianState::exited)
        exit_ = status.exitStatus;
    return State::Ended;
}

AgentClaim::State AgentClaim::refused(Error error)
{
    claim_.reset();
    isForeign_ = error == Error::UnsupportedVersion;
    return isForeign_ ? State::Foreign : State::Waiting;
}

Result<AdoptedAgent> AgentClaim::take(std::size_t errorPlace)
{
    GuardianClaim claim = std::move(*claim_);
    claim_.reset();
    return korvo_host_guardian_adopt(std::move(claim), errorPlace);
}

} // namespace korvo::host
