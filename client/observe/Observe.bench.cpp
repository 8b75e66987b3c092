/*
 * Measures what it costs to read a property, to change one that is watched, to await a task, and
 * to go to another thread and back.
 */
#include "client/observe/Property.h"
#include "client/observe/SocketLoop.h"
#include "client/observe/WorkLoop.h"
#include "client/observe/Workers.h"

#include <benchmark/benchmark.h>

namespace korvo {
namespace {

void readProperty(benchmark::State& state)
{
    const Property<int> count(1);
    for (auto _ : state)
        benchmark::DoNotOptimize(count());
}
BENCHMARK(readProperty);

// With as many watchers, each told and reading it again.
void changeProperty(benchmark::State& state)
{
    Property<int> count;
    std::vector<std::unique_ptr<Watcher>> watchers;
    while (watchers.size() < static_cast<std::size_t>(state.range(0))) {
        const std::size_t place = watchers.size();
        // The watcher doesn't exist yet when this is made, so it's looked up by its place at each
        // call.
        const auto read = [&, place] { watchers[place]->read([&] { return count(); }); };
        watchers.push_back(std::make_unique<Watcher>(read));
        // Without this first reading the watcher would follow nothing and not be told.
        read();
    }
    int next = 0;
    for (auto _ : state) {
        // The value has to differ each time, since an equal one counts as no change.
        count = ++next;
        // There is no loop here to deliver it.
        Changes::deliver();
    }
}
BENCHMARK(changeProperty)->Arg(0)->Arg(1)->Arg(100);

Task<int> give(int value)
{
    co_return value;
}

void awaitTask(benchmark::State& state)
{
    WorkLoop loop;
    Tasks tasks;
    const auto work = [&]() -> Task<> {
        for (auto _ : state)
            benchmark::DoNotOptimize(co_await give(1));
    };
    tasks.start(work());
}
BENCHMARK(awaitTask);

// There and back.
template <class Place>
void hop(benchmark::State& state)
{
    WorkLoop loop;
    Place place;
    Tasks tasks;
    const auto work = [&]() -> Task<> {
        for (auto _ : state)
            if constexpr (std::is_same_v<Place, Workers>)
                co_await on(place, [] { return 1; });
            else
                co_await on(place, [] { return give(1); });
        // Lets `run` below return.
        loop.stop();
    };
    tasks.start(work());
    loop.run();
}
// Part of the work is done on another thread, which the CPU time of this one would leave out.
BENCHMARK(hop<LoopThread>)->UseRealTime();
BENCHMARK(hop<Workers>)->UseRealTime();

} // namespace
} // namespace korvo
