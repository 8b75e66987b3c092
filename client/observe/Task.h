#pragma once

#include "base/Result.h"
#include "client/observe/Loop.h"

#include <atomic>
#include <coroutine>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

// Work that waits without blocking its thread.
//
//     Task<Session> Client::rename(std::string name)
//     {
//         const Reply reply = co_await ask(renaming(name)); // an error ends this task with it
//         const Session session = co_await readSession(reply); // so does that of a plain Result
//         const Result<Reply> told = co_await outcome(ask(telling(session))); // here it is looked at
//         co_return session;
//     }
//
// A task begins when it is awaited, or started by its owner's `Tasks`. It stays on the thread where it began, and when its
// owner goes, it never goes on: there is nothing to cancel and no answer that comes too late.
namespace korvo {

template <class T = void>
class Task;

// What a task hands on to all that it awaits and starts, on whichever thread they run: who measures it, say.
class TaskContext {
public:
    using Pointer = std::shared_ptr<const TaskContext>;

    virtual ~TaskContext() = default;
    static const Pointer& current() { return current_; }

    // For one operation, also across its waits.
    class Binding {
    public:
        explicit Binding(Pointer context) : own_(context.get()), outer_(std::exchange(current_, std::move(context))) {}
        Binding(const Binding&) = delete;
        Binding& operator=(const Binding&) = delete;
        ~Binding()
        {
            if (current_.get() == own_) // nothing of a task's is bound while it waits, and it may go then
                current_ = std::move(outer_);
        }

    private:
        const TaskContext* const own_;
        Pointer outer_;
    };

    // Around every entry into a task from outside. When it waits, what it has bound is undone.
    class Entry {
    public:
        explicit Entry(Pointer context) : outer_(std::exchange(current_, std::move(context))) {}
        Entry(const Entry&) = delete;
        Entry& operator=(const Entry&) = delete;
        ~Entry() { current_ = std::move(outer_); }

    private:
        Pointer outer_;
    };

private:
    static inline thread_local Pointer current_;
};

namespace detail {

// A task's frame, whatever its value is.
class TaskFrame {
public:
    std::coroutine_handle<> self;
    TaskFrame* waiter = nullptr;
    bool waiterTakesErrors = false;
    bool isBeginning = false; // whoever awaits it will see by itself that it has ended

    virtual std::optional<Error> error() const = 0;
    virtual void fail(Error error) = 0;

    // It has a value or an error: whoever waits goes on with the value, or ends with the same error.
    void finish()
    {
        TaskFrame* frame = this;
        while (!frame->isBeginning && frame->waiter) {
            TaskFrame* const waiter = frame->waiter;
            const std::optional<Error> error = frame->waiterTakesErrors ? std::nullopt : frame->error();
            if (!error)
                return waiter->self.resume();
            waiter->fail(*error);
            frame = waiter;
        }
    }

protected:
    ~TaskFrame() = default;
};

struct TaskEnd {
    bool await_ready() noexcept { return false; }
    template <class Promise>
    void await_suspend(std::coroutine_handle<Promise> task) noexcept
    {
        task.promise().finish();
    }
    void await_resume() noexcept {}
};

template <class T>
class TaskState : public TaskFrame {
public:
    std::optional<Result<T>> result;

    std::suspend_always initial_suspend() noexcept { return {}; }
    TaskEnd final_suspend() noexcept { return {}; }
    void unhandled_exception() { std::terminate(); }

    std::optional<Error> error() const override
    {
        return result->has_value() ? std::nullopt : std::optional(result->error());
    }
    void fail(Error error) override { result.emplace(error); }

protected:
    ~TaskState() = default;
};

template <class T>
struct TaskPromise final : TaskState<T> {
    Task<T> get_return_object();
    template <class Value>
    void return_value(Value&& value)
    {
        this->result.emplace(std::forward<Value>(value));
    }
};

template <>
struct TaskPromise<void> final : TaskState<void> {
    Task<void> get_return_object();
    void return_void() { result.emplace(); }
};

} // namespace detail

template <class T>
class [[nodiscard]] Task {
public:
    using promise_type = detail::TaskPromise<T>;

    explicit Task(promise_type& promise) : frame_(std::coroutine_handle<promise_type>::from_promise(promise))
    {
        promise.self = frame_;
    }
    Task(Task&& other) noexcept : frame_(std::exchange(other.frame_, {})) {}
    Task& operator=(Task&& other) noexcept
    {
        std::swap(frame_, other.frame_);
        return *this;
    }
    ~Task()
    {
        if (frame_)
            frame_.destroy();
    }

    void begin() { frame_.resume(); }
    bool hasEnded() const { return frame_.promise().result.has_value(); }

    template <bool takesErrors>
    class Wait {
    public:
        explicit Wait(Task task) : task_(std::move(task)) {}

        bool await_ready() const noexcept { return false; }

        template <class Promise>
        bool await_suspend(std::coroutine_handle<Promise> waiter)
        {
            promise_type& promise = task_.frame_.promise();
            promise.waiter = &waiter.promise();
            promise.waiterTakesErrors = takesErrors;
            promise.isBeginning = true;
            task_.begin();
            promise.isBeginning = false;
            if (!promise.result)
                return true;
            if (takesErrors || promise.result->has_value())
                return false;
            waiter.promise().fail(promise.result->error());
            waiter.promise().finish(); // nothing of this task may be touched any more
            return true;
        }

