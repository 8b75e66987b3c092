/*
 * Times sealing, opening, handshakes and relay planning on inputs that are prepared outside the
 * measured time. The channel benchmarks share a connected pair, a client and a test host that have
 * been through a handshake before the first pass. The relay benchmarks use frames with nothing but
 * a header filled in. Where the measured side needs fresh input from the other, making it falls
 * between PauseTiming and ResumeTiming.
 */
#include "core/relay/RelayBatch.h"
#include "core/relay/RelayEgress.h"
#include "core/testing/TestHost.h"

#include <benchmark/benchmark.h>

// Envelopes and the encrypted channel: the largest envelope should cross in 10 ms on each side, a handshake take less
// than 1 ms of either end, and the relay's bookkeeping microseconds.
namespace korvo::core {
namespace {

// The client comes last because config() reads host, secret and assembly while the members are
// being initialised; placed above them, it would use members that don't exist yet. The constructor
// body then completes the handshake, so later code can seal and open at once.
struct Connection {
    Connection() : client(config())
    {
        const ByteVector answer = host.answer(client.first(buffer).value()).value();
        client.accept(answer).value();
    }

    RemoteClientConfig config() { return clientConfig(host, secret, assembly); }

    TestHost host;
    Secret<32> secret{std::span<const Byte, 32>(std::array<Byte, 32>{9})};
    ByteVector assembly = ByteVector(maximumEnvelope);
    ByteVector buffer = ByteVector(maximumChannelFrame);
    RemoteClient client;
};

ByteVector largestEnvelope()
{
    // The whole buffer is returned, not the view that encodeEnvelope yields, so this counts on the
    // largest payload filling maximumEnvelope exactly.
    ByteVector envelope(maximumEnvelope);
    encodeEnvelope({.payload = ByteVector(maximumEnvelopePayload, 'x'), .kind = 1, .correlation = {}}, envelope)
        .value();
    return envelope;
}

void frameAndRead(benchmark::State& state)
{
    const ByteVector payload(static_cast<std::size_t>(state.range(0)), 'x');
    ByteVector buffer(maximumEnvelope);
    for (auto _ : state) {
        const Bytes envelope = encodeEnvelope({.payload = payload, .kind = 1, .correlation = {}}, buffer).value();
        benchmark::DoNotOptimize(decodeEnvelopeFrame(envelope).value());
    }
}
BENCHMARK(frameAndRead)->Arg(200)->Arg(maximumEnvelopePayload);

void sealLargestEnvelope(benchmark::State& state)
{
    Connection connection;
    const ByteVector envelope = largestEnvelope();
    const std::uint16_t chunks = directChunkCount(envelope).value();
    // One pass seals the whole envelope, so the time reported is per envelope and not per chunk.
    for (auto _ : state)
        for (std::uint16_t chunk = 0; chunk < chunks; ++chunk)
            benchmark::DoNotOptimize(connection.client.seal(envelope, chunk, connection.buffer).value());
}
BENCHMARK(sealLargestEnvelope)->Unit(benchmark::kMillisecond);

void openLargestEnvelope(benchmark::State& state)
{
    Connection connection;
    const ByteVector envelope = largestEnvelope();
    std::array<Byte, RemoteClient::closingRecord> reply;
    for (auto _ : state) {
        // The host's sealing stays out of the time, and records are made anew for each pass
        // instead of being replayed to the client.
        state.PauseTiming();
        std::vector<ByteVector> records;
        for (std::uint16_t chunk = 0; chunk < directChunkCount(envelope).value(); ++chunk)
            records.push_back(connection.host.sealChunk(envelope, chunk).value());
        state.ResumeTiming();
        for (const ByteVector& record : records)
            benchmark::DoNotOptimize(connection.client.receive(record, connection.buffer, reply).value());
        connection.client.reset().value();
    }
}
BENCHMARK(openLargestEnvelope)->Unit(benchmark::kMillisecond);

void clientHandshake(benchmark::State& state)
{
    Connection connection;
    for (auto _ : state) {
        RemoteClient client(connection.config());
        const auto first = client.first(connection.buffer).value();
        state.PauseTiming();
        const ByteVector answer = connection.host.answer(first).value();
        state.ResumeTiming();
        benchmark::DoNotOptimize(client.accept(answer).value());
    }
}
BENCHMARK(clientHandshake)->Unit(benchmark::kMicrosecond);

void hostHandshake(benchmark::State& state)
{
    Connection connection;
    // The client's share is done once before the loop; the host answers the same first message in
    // each pass.
    RemoteClient client(connection.config());
    const auto first = client.first(connection.buffer).value();
    for (auto _ : state)
        benchmark::DoNotOptimize(connection.host.answer(first).value());
}
BENCHMARK(hostHandshake)->Unit(benchmark::kMicrosecond);

ByteVector frameOf(Byte session)
{
    ByteVector frame(289);
    std::ranges::copy(channelHeader({session}, 0), frame.begin());
    return frame;
}

void findLastFrameOfABatch(benchmark::State& state)
{
    // The buffer is four bytes larger than the 289-byte frame and is appended whole, so copies
    // laid end to end form the batch.
    ByteVector one(293);
    encodeRelayBatch(frameOf(1), one).value();
    ByteVector batch;
    for (std::uint32_t frame = 0; frame < maximumBatchFrames; ++frame)
        append(batch, one);
    for (auto _ : state)
        benchmark::DoNotOptimize(relayBatchFrame(batch, maximumBatchFrames - 1).value());
}
BENCHMARK(findLastFrameOfABatch)->Unit(benchmark::kMicrosecond);

void planWithFullQueue(benchmark::State& state)
{
    RelayEgress egress = RelayEgress::begin(0, RelayEgress::Mode::WebSocket).value();
    std::uint64_t now = 0;
    for (auto _ : state) {
        state.PauseTiming();
        for (Byte session = 1; session <= 32; ++session)
            egress.offer({session}, frameOf(session)).value();
        // Time moves on between passes: plan is asked at 50'000'000, then 100'000'000 and so on,
        // with one new frame for each of 32 sessions.
        now += 50'000'000;
        state.ResumeTiming();
        const auto plan = egress.plan(now, true).value();
        egress.complete(plan.batch).value();
    }
}
BENCHMARK(planWithFullQueue)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::core
