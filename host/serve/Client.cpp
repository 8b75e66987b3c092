/*
 * Carries one client's connection on the event loop, with one request in hand at a time. step()
 * chooses what to do from the state: finish a sign of life, send what is outgoing, ask the handler
 * of a waiting request again, or read. The dispatcher's answer leads to a reply, a wait, a promise
 * that answerLater() keeps, or no reply at all. Replies and pages that tell of the store are held
 * until its changes are durable, and storeMoved() releases them. Nearly every path finishes in
 * waitForMore(), which matches the watched readiness to the state, or in end().
 */
#include "host/serve/Client.h"

#include "base/LatencyHistogram.h"
#include "base/Secret.h"
#include "core/protocol/HostRequest.h"
#include "database/Durability.h"
#include "host/request/HostEvent.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/request/figures/ServiceFigures.h"
#include "host/serve/Dispatcher.h"
#include "host/view/follow/Followers.h"

#include <utility>

namespace korvo::host {
namespace {

constexpr std::int64_t idleTime = seconds(300);
constexpr std::int64_t replyTime = seconds(5);
// How long a reply may be held for the store before the client is told PublicationPending in its
// place.
constexpr std::int64_t publicationTime = seconds(3);
constexpr std::int64_t beyondCapacityTime = seconds(2);

constexpr std::uint8_t replyKind = 2;
constexpr std::size_t roomForPage = 20'480;

ByteVector envelopeOf(std::uint8_t kind, const Correlation& correlation, std::string_view payload)
{
    ByteVector envelope(core::envelopeHeaderLength + payload.size());
    const core::EnvelopeView view{asBytes(payload), kind, {correlation.value}};
    [[maybe_unused]] const auto written = core::encodeEnvelope(view, envelope);
    assert(written && "replies have a limit of their own, below that of an envelope");
    return envelope;
}

ByteVector envelopeOf(const Push& push)
{
    return envelopeOf(static_cast<std::uint8_t>(push.kind), push.correlation, push.payload);
}

} // namespace

Result<std::unique_ptr<Client>> Client::open(const ClientServices& services, std::unique_ptr<Wire> wire,
                                             const Requester& requester, Admission admission,
                                             std::function<void()> ended)
{
    // The callbacks below keep a plain pointer to the client. It stays right when the unique_ptr
    // is moved, since the object itself stays where it is.
    std::unique_ptr<Client> client(new Client(services, std::move(wire), requester, admission, std::move(ended)));
    Client* self = client.get();
    // While a request waits, step() would only ask its handler again and not notice that the wire
    // is closed, so that case ends here.
    client->watch_ = TRY(services.loop.watch(client->wire_->descriptor(), Readiness::readable, [self](Readiness ready) {
        self->waitingSince_ && has(ready, Readiness::closed) ? self->end() : self->step();
    }));
    client->again_ = services.loop.timer([self] { self->step(); });
    client->deadline_ = services.loop.timer([self] { self->deadlinePassed(); });
    client->stalled_ = services.loop.timer([self] { self->end(); });
    client->deadline_.at(services.loop.now() + (admission == Admission::full ? idleTime : beyondCapacityTime));
    return client;
}

Client::Client(const ClientServices& services, std::unique_ptr<Wire> wire, const Requester& requester, Admission admission,
               std::function<void()> ended)
    : services_(services), wire_(std::move(wire)), requester_(requester), admission_(admission), ended_(std::move(ended))
{
}

Client::~Client() = default;

void Client::step()
{
    takeSignOfLife();
    // A sign of life that has begun must go out whole before anything else, as the wire counts the
    // sent bytes of one envelope only.
    if (!signOfLife_.empty())
        sendSignOfLife();
    else if (outgoing_)
        send();
    else if (waitingSince_)
        serve();
    else if (!promised_)
        receive();
}

void Client::receive()
{
    switch (wire_->receive()) {
    case Wire::State::whole:
        serve();
        return;
    // Comes back in a later turn instead of looping, so that one large request doesn't hold up the
    // event loop.
    case Wire::State::more:
        again_.soon();
        break;
    // News is looked for only when no whole request is there, so requests go before pages.
    case Wire::State::pending:
        sendPage();
        return;
    case Wire::State::closed:
        end();
        return;
    }
    waitForMore();
}

void Client::newsCame()
{
    // An envelope that is held for the store doesn't count as busy: step() can still take a sign
    // of life meanwhile.
    const bool isBusy = waitingSince_ || (outgoing_ && !outgoing_->awaitedChanges);
    if (!isBusy) // else it looks for news by itself, once it's done
        again_.soon();
}

bool Client::hasUnserved() const
{
    return !promised_ && !outgoing_ && !waitingSince_ && wire_->holdsInput();
}

bool Client::hasNews() const
{
    return services_.followers && services_.followers->hasNewsFor(requester_.connection);
}

void Client::sendPage()
{
    std::array<Byte, roomForPage> scratch;
    Arena arena(scratch, std::pmr::new_delete_resource());
    const auto page = services_.followers ? services_.followers->next(requester_.connection, arena) : std::nullopt;
    if (!page) {
        waitForMore();
        return;
    }
    outgoing_ = Outgoing{envelopeOf(*page), page->correlation, {}, std::nullopt, page->since};
    // A page of generation 12 is held until 12 is durable. storeMoved() checks again and gives it
    // a new deadline.
    if (!services_.durability.isDurableOrWake(page->generation)) {
        outgoing_->awaitedChanges = page->generation;
        deadline_.cancel(); // a slow disk isn't the client's fault
        waitForMore();
        return;
    }
    deadline_.at(services_.loop.now() + replyTime);
    send();
}

// The host lives even when its disk is slow, so this doesn't wait behind what does.
void Client::takeSignOfLife()
{
    // A held envelope hasn't sent a byte yet, so a sign of life can go ahead of it. One that is on
    // its way can't be interrupted.
    const bool isFree = signOfLife_.empty() && (!outgoing_ || outgoing_->awaitedChanges);
    if (!services_.followers || !isFree)
        return;
    std::array<Byte, 128> scratch;
    Arena arena(scratch, std::pmr::new_delete_resource());
    if (const auto sign = services_.followers->signOfLife(requester_.connection, arena))
        signOfLife_ = envelopeOf(*sign);
}

void Client::sendSignOfLife()
{
    const Wire::State state = wire_->send(signOfLife_);
    if (state == Wire::State::closed) {
        end();
        return;
    }
    if (state == Wire::State::whole)
        signOfLife_.clear();
    // Any progress stops the timer. Without progress it is set once and not moved by later
    // attempts, so being woken again and again doesn't put off the end.
    if (state != Wire::State::pending) {
        stalled_.cancel();
        again_.soon();
    } else if (!stalled_.isSet()) {
        stalled_.at(services_.loop.now() + replyTime);
    }
    waitForMore();
}

// A client that follows something is there to hear, not to ask.
void Client::restFor(std::int64_t longest)
{
    if (services_.followers && services_.followers->isFollowing(requester_.connection))
        deadline_.cancel();
    else
        deadline_.at(services_.loop.now() + longest);
}

// Reads the request from the wire, where it stays until finishRequest(). A waiting request is
// therefore parsed and dispatched anew each time this is called.
void Client::serve()
{
    const core::EnvelopeView envelope = wire_->request();
    const std::string_view payload = asText(envelope.payload);
    const Correlation correlation{envelope.correlation.value};
    std::array<Byte, 16'384> scratch;
    Arena arena(scratch, std::pmr::new_delete_resource());
    answered_ = admission_ == Admission::beyondCapacity; // whatever this request is, there will be no other

    if (services_.refuseAll) {
        const auto text = services_.refuseAll(payload, arena);
        text ? reply(correlation, {}, *text, false) : end();
    } else if (const auto request = parseHostRequest(payload, arena)) {
        run(**request, correlation, arena);
    } else if (const auto answer = answerUnreadable(payload, request.error(), arena)) {
        services_.dispatcher.tell(
            {.correlation = correlation, .error = answer->error, .step = ServedRequest::Step::unreadable});
        reply(correlation, {}, answer->reply, false);
    } else {
        end();
    }
}

void Client::run(const HostRequest& request, const Correlation& correlation, Arena& arena)
{
    method_ = request.op;
    const auto now = services_.clock.unixMilliseconds();
    Call call{.request = request,
              .requester = requester_,
              .correlation = correlation,
              .now = {services_.clock.monotonicNanoseconds(), now.value_or(0)},
              .arena = arena,
              .onlyJudged = admission_ == Admission::beyondCapacity,
              .waitingSince = waitingSince_};
    // A client beyond capacity is never dispatched. It learns HostCapacity only if its request
    // would have been allowed, else the error of the check.
    if (call.onlyJudged) {
        const auto allowed = services_.dispatcher.check(call);
        const auto text = writeErrorReply(arena, request.id, allowed ? Error::HostCapacity : allowed.error());
        text ? reply(correlation, request.id, *text, false) : end();
        return;
    }

    // Taken before the handler looks, so that a change made during its work counts as new to
    // wait().
    const auto seenChanges = services_.durability.current();
    const auto dispatched = services_.dispatcher.dispatch(call);
    if (!dispatched) {
        end();
        return;
    }
    const Answer& answer = dispatched->answer;
    if (const auto until = answer.waitsUntil()) {
        // Keeps the time of the first attempt, so that asking again doesn't start the wait afresh.
        wait(waitingSince_.value_or(call.now.monotonic), *until, seenChanges);
        return;
    }
    // Must be cleared before the answer is dealt with, as step() and waitForMore() would still
    // take the request for a waiting one.
    waitingSince_.reset();
    if (answer.isLater())
        promise(call);
    else if (!answer.reply().empty())
        reply(correlation, request.id, answer.reply(), dispatched->tellsOfStore);
    else
        goOnWithoutReply();
}

// The client hears of it as a follower.
void Client::goOnWithoutReply()
{
    wire_->finishRequest();
    restFor(idleTime);
    // Further requests may be in the wire's buffer already, and the socket wouldn't become
    // readable for those.
    again_.soon();
    waitForMore();
}

void Client::promise(const Call& call)
{
    // Copies the id and the command, because the request may point into the wire's buffer, which
    // finishRequest() clears.
    promised_ = Promise{.address = {requester_.connection, call.correlation, std::string(call.request.id)},
                        .method = call.request.op,
                        .command = std::string(call.request.commandId.value_or("")),
                        .arrived = call.now.monotonic};
    wire_->finishRequest();
    // A promise has no time limit here. Until it is kept, no further request is read.
    deadline_.cancel();
    waitForMore();
}

void Client::wait(std::int64_t since, std::int64_t until, std::uint64_t seenChanges)
{
    waitingSince_ = since;
    deadline_.at(until);
    // If the handler saw change 41, this asks for 42.
    if (services_.durability.isDurableOrWake(seenChanges + 1))
        again_.soon(); // there was a change since the handler looked
    waitForMore();
}

void Client::lookAgain()
{
    if (waitingSince_)
        again_.soon();
}

void Client::answerLater(const Correlation& correlation, std::string_view text, bool tells, std::optional<Error> error)
{
    // Drops an answer that comes after the end or belongs to another request than the promised
    // one.
    if (!promised_ || promised_->address.correlation != correlation)
        return;
    // Has to come before the exchange, since it reads promised_.
    tellOfPromise(ServedRequest::Step::completed, error);
    const Promise promise = *std::exchange(promised_, std::nullopt);
    reply(correlation, promise.address.request, text, tells);
}

void Client::tellOfPromise(ServedRequest::Step step, std::optional<Error> error) const
{
    services_.dispatcher.tell({.method = promised_->method,
                               .correlation = promised_->address.correlation,
                               .start = promised_->arrived,
                               .end = services_.clock.monotonicNanoseconds(),
                               .error = error,
                               .step = step});
}

void Client::reply(const Correlation& correlation, std::string_view request, std::string_view text, bool tells)
{
    outgoing_ = Outgoing{envelopeOf(replyKind, correlation, text), correlation, std::string(request), std::nullopt};
    // A promised answer and the one for PublicationPending come when the request is finished
    // already. Finishing again would cut a header's length off whatever the buffer holds next.
    if (wire_->request().payload.data())
        wire_->finishRequest(); // the text may lie in it until here

    const auto changes = services_.durability.current();
    // The client must not hear of a change that a crash could still undo, so the reply waits for
    // all changes up to now.
    if (tells && !services_.durability.isDurableOrWake(changes)) {
        outgoing_->awaitedChanges = changes;
        deadline_.at(services_.loop.now() + publicationTime);
        waitForMore();
        return;
    }
    if (!answered_) // who has no place keeps the short time that it was given
        deadline_.at(services_.loop.now() + replyTime);
    send();
}

void Client::storeMoved()
{
    lookAgain();
    if (!outgoing_ || !outgoing_->awaitedChanges || !services_.durability.isDurableOrWake(*outgoing_->awaitedChanges))
        return;
    outgoing_->awaitedChanges.reset();
    deadline_.at(services_.loop.now() + replyTime);
    // Goes through step() instead of sending at once, so that a sign of life under way is finished
    // first.
    again_.soon();
}

void Client::send()
{
    if (outgoing_->awaitedChanges || !signOfLife_.empty()) { // the wire takes one envelope at a time
        waitForMore();
        return;
    }
    switch (wire_->send(outgoing_->envelope)) {
    case Wire::State::closed:
        end();
        return;
    case Wire::State::whole:
        // Only pages carry the time of their news; 0 means that there is nothing to measure. It is
        // counted when the wire has taken the whole envelope.
        if (services_.deliveries && outgoing_->newsSince != 0)
            services_.deliveries->add(outgoing_->newsSince, services_.clock.monotonicNanoseconds());
        wipe(outgoing_->envelope);
        outgoing_.reset();
        if (answered_) {
            end();
            return;
        }
        restFor(idleTime);
        // Neither of these makes the socket readable: input that was read along with the last
        // request, and news that newsCame() passed over while this was being sent.
        if (wire_->holdsInput() || hasNews())
            again_.soon();
        break;
    case Wire::State::more:
        again_.soon();
        break;
    case Wire::State::pending:
        break;
    }
    waitForMore();
}

void Client::deadlinePassed()
{
    if (waitingSince_) {
        serve(); // for the last time: the handler knows until when it may wait
        return;
    }
    // Nothing is held, so the client was idle or too slow to take its reply. A held page has no
    // deadline, which leaves only held replies for what follows.
    if (!outgoing_ || !outgoing_->awaitedChanges) {
        end();
        return;
    }
    std::array<Byte, 1'024> scratch;
    Arena arena(scratch);
    const auto text = writeErrorReply(arena, outgoing_->request, Error::PublicationPending, false);
    if (!text) {
        end();
        return;
    }
    // Nothing of the held reply has been sent, so another can take its place whole.
    wipe(outgoing_->envelope);
    const Outgoing held = std::move(*outgoing_);
    logHostEvent({.kind = HostEventKind::requestFailure,
                  .operation = method_,
                  .correlation = held.correlation,
                  .failure = errorCategory(Error::PublicationPending)});
    // This one doesn't tell of the store, or it would be held for the same changes again.
    reply(held.correlation, held.request, *text, false);
}

void Client::waitForMore()
{
    if (!signOfLife_.empty() || (outgoing_ && !outgoing_->awaitedChanges))
        watch_.want(Readiness::writable);
    else
        watch_.want(outgoing_ || promised_ || waitingSince_ ? Readiness::none : Readiness::readable);
}

void Client::addTo(ConnectionFigures& figures) const
{
    // Who has no place counts as a refusal and in none of the other figures.
    if (admission_ == Admission::beyondCapacity) {
        ++figures.localRefusals;
        return;
    }
    ++figures.clients;
    figures.remoteChannels += requester_.road == Requester::Road::remote;
    figures.agentClients += requester_.limited;
    figures.pendingCommands += promised_.has_value();
    figures.queuedBytes += outgoing_ ? outgoing_->envelope.size() : 0;
}

void Client::end()
{
    // The dispatcher hears of the broken promise before its details are cleared.
    if (promised_)
        tellOfPromise(ServedRequest::Step::abandoned);
    watch_.end();
    again_.cancel();
    deadline_.cancel();
    stalled_.cancel();
    outgoing_.reset();
    promised_.reset();
    waitingSince_.reset();
    if (services_.followers)
        services_.followers->forget(requester_.connection);
    // Taken out first, so that it's called once at most even if end() is called again. It comes
    // last and from a local variable, since the callback may destroy this client.
    if (const auto ended = std::exchange(ended_, nullptr))
        ended();
}

} // namespace korvo::host
