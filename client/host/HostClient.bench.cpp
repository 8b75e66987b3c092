/*
 * Times how long a reply takes from its envelope to a typed record, for a long list of sessions
 * and for a status with large inputs. Each benchmark builds its record once and hands it to read,
 * which turns it into an envelope and times only the way back.
 */
#include "client/host/HostReply.h"
#include "core/protocol/SessionPages.h"
#include "core/protocol/StatusView.h"

#include <benchmark/benchmark.h>

// What a reply costs the client's thread, which should take no step longer than 4 ms.
namespace korvo {
namespace {

std::string envelopeOf(std::string_view payload)
{
    std::string envelope(core::envelopeHeaderLength + payload.size(), '\0');
    const core::EnvelopeView view{.payload = asBytes(payload), .kind = HostMessage::reply, .correlation = {}};
    core::encodeEnvelope(view, {reinterpret_cast<Byte*>(envelope.data()), envelope.size()}).value();
    return envelope;
}

template <class Type>
void read(benchmark::State& state, const Type& record)
{
    std::string payload = json::toText(record).value();
    // Puts the reply's own members right behind the opening brace, so {"host":…} becomes
    // {"id":…,"ok":true,"host":…}. The comma at the end needs a record that writes at least one
    // member.
    payload.insert(1, R"("id":"1B4E28BA-2FA1-41D2-883F-B9A761BDE3FB","ok":true,)");
    const std::string envelope = envelopeOf(payload);
    // The message is made anew on each pass, so making it is part of the time.
    for (auto _ : state)
        benchmark::DoNotOptimize(HostReply<Type>::read(HostMessage(envelope)).value());
    // Counts the whole envelope, with its header.
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * envelope.size()));
}

void readPageOfSessions(benchmark::State& state)
{
    const std::string id(32, 'a');
    protocol::SessionOverview<> page{.host = id, .hostName = "desk", .sessions = {}, .revision = 1};
    // Many small members: 128 sessions, each with its texts and nested records.
    for (int number = 1; number <= 128; ++number)
        page.sessions.push_back({.target = {id, id, id},
                                 .provider = "claude",
                                 .project = "/home/somebody/projects/something",
                                 .projectName = "something",
                                 .state = "running",
                                 .order = number,
                                 .agentState = "working",
                                 .step = protocol::SessionStep{3, "command", "npm test"},
                                 .permissionMode = protocol::SessionPermissionMode{.mode = "default", .label = "Ask"},
                                 .root = id});
    read(state, page);
}
// In microseconds, so the limit of 4 ms reads as 4,000.
BENCHMARK(readPageOfSessions)->Unit(benchmark::kMicrosecond);

void readLargestStatus(benchmark::State& state)
{
    const std::string id(32, 'a');
    const std::string input = R"({"command":")" + std::string(60'000, 'x') + R"("})";
    protocol::StatusView status{.target = {id, id, id}, .provider = "claude"};
    // Few but long texts: each input is 60,014 bytes, and 16 of them make 960,224.
    for (int request = 0; request < 16; ++request)
        status.requests.push_back({.id = "request", .kind = "approval", .input = {input}, .state = "pending"});
    read(state, status);
}
BENCHMARK(readLargestStatus)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo
