/*
 * Measures reading a whole reply, growing one by a word and finding the tokens of code. The first
 * two run at 4,000 and 400,000 bytes, so that the cost can be seen against the length.
 */
#include "content/reply/CodeTokens.h"
#include "content/reply/Reply.h"

#include <benchmark/benchmark.h>

namespace korvo::content {
namespace {

std::string longReply(std::size_t size)
{
    std::string text;
    // Adds whole parts until the size is reached, so the text ends a little above it and is never
    // cut within a block.
    for (int part = 0; text.size() < size; ++part)
        text += fmt::format("## Part {}\n\nThe relay answers **before** anyone `listens()`, so the [test](https://x.org) waits for "
                            "a second answer that never comes.\nListening first fixes it:\n\n- one thing, and *another*\n- a "
                            "second item\n\n```cpp\nauto answer = relay.listen(route); // first\nreturn answer.within(3);\n```\n\n"
                            "| runs | failures |\n|---|--:|\n| dial | 11 |\n| listen | **0** |\n\n", part);
    return text;
}

void readsReply(benchmark::State& state)
{
    const std::string text = longReply(static_cast<std::size_t>(state.range()));
    for (auto step : state)
        benchmark::DoNotOptimize(Reply::read(text));
}
BENCHMARK(readsReply)->Arg(4'000)->Arg(400'000)->Unit(benchmark::kMicrosecond);

void growsByOneWord(benchmark::State& state)
{
    const std::string text = longReply(static_cast<std::size_t>(state.range())) + "And so the last paragraph goes on";
    const Reply reply = Reply().grown(text);
    // Each step grows the same reply, so the text doesn't get longer from step to step. Joining
    // the strings is part of the time.
    for (auto step : state)
        benchmark::DoNotOptimize(reply.grown(text + " word"));
}
BENCHMARK(growsByOneWord)->Arg(4'000)->Arg(400'000)->Unit(benchmark::kMicrosecond);

void coloursCode(benchmark::State& state)
{
    std::string code;
    // Each step adds 82 bytes, so the code ends at 127,920, below the 128,000 after which
    // codeTokens finds nothing.
    while (code.size() < 127'900)
        code += "    auto answer = relay.listen(\"route\"); // first, 42\n    if (answer) return 3.5;\n";
    for (auto step : state)
        benchmark::DoNotOptimize(codeTokens(code, "cpp"));
}
BENCHMARK(coloursCode)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::content
