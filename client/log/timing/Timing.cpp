/*
 * Turns work into intervals and hands them to a collector. A `Span` covers one stage up to
 * `finish`, while a `Call` passes through its constructor, `enter`, `exit` and `returned`, and
 * reports the wait, the body and the way back at the end. If the body never began, `enter` and
 * `exit` are left out. Calls that concern the store also go through `StoreTiming` and report four
 * durations more.
 */
#include "client/log/timing/Timing.h"

namespace korvo::timing {
namespace {

using Kind = WorkCounters::Kind;

std::optional<StoreTiming::Kind> storeKind(Boundary boundary)
{
    switch (boundary) {
    case Boundary::persist: return StoreTiming::Kind::persist;
    case Boundary::events:
    case Boundary::cursor: return StoreTiming::Kind::savedRead;
    default: return std::nullopt;
    }
}

} // namespace

Span::Span(Stage stage)
{
    // Without a context the collector stays null, and `finish` then does nothing.
    if (const Context* context = Context::current())
        *this = Span(*context->collector, context->operation, stage, context->correlation);
}

Span::Span(Collector& collector, Operation operation, Stage stage, std::optional<Correlation> correlation)
    : collector_(&collector), interval_{.operation = operation, .stage = stage, .start = now(), .correlation = correlation}
{
    if (const Context* context = Context::current())
        interval_.parent = context->parent;
    collector.work.count(Kind::spansStarted);
}

void Span::finish(Outcome outcome)
{
    // Taking the collector away makes a second `finish` do nothing.
    Collector* const collector = std::exchange(collector_, nullptr);
    if (!collector)
        return;
    collector->work.count(Kind::spansFinished);
    interval_.outcome = outcome;
    interval_.end = now();
    collector->observe(interval_);
}

// There has to be a context here, which `on` checks before it makes a call. The copy lets the
// other thread use it without looking up its own.
Call::Call(Boundary boundary) : boundary_(boundary), context_(*Context::current())
{
    context_.collector->work.count(Kind::callsStarted);
    if (const auto kind = storeKind(boundary); kind && context_.collector->store)
        submission_ = context_.collector->store->submit(*kind);
}

Operation Call::bodyOperation() const
{
    // `cross` binds this for the body, so stages inside a receipt count as `receiptSave` while the
    // crossing itself keeps the caller's operation.
    switch (boundary_) {
    case Boundary::reserve: return Operation::reservation;
    case Boundary::receipt: return Operation::receiptSave;
    case Boundary::persist: return Operation::replicaPersist;
    default: return context_.operation;
    }
}

void Call::enter(const void* place)
{
    bodyStart_ = now();
    if (submission_)
        entry_ = context_.collector->store->enter(place, *submission_);
}

void Call::exit(Outcome outcome)
{
    if (entry_)
        context_.collector->store->leave(entry_->serial);
    bodyEnd_ = now();
    bodyOutcome_ = outcome;
}

void Call::returned(Outcome outcome)
{
    Collector& collector = *context_.collector;
    collector.work.count(Kind::callsReturned);
    const Instant back = now();
    // What the body came to goes before what the crossing came to, which is used if the body never
    // finished.
    Interval interval{.operation = context_.operation, .outcome = bodyOutcome_.value_or(outcome),
                      .correlation = context_.correlation, .parent = context_.parent};
    const auto observe = [&](Stage stage, Instant start, Instant end) {
        interval.stage = stage;
        interval.start = start;
        interval.end = end;
        collector.observe(interval);
    };
    // If the body never began, its start and end are empty, so each of these three lacks an end or
    // a start.
    observe(admission(boundary_), submitted_, bodyStart_);
    observe(body(boundary_), bodyStart_, bodyEnd_);
    observe(resume(boundary_), bodyEnd_, back);

    if (!submission_)
        return;
    collector.store->complete(*submission_, entry_);
    if (submission_->kind == StoreTiming::Kind::persist)
        interval.operation = Operation::replicaPersist;
    // What follows are bare durations, from 0 to their length: a wait of 250 ns is reported as 0
    // to 250. Without an admission the end is empty.
    interval.correlation = interval.parent = std::nullopt;
    const StoreTiming::Admission waited = entry_ ? entry_->admission : StoreTiming::Admission();
    observe(Stage::storeAdmission, 0, waited.total);
    observe(Stage::storePersistOverlap, 0, waited.persist);
    observe(Stage::storeReadOverlap, 0, waited.read);
    observe(Stage::storeUnattributedAdmission, 0, waited.unattributed);
}

} // namespace korvo::timing
