/*
 * Measures reading a request, writing its canonical text and describing one API method. Each loop
 * resets its arena after every round, so memory is reused and rounds don't pile up. The input is
 * prepared before the loop and stays out of the measured time.
 */
#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "host/request/ApiDescription.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/request/Requester.h"

#include <benchmark/benchmark.h>

// From bytes to record: a request of 200 bytes should take microseconds and no memory beyond its arena, one of 2 MiB
// one pass over its text.
namespace korvo::host {
namespace {

constexpr std::string_view usual =
    R"({"id":"7f3a","op":"session.message","command_id":"c0ffee01","target":)"
    R"({"host":"00112233445566778899aabbccddeeff","session":"0123456789abcdef0123456789abcdef",)"
    R"("incarnation":"fedcba9876543210"},"data":"Go on."})";

void readRequest(benchmark::State& state, std::string_view payload)
{
    std::vector<Byte> memory(16'384);
    Arena arena(memory);
    for (auto _ : state) {
        benchmark::DoNotOptimize(parseHostRequest(payload, arena).value());
        arena.reset();
    }
    // Lets the benchmark report bytes per second, which makes the small and the largest request
    // comparable.
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(payload.size()));
}

void usualRequest(benchmark::State& state)
{
    readRequest(state, usual);
}
BENCHMARK(usualRequest);

void largestPossibleRequest(benchmark::State& state)
{
    std::string payload = R"({"id":"7f3a","op":"session.message","data":")";
    // Two characters are kept back for the closing quote and brace, so the payload has exactly
    // `largestRequest` bytes: the longest that `parseHostRequest` doesn't turn away by its size
    // alone.
    payload.append(largestRequest - payload.size() - 2, 'x').append("\"}");
    readRequest(state, payload);
}
BENCHMARK(largestPossibleRequest);

void canonicalTextOfUsualRequest(benchmark::State& state)
{
    // The request lives in an arena of its own, since the one in the loop is reset after each
    // round and would take the request with it.
    Arena ofRequest;
    const HostRequest& request = *parseHostRequest(usual, ofRequest).value();
    std::vector<Byte> memory(16'384);
    Arena arena(memory);
    for (auto _ : state) {
        benchmark::DoNotOptimize(canonicalText(request, arena).value());
        arena.reset();
    }
}
BENCHMARK(canonicalTextOfUsualRequest);

void describeOneMethod(benchmark::State& state)
{
    const HostRequest request{.id = "7f3a", .op = Method::ApiDescribe, .method = "hello"};
    const Requester requester;
    std::vector<Byte> memory(65'536);
    Arena arena(memory);
    for (auto _ : state) {
        Call call{.request = request, .requester = requester, .correlation = {}, .now = {}, .arena = arena};
        benchmark::DoNotOptimize(describeApi(call).value());
        arena.reset();
    }
}
BENCHMARK(describeOneMethod);

} // namespace
} // namespace korvo::host
