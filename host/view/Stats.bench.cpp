/*
 * Times the `stats` reply on a host whose request histograms are well filled. The figures are
 * added once before the loop, and each pass then builds the whole report anew from the same
 * sources. The database is new, so the time is that of writing the report and not of a large
 * store.
 */
#include "host/view/Stats.h"

#include "base/testing/TemporaryFolder.h"
#include "core/protocol/HostRequest.h"
#include "database/Database.h"
#include "database/Store.h"
#include "host/request/Requester.h"
#include "host/request/figures/RequestFigures.h"

#include <benchmark/benchmark.h>

// `stats` writes over 200 histograms on the event loop, so it should stay far below a millisecond on a busy host.
namespace korvo::host {
namespace {

void busyHost(benchmark::State& state)
{
    const korvo::testing::TemporaryFolder folder;
    Database database(folder / "host.sqlite", PageKey(std::array<Byte, 32>{7}));
    const auto store = Store::open(database, Store::Access::create).value();
    RequestFigures requests;
    const ServiceFigures services;
    // Goes round all methods, so each has samples. A sample lasts 999 times its own number, from
    // 999 up to 998,999,001, which spreads them over many buckets of the histograms instead of
    // one.
    for (std::int64_t sample = 1; sample < 1'000'000; ++sample) {
        const auto method = static_cast<Method>(static_cast<std::size_t>(sample) % methodCount);
        requests.add({.method = method, .start = sample, .end = sample * 1'000});
    }
    const StatsSources sources{.requests = requests,
                               .services = services,
                               .store = *store,
                               .stateDirectory = folder.path(),
                               .connections = [] { return ConnectionFigures{}; },
                               .loopPasses = [] { return std::uint64_t{1}; }};

    HostRequest request;
    request.id = "a";
    request.op = Method::Stats;
    const Requester requester;
    std::size_t size = 0;
    for (auto _ : state) {
        std::array<Byte, 16'384> scratch; // as for any client's request
        Arena arena(scratch, std::pmr::new_delete_resource());
        Call call{.request = request, .requester = requester, .correlation = {}, .now = {}, .arena = arena};
        size = replyStats(call, sources).value().reply().size();
    }
    state.counters["bytes"] = static_cast<double>(size);
}
BENCHMARK(busyHost);

} // namespace
} // namespace korvo::host
