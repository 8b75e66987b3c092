#pragma once

#include "client/observe/Task.h"
#include "client/log/timing/Collector.h"

// How the app's work is timed: what runs below a `Measuring` is, everything else costs one look.
//
//     const Page page = co_await timed(Stage::fleetPage, readPage(target));
//     const Reply reply = co_await on(storage, Boundary::reserve, [=] { return reserve(command); });
namespace korvo::timing {

// What holds for the present task.
class Context final : public TaskContext {
public:
    explicit Context(Collector& collector) : collector(&collector) {}

    static const Context* current() { return static_cast<const Context*>(TaskContext::current().get()); }

    Collector* collector; // outlives all that it measures
    Operation operation = Operation::other;
    std::optional<Correlation> correlation, parent;
};

// Has a collector measure what its task does from now on.
class Measuring {
public:
    explicit Measuring(Collector& collector) : binding_(std::make_shared<Context>(collector)) {}

private:
    TaskContext::Binding binding_;
};

// Says what the task is at, and which piece of work it belongs to.
class Working {
public:
    explicit Working(Operation operation) : Working([=](Context& context) { context.operation = operation; }) {}
    explicit Working(const Correlation& correlation)
        : Working([&](Context& context) { context.parent = std::exchange(context.correlation, correlation); })
    {}

private:
    template <std::invocable<Context&> Change>
    explicit Working(Change change)
    {
        if (const Context* outer = Context::current()) {
            auto context = std::make_shared<Context>(*outer);
            change(*context);
            binding_.emplace(std::move(context));
        }
    }

    std::optional<TaskContext::Binding> binding_;
};

// One measurement of one stage. It counts when it's finished, once.
class Span {
public:
    explicit Span(Stage stage);
    Span(Collector& collector, Operation operation, Stage stage, std::optional<Correlation> correlation);
    void finish(Outcome outcome = Outcome::success);

private:
    Collector* collector_ = nullptr;
    Interval interval_;
};

template <class T>
Outcome outcomeOf(const Result<T>& result)
{
    if (result)
        return Outcome::success;
    return result.error() == Error::Canceled ? Outcome::cancelled : Outcome::failure;
}

namespace detail {

template <class T>
Task<T> timedTask(Stage stage, Task<T> task)
{
    Span span(stage);
    Result<T> result = co_await outcome(std::move(task));
    span.finish(outcomeOf(result));
    if constexpr (std::is_void_v<T>)
        co_await std::move(result);
    else
        co_return std::move(result);
}

} // namespace detail

template <class T>
Task<T> timed(Stage stage, Task<T> task)
{
    return Context::current() ? detail::timedTask(stage, std::move(task)) : std::move(task);
}

template <std::invocable Body>
auto timed(Stage stage, Body body)
{
    Span span(stage);
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
        body();
        span.finish();
    } else {
        auto result = body();
        if constexpr (requires { outcomeOf(result); })
            span.finish(outcomeOf(result));
        else
            span.finish();
        return result;
    }
}

// A crossing to another thread and back: the wait to be let in, the work, the wait to be taken up again.
class Call {
public:
    explicit Call(Boundary boundary);

    Operation bodyOperation() const; // what the work itself counts as

    void enter(const void* place); // on the other thread, which then alone has it until `exit`
    void exit(Outcome outcome);
    void returned(Outcome outcome);

private:
    const Boundary boundary_;
    const Context context_;
    const Instant submitted_ = now();
    Instant bodyStart_, bodyEnd_;
    std::optional<Outcome> bodyOutcome_;
    std::optional<StoreTiming::Submission> submission_;
    std::optional<StoreTiming::Entry> entry_;
};

namespace detail {

template <class T, class Make>
Task<T> cross(Loop& loop, Boundary boundary, Make make)
{
    const auto call = std::make_shared<Call>(boundary);
    const Working working(call->bodyOperation());
    Result<T> result = co_await outcome(on(loop, [call, &loop, make = std::move(make)]() mutable -> Task<T> {
        call->enter(&loop);
        Result<T> done = co_await outcome(make());
        call->exit(outcomeOf(done));
        if constexpr (std::is_void_v<T>)
            co_await std::move(done);
        else
            co_return std::move(done);
    }));
    call->returned(outcomeOf(result));
    if constexpr (std::is_void_v<T>)
        co_await std::move(result);
    else
        co_return std::move(result);
}

} // namespace detail

} // namespace korvo::timing

namespace korvo {

// As `on` without a boundary (client/observe/Task.h), and timed if somebody measures.
template <class Make, class T = typename detail::TaskValue<std::invoke_result_t<Make&>>::Type>
Task<T> on(Loop& loop, timing::Boundary boundary, Make make)
{
    if (timing::Context::current())
        return timing::detail::cross<T>(loop, boundary, std::move(make));
    return on(loop, std::move(make));
}

} // namespace korvo
