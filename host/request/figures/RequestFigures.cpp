/*
 * Sorts each served request into the figures that it belongs to. begin() sets the context for the
 * stages of a handler, and add() clears it when the handler returns. A request that is answered
 * later comes to add() twice, first as deferred and then as completed or abandoned.
 */
#include "host/request/figures/RequestFigures.h"

#include "core/protocol/HostRequest.h"

namespace korvo::host {
namespace {

using Step = ServedRequest::Step;

StageOutcome outcomeOf(const ServedRequest& request)
{
    if (request.step == Step::deferred)
        return StageOutcome::deferred;
    return request.error ? StageOutcome::failure : StageOutcome::success;
}

} // namespace

void RequestFigures::begin(const Call& call)
{
    stages_.setContext({call.correlation, call.request.op});
}

void RequestFigures::add(const ServedRequest& request)
{
    if (request.error)
        errors_.add(*request.error);
    // Its error counts, but there is no method to count it under.
    if (request.step == Step::unreadable)
        return;

    const auto method = static_cast<std::size_t>(request.method);
    if (request.step == Step::returned || request.step == Step::deferred) {
        handling_[method].add(request.start, request.end);
        handlingOfAll_.add(request.start, request.end);
        stages_.add(Stage::dispatchBody, outcomeOf(request), request.start, request.end);
        // Only after the stage above was added, which still needs the context.
        stages_.setContext({});
        answersLater_.promised += request.step == Step::deferred;
        return;
    }
    // Abandoned requests count in this time too, but not in the histogram of their method.
    answersLater_.elapsed.add(request.start, request.end);
    if (request.step == Step::abandoned) {
        ++answersLater_.abandoned;
        return;
    }
    ++answersLater_.given;
    answering_[method].add(request.start, request.end);
}

} // namespace korvo::host
