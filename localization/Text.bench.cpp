/*
 * Measures what it costs to say a text without values, one with three, and a clock. The results go
 * to DoNotOptimize, as the compiler could otherwise drop work whose outcome nobody uses.
 */
#include "localization/Duration.h"
#include "localization/texts/workspaceControl.h"

#include <benchmark/benchmark.h>

namespace korvo {
namespace {

void sayPlainText(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(texts::cannotDetachLastItem());
}
BENCHMARK(sayPlainText);

void sayTextWithValues(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(texts::specifyDockArguments("--source", "--target", "--zone"));
}
BENCHMARK(sayTextWithValues);

void writeClock(benchmark::State& state)
{
    // The formatter is made in the first round and then reused, so this mostly measures its use.
    for (auto _ : state)
        benchmark::DoNotOptimize(durations::clock(std::chrono::seconds(65)));
}
BENCHMARK(writeClock);

} // namespace
} // namespace korvo
