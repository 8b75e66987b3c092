/*
 * Times the review of typed input and of agents' commands, the reading of terminal frames and the
 * redaction of text. Each benchmark repeats a short sample up to a given size before its loop, so
 * that only the call itself is timed. The reviews and the frame reader are also checked for their
 * result, because a call that gives up at the first bytes would look very fast. The sample is an
 * argument where the cost may depend on the kind of text.
 */
#include "core/korvo_core.h"
#include "core/redaction/Redaction.h"
#include "core/review/CommandReview.h"

#include <benchmark/benchmark.h>

// What stands between a key and the terminal, an agent's command and its approval, a screen and the eye.
namespace korvo::core {
namespace {

// Appends whole copies only, so the result can be shorter than size: "a;" for 4095 gives 4094
// bytes. The text must not be empty, or the loop would never end.
std::string repeat(std::string_view text, std::size_t size)
{
    std::string all;
    while (all.size() + text.size() <= size)
        all += text;
    return all;
}

const std::uint8_t* bytesOf(const std::string& text)
{
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

// Aim: 50 µs.
void reviewTypedInput(benchmark::State& state, std::string_view line)
{
    // At most 4095 bytes and the carriage return, so never more than 4096.
    const std::string input = repeat(line, 4095) + "\r";
    const std::string project = "/home/me/project";
    std::array<std::uint8_t, 64> scratch;
    korvo_review_verdict verdict{};
    for (auto _ : state) {
        korvo_terminal_input_review(bytesOf(input), input.size(), bytesOf(project), project.size(), scratch.data(),
                                    scratch.size(), &verdict);
        benchmark::DoNotOptimize(verdict);
    }
    // The input is the same in each iteration, so the last verdict stands for all of them.
    if (verdict.destructive != 0)
        state.SkipWithError("the review ended early");
}
BENCHMARK_CAPTURE(reviewTypedInput, lines, "git commit -m 'say why' src/a.c\r")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(reviewTypedInput, commands, "cd src && FOO=1 nice make -j4 >log 2>&1; ")
    ->Unit(benchmark::kMicrosecond);
// Short samples put many commands into the same number of bytes, here 2047 of them. A cost for
// each command shows here, where long lines would hide it.
BENCHMARK_CAPTURE(reviewTypedInput, short_commands, "a;")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(reviewTypedInput, shortest_lines, "a\r")->Unit(benchmark::kMicrosecond);

void reviewAgentCommand(benchmark::State& state)
{
    const std::string line = repeat("cp src/a.c build/a.c && sed -i s/a/b/ build/a.c\n", 1 << 20);
    const std::string_view roots[] = {"/home/me/project"};
    for (auto _ : state) {
        // Made anew for each pass, so that nothing a review may change in it reaches the next one.
        ReviewContext context{.roots = roots, .workingDirectory = {}, .scratchInside = true};
        if (reviewCommandLine(line, context))
            state.SkipWithError("the review ended early");
    }
}
BENCHMARK(reviewAgentCommand)->Unit(benchmark::kMillisecond);

// Writes the highest byte first. The count has already gone down when the shift is made, so 500 in
// two bytes gives 500 >> 8 = 1 and then 500 >> 0, cut to 244.
std::string number(std::uint64_t value, int bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += static_cast<char>(value >> (8 * bytes));
    return text;
}

// Aims: 3 ms for a full frame, microseconds for one row.
void readFrame(benchmark::State& state, std::string_view cell, bool compact)
{
    const auto rows = static_cast<std::uint64_t>(state.range(0));
    std::string frame = "KRVS\6" + number(0, 8) + number(500, 2) + number(300, 2) + number(0, 10) + number(rows, 2) +
                        number(0, 31);
    // Each row has its own number and says that it has 500 cells, the same width as in the header.
    // The size given to repeat is an exact multiple of the cell, so all 500 fit.
    for (std::uint64_t row = 0; row < rows; ++row)
        frame += number(row, 2) + number(0, 1) + number(500, 2) + number(compact, 1) + repeat(cell, 500 * cell.size());
    std::size_t cells = 0;
    // A lambda without captures can be passed as a C function pointer; the sum is reached through
    // the context, which is the address of cells.
    const auto take = [](void* context, std::uint32_t, std::uint32_t, const korvo_terminal_cell*, std::size_t count) {
        *static_cast<std::size_t*>(context) += count;
    };
    korvo_terminal_frame_header header;
    for (auto _ : state)
        if (korvo_terminal_frame_read(bytesOf(frame), frame.size(), &header, &cells, take) != KORVO_SUCCESS)
            state.SkipWithError("the frame was refused");
    benchmark::DoNotOptimize(cells);
}
using namespace std::string_view_literals;
// The sv suffix keeps the length of the literal. As a plain C string this cell would end at its
// first zero byte, after 7 of its 13 bytes.
BENCHMARK_CAPTURE(readFrame, plain, "\1\1x\2\1\2\3\0\0\0\0\0\1"sv, false)
    ->Arg(300)->Arg(1)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(readFrame, letters, "\x42\xC3\xA9"sv, true)->Arg(300)->Arg(1)->Unit(benchmark::kMicrosecond);

// Aim: 20 ms a megabyte, whatever it holds.
void redact(benchmark::State& state, std::string_view text)
{
    const std::string all = repeat(text, 1 << 20);
    // Twice the size of the input, and made before the loop, so that no allocation of the output
    // is timed.
    std::string output(all.size() * 2, '\0');
    for (auto _ : state)
        benchmark::DoNotOptimize(redactSecrets(all, output));
}
BENCHMARK_CAPTURE(redact, prose,
                  "The agent has read the whole file, and then it changed the two lines that you asked for. ")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(redact, code,
                  "    if (const auto found = table.find(name); found != table.end())\n        return found->second;\n")
    ->Unit(benchmark::kMillisecond);
// From here on the samples are the smallest parts over and over, such as 1,048,576 equals signs,
// to show whether the time depends on what the text holds.
BENCHMARK_CAPTURE(redact, equals_signs, "=")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(redact, short_paths, "a/")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(redact, digits, "0 1 ")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(redact, digits_and_letters, "0 1 2 3 4 5 a b c d e f ")->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo::core