        auto await_resume()
        {
            std::optional<Result<T>>& result = task_.frame_.promise().result;
            if constexpr (takesErrors)
                return *std::move(result);
            else if constexpr (!std::is_void_v<T>)
                return **std::move(result);
        }

    private:
        Task task_;
    };

    Wait<false> operator co_await() && { return Wait<false>(std::move(*this)); }

private:
    std::coroutine_handle<promise_type> frame_;
};

template <class T>
Task<T> detail::TaskPromise<T>::get_return_object()
{
    return Task<T>(*this);
}
inline Task<void> detail::TaskPromise<void>::get_return_object()
{
    return Task<void>(*this);
}

// Awaits a task for its value or its error.
template <class T>
auto outcome(Task<T> task)
{
    return typename Task<T>::template Wait<true>(std::move(task));
}

namespace detail {

template <class T>
struct ResultWait {
    Result<T> result;

    bool await_ready() const { return result.has_value(); }
    template <class Promise>
    void await_suspend(std::coroutine_handle<Promise> waiter)
    {
        waiter.promise().fail(result.error());
        waiter.promise().finish();
    }
    T await_resume()
    {
        if constexpr (!std::is_void_v<T>)
            return *std::move(result);
    }
};

} // namespace detail

// `co_await` of a plain Result gives its value, or ends the task with its error.
template <class T>
auto operator co_await(Result<T>&& result)
{
    return detail::ResultWait<T>{std::move(result)};
}

// Given to whoever works for a waiting task, on any thread. One that is dropped says Canceled.
template <class T>
class Answer {
public:
    struct Place {
        Loop& loop;
        std::atomic<bool> isAwaited = true; // once it isn't, the loop may be gone too
        std::coroutine_handle<> waiter;
        TaskContext::Pointer context;
        std::optional<Result<T>> result;
    };

    explicit Answer(std::shared_ptr<Place> place) : place_(std::move(place)) {}
    Answer(Answer&&) = default;
    ~Answer()
    {
        if (place_)
            (*this)(Error::Canceled);
    }

    void operator()(Result<T> result)
    {
        const auto place = std::exchange(place_, nullptr);
        if (!place->isAwaited)
            return;
        place->loop.post([place, result = std::move(result)]() mutable {
            place->result.emplace(std::move(result));
            if (!place->waiter)
                return;
            const TaskContext::Entry entry(std::move(place->context));
            std::exchange(place->waiter, {}).resume();
        });
    }

private:
    std::shared_ptr<Place> place_;
};

// For what answers by a callback: `co_await answered<Reply>([&](Answer<Reply> answer) { line.send(bytes, std::move(answer)); })`
template <class T, class Begin>
Task<T> answered(Begin begin)
{
    struct Wait {
        std::shared_ptr<typename Answer<T>::Place> place;
        ~Wait()
        {
            place->waiter = {};
            place->isAwaited = false;
        }
        bool await_ready() const { return false; }
        void await_suspend(std::coroutine_handle<> waiter)
        {
            place->waiter = waiter;
            place->context = TaskContext::current();
        }
        void await_resume() const {}
    };
    Wait wait{std::make_shared<typename Answer<T>::Place>(Loop::current())};
    begin(Answer<T>(wait.place));
    co_await wait;
    if constexpr (std::is_void_v<T>)
        co_await std::move(*wait.place->result);
    else
        co_return std::move(*wait.place->result);
}

inline Task<> pause(std::chrono::nanoseconds time)
{
    return answered<void>([time](Answer<void> answer) {
        Loop::current().postAfter(time, [answer = std::move(answer)]() mutable { answer({}); });
    });
}

// The tasks of one owner, which end with it. It must not go while one of its tasks runs: post that.
class Tasks {
public:
    void start(Task<> task)
    {
        std::erase_if(tasks_, [](const Task<>& one) { return one.hasEnded(); });
        tasks_.push_back(std::move(task));
        const TaskContext::Entry entry(TaskContext::current());
        tasks_.back().begin();
    }
    void stop() { tasks_.clear(); }

private:
    std::vector<Task<>> tasks_;
};

namespace detail {

template <class T>
struct TaskValue;
template <class T>
struct TaskValue<Task<T>> {
    using Type = T;
};

// Owns itself and is gone when it ends, or when its loop does.
struct Alone {
    struct promise_type final : TaskFrame, Loop::Guest {
        Alone get_return_object()
        {
            self = std::coroutine_handle<promise_type>::from_promise(*this);
            return {};
        }
        std::suspend_never initial_suspend() noexcept { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void unhandled_exception() { std::terminate(); }
        void return_void() {}
        std::optional<Error> error() const override { return std::nullopt; }
        void fail(Error) override {}
        void end() override { self.destroy(); }
    };
};

template <class Make, class T>
Alone answerWith(Make make, Answer<T> answer)
{
    answer(co_await outcome(make()));
}

} // namespace detail

// Has a task run on another thread's loop and waits for it here: `co_await on(storage, [=] { return read(page); })`.
// What has begun there goes on to its end, also when nobody waits any more. When that loop ends, it says Canceled.
template <class Make, class T = typename detail::TaskValue<std::invoke_result_t<Make&>>::Type>
Task<T> on(Loop& loop, Make make)
{
    return answered<T>([&loop, make = std::move(make)](Answer<T> answer) mutable {
        loop.post([make = std::move(make), answer = std::move(answer), context = TaskContext::current()]() mutable {
            const TaskContext::Entry entry(std::move(context));
            detail::answerWith(std::move(make), std::move(answer));
        });
    });
}

} // namespace korvo
