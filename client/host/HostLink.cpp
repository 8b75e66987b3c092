/*
 * Carries requests to one host over several lanes, so that slow ones don't hold up the others.
 * `exchange` sends through `sendOnce` and, when the host wants its owner's consent, goes on to
 * `sendConfirmed` and `awaitOwner`, which puts the question to the person through `askOwner`.
 * `read` builds on `exchange` and repeats reads that a broken connection cut off. `host` remembers
 * who the host is for as long as the usual connection stays the same.
 */
#include "client/host/HostLink.h"

#include "base/Clock.h"
#include "client/host/HostReply.h"
#include "core/protocol/HelloReply.h"
#include "core/protocol/HostRequest.h"
#include "core/protocol/OwnerConfirmation.h"

namespace korvo {
namespace {

using namespace std::chrono_literals;
using protocol::Method;
using protocol::MethodLane;

// Serves twice in `read`: how recent the last reply must be for a restart to seem likely, and how
// long to go on trying.
constexpr std::int64_t restartTime = seconds(10);
constexpr std::uint32_t longestWait = 3'000; // milliseconds that a host waits for its owner at once

bool isAway(const Exchange& exchange)
{
    return !exchange.reply && exchange.reply.error() == Error::HostUnavailable;
}

bool isBroken(const Exchange& exchange)
{
    return isAway(exchange) || (!exchange.reply && (exchange.reply.error() == Error::Disconnected ||
                                                    exchange.reply.error() == Error::HostTimedOut));
}

// The code that the host refused with; empty when it didn't.
std::string refusalOf(const Exchange& exchange)
{
    // Empty here too, so an empty code alone doesn't mean that the host agreed.
    if (!exchange.reply)
        return "";
    Arena arena;
    const auto refusal = detail::readRefusal(exchange.reply->payload(), arena);
    return refusal ? refusal->code : "";
}

// What the app refuses in the host's place, as the host would say it.
Exchange refused(std::string_view code)
{
    // The code goes in unescaped, so it must hold no quotes or backslashes. Doubled braces are how
    // fmt writes single ones.
    const std::string payload = fmt::format(R"({{"id":null,"ok":false,"error":"{}","not_dispatched":true}})", code);
    std::string envelope(core::envelopeHeaderLength + payload.size(), '\0');
    const core::EnvelopeView view{.payload = asBytes(payload), .kind = HostMessage::reply, .correlation = {}};
    core::encodeEnvelope(view, {reinterpret_cast<Byte*>(envelope.data()), envelope.size()}).value();
    return {.reply = HostMessage(std::move(envelope)), .wasRun = false};
}

} // namespace

HostLink::HostLink(SocketLoop& loop, std::unique_ptr<HostRoad> road)
    : loop_(loop), road_(std::move(road)), usual_(loop, *road_), files_(loop, *road_)
{
}

HostLane& HostLink::laneFor(const WrittenRequest& request)
{
    const MethodLane lane = request.waits ? MethodLane::Own : methodLane(request.method);
    if (lane == MethodLane::Files)
        return files_;
    // An urgent request shares this lane only while it is idle. Otherwise it would wait behind the
    // request under way, so it gets a lane of its own below.
    if (lane == MethodLane::Usual || (lane == MethodLane::Urgent && !usual_.isBusy()))
        return usual_;
    // Lanes that have finished are cleared away here, when another is needed; busy ones still owe
    // somebody an answer.
    std::erase_if(others_, [](const HostLane& one) { return !one.isBusy(); });
    return others_.emplace_back(loop_, *road_);
}

Task<Exchange> HostLink::sendOnce(WrittenRequest request)
{
    // `laneFor` reads the request before it is moved from, as C++17 evaluates the called object
    // before the arguments.
    Exchange exchange = co_await laneFor(request).exchange(std::move(request));
    // A refusal counts as well: it shows that the host is running.
    if (exchange.reply)
        lastReply_ = systemClock().monotonicNanoseconds();
    co_return exchange;
}

Task<Exchange> HostLink::exchange(WrittenRequest request)
{
    const Exchange first = co_await sendOnce(request);
    if (!askOwner || refusalOf(first) != "OwnerProofRequired")
        co_return first;
    // 16 random bytes, so 32 hex digits. The request and the questions about it all carry the same
    // ones.
    const std::string confirmation = hexText(co_await systemRandom().draw<16>());
    co_return co_await sendConfirmed(request.confirmedBy(confirmation), confirmation);
}

Task<Exchange> HostLink::sendConfirmed(WrittenRequest request, std::string confirmation)
{
    const Exchange asked = co_await sendOnce(request);
    if (refusalOf(asked) != "OwnerConfirmationRequired")
        co_return asked;
    const Exchange word = co_await awaitOwner(std::move(confirmation));
    // `awaitOwner` turns a lost connection into a refusal, so an empty code means that the host
    // has decided. The request then goes out again under the same confirmation, and that reply is
    // final.
    if (!refusalOf(word).empty())
        co_return word;
    co_return co_await sendOnce(std::move(request));
}

// The host's word on the confirmation, or a refusal. Each question waits on a connection of its own, so nothing else
// does.
Task<Exchange> HostLink::awaitOwner(std::string confirmation)
{
    struct Asking {
        bool isWithdrawn = false;
        bool hasEnded = false;
    };
    // Shared with `giveUp`, which the question holds and which may be called after this task has
    // ended.
    const auto asking = std::make_shared<Asking>();
    // Frees nothing: its deleter only notes the end, on whichever way the task is left.
    const std::unique_ptr<Asking, void (*)(Asking*)> end(asking.get(), [](Asking* it) { it->hasEnded = true; });
    std::shared_ptr<OwnerQuestion> question;
    while (true) {
        // The first round waits 0 ms to fetch the phrase to show; later rounds let the host wait
        // up to 3 seconds each.
        const protocol::HostRequest wait{.op = Method::OwnerConfirmationWait,
                                         .waitMilliseconds = question ? longestWait : 0, // the phrase at once
                                         .ownerConfirmation = confirmation};
        Exchange told = co_await sendOnce(co_await WrittenRequest::from(wait));
        // The reply is about the confirmation; the request itself hasn't been run.
        told.wasRun = false;
        // Looked at before the reply, so a withdrawal wins over an answer that arrives at the same
        // time.
        if (asking->isWithdrawn)
            co_return refused("OwnerConfirmationWithdrawn");
        if (!told.reply) {
            withdraw(confirmation);
            co_return refused("OwnerConfirmationInterrupted");
        }
        const auto state = co_await HostReply<protocol::ConfirmationStateView>::read(*told.reply);
        if (!state || state->state != protocol::ConfirmationState::Pending)
            co_return told;
        if (question)
            continue;
        const auto giveUp = [this, asking, confirmation] {
            // The exchange lets the host be told once at most, and not at all when the waiting is
            // over.
            if (!std::exchange(asking->isWithdrawn, true) && !asking->hasEnded)
                withdraw(confirmation);
        };
        question = std::make_shared<OwnerQuestion>(loop_, std::string(state->phrase),
                                                   std::chrono::seconds(state->expiresIn), giveUp);
        askOwner(question);
    }
}

// Nobody waits for it any more: the host needn't ask.
void HostLink::withdraw(std::string confirmation)
{
    // What it needs comes as parameters, which live in the coroutine's frame. Captures would go
    // with the lambda when `withdraw` returns, while the task may still be running.
    const auto decline = [](HostLink& self, std::string id) -> Task<> {
        const protocol::HostRequest request{.op = Method::OwnerConfirmationDecline, .ownerConfirmation = id};
        co_await self.sendOnce(co_await WrittenRequest::from(request));
    };
    tasks_.start(decline(*this, std::move(confirmation)));
}

Task<HostId> HostLink::host()
{
    // 0 means that nothing is remembered yet, and must not match a lane without a connection,
    // which reports 0 too.
    if (hostConnection_ != 0 && hostConnection_ == usual_.connection())
        co_return host_;
    const Exchange exchange = co_await this->exchange(co_await WrittenRequest::from({.op = protocol::Method::Hello}));
    const auto hello = co_await HostReply<protocol::HelloReply>::read(co_await Result<HostMessage>(exchange.reply));
    // Ends the task with the error that the refusal names, or with `HostUnavailable` for a code
    // unknown to this app.
    if (!hello)
        co_await Result<void>(errorNamed(hello.refusal().code).value_or(Error::HostUnavailable));
    host_ = co_await HostId::fromHex(hello->host);
    hostConnection_ = exchange.connection;
    co_return host_;
}

Task<HostMessage> HostLink::read(WrittenRequest request)
{
    Exchange exchange = co_await this->exchange(request);
    if (!isBroken(exchange) || !isRecoverableRead(request.method))
        co_return std::move(exchange.reply);

    // Once more; and a host that has only just gone may be starting anew.
    const std::int64_t begin = systemClock().monotonicNanoseconds();
    // With a last reply 4 seconds ago it tries for up to 10 seconds; with one 15 seconds ago, a
    // host that is away isn't tried again.
    const bool wasThere = begin - lastReply_ < restartTime;
    // A connection that broke is replaced by a new one at once. When none could be made, an
    // immediate second try is left out and the loop pauses first.
    if (!isAway(exchange))
        exchange = co_await this->exchange(request);
    // The time is checked between tries, so the last one may run past the limit.
    while (wasThere && isBroken(exchange) && systemClock().monotonicNanoseconds() - begin < restartTime) {
        co_await pause(100ms);
        exchange = co_await this->exchange(request);
    }
    co_return std::move(exchange.reply);
}

} // namespace korvo
