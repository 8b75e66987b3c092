/*
 * Takes a call through the gates and then to its method's handler, and turns an error from either
 * into a refusal that the client can read. Observers hear of the call's beginning and of the step
 * it came to, and the result says whether the reply may rest on stored changes.
 */
#include "host/serve/Dispatcher.h"

#include "core/protocol/HostRequest.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

bool saysNothingOfStore(Method method)
{
    return method == Method::Hello || method == Method::Stats || method == Method::ModelPlan;
}

} // namespace

// The prefix of the name decides, so StorageFull counts, while a name that merely contains the
// word, such as CorruptStorage, doesn't.
bool isToldAtOnce(Error error)
{
    return error == Error::PublicationPending || errorName(error).starts_with("Storage");
}

Outcome Dispatcher::check(Call& call) const
{
    for (const Gate& gate : gates_)
        TRY(gate(call));
    return {};
}

void Dispatcher::tell(const ServedRequest& request) const
{
    for (const Observer& observer : observers_)
        observer.came(request);
}

Result<Answer> Dispatcher::handle(Call& call) const
{
    const Handler& handler = handlers_[static_cast<std::size_t>(call.request.op)];
    if (handler)
        return handler(call);
    call.dispatched = false;
    call.detail.method = methodName(call.request.op);
    return Error::UnknownOperation;
}

Result<Dispatched> Dispatcher::dispatch(Call& call) const
{
    if (!call.waitingSince) // else it has begun before
        for (const Observer& observer : observers_)
            observer.begins(call);
    ServedRequest served{.method = call.request.op, .correlation = call.correlation};
    served.start = clock_.monotonicNanoseconds();
    const Outcome allowed = check(call);
    // False when a gate refused or no handler is set: then no handler ran whose reply could speak
    // of the store.
    const bool handled = allowed && handlers_[static_cast<std::size_t>(call.request.op)];
    const Result<Answer> answer = allowed ? handle(call) : Result<Answer>(allowed.error());
    served.end = clock_.monotonicNanoseconds();
    if (!answer)
        served.error = answer.error();
    else if (answer->isLater())
        served.step = ServedRequest::Step::deferred;
    if (!answer || !answer->waitsUntil())
        tell(served);
    if (answer)
        return Dispatched{*answer, handled && !saysNothingOfStore(call.request.op)};

    const auto command = call.request.commandId;
    // The refusal may say that nothing was done only if neither this call nor anything else of the
    // same command may have acted.
    const bool mayHaveHappened = call.dispatched || (command && isInFlight && isInFlight(*command));
    const Answer refusal(TRY(writeErrorReply(call.arena, call.request.id, answer.error(), !mayHaveHappened, call.detail)));
    return Dispatched{refusal, handled && !isToldAtOnce(answer.error()) && !saysNothingOfStore(call.request.op)};
}

} // namespace korvo::host
