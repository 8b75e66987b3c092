/*
 * Measures the host's database under load: checking its schema, opening a connection, reading one
 * value, and committing while other threads write. The first three share one large store, which is
 * built at the first call of `LargeStore::get()` and kept until the process ends. The last makes a
 * fresh store in its own folder for each run, so that its writers leave nothing behind for the
 * others. Setup stands before the timed loops and isn't counted.
 */
#include "base/Clock.h"
#include "base/testing/TemporaryFolder.h"
#include "host/store/HostStore.h"
#include "host/store/Meta.h"

#include <benchmark/benchmark.h>
#include <thread>

namespace korvo::host {
namespace {

constexpr Sql insertRow = "INSERT INTO meta(key,value) VALUES(?,?)";

// A store of 250 MB, made once.
class LargeStore {
public:
    static LargeStore& get()
    {
        static LargeStore store;
        return store;
    }

    Database& database() { return *database_; }

private:
    LargeStore()
    {
        // The folder and the host store live only in this constructor. What stays is the second
        // `Database` on the same path, with its own copy of the page key, as `host.keys` goes away
        // with `host`.
        const StateFolder state = StateFolder::open(folder_ / "state").value();
        HostStore host = openHostStore(state, {}).value();
        const std::string value(50'000, 'x');
        auto transaction = Transaction::begin(*host.connection).value();
        // 5000 rows of 50,000 bytes make the 250 MB. One transaction around them spares a commit
        // for each row.
        for (int row = 0; row < 5000; ++row)
            host.connection->execute(insertRow, fmt::format("bench/{}", row), value).value();
        transaction.commit().value();
        database_ = std::make_unique<Database>(host.database->path(), host.keys.pageKey.copy());
    }

    // Declared before the database, so it is destroyed after it: the files are closed before their
    // folder goes.
    korvo::testing::TemporaryFolder folder_;
    std::unique_ptr<Database> database_;
};

// What the daemon's start spends on its database, with and without the check of every page.
void openLargeStore(benchmark::State& state, SchemaCheck check)
{
    Database& database = LargeStore::get().database();
    for (auto _ : state)
        benchmark::DoNotOptimize(migrateSchema(database, check).value());
}
BENCHMARK_CAPTURE(openLargeStore, full, SchemaCheck::full)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(openLargeStore, quick, SchemaCheck::quick)->Unit(benchmark::kMillisecond);

void openConnection(benchmark::State& state)
{
    Database& database = LargeStore::get().database();
    // Stays open during the loop, so a timed opening never meets a database without a connection.
    // The one opened in the loop is closed again within the same iteration, and that is timed too.
    const auto first = Store::open(database, Store::Access::readWrite).value();
    for (auto _ : state)
        benchmark::DoNotOptimize(Store::open(database, Store::Access::readWrite).value());
}
BENCHMARK(openConnection)->Unit(benchmark::kMillisecond);

void readOneValue(benchmark::State& state)
{
    const auto store = Store::open(LargeStore::get().database(), Store::Access::readWrite).value();
    for (auto _ : state)
        benchmark::DoNotOptimize(readMetaText(*store, "host").value());
}
BENCHMARK(readOneValue);

// A commit on the event loop's connection while others write and wait for the disk.
void commitOnTheLoop(benchmark::State& state)
{
    const korvo::testing::TemporaryFolder folder;
    const StateFolder place = StateFolder::open(folder / "state").value();
    HostStore host = openHostStore(place, {}).value();
    std::atomic<bool> stop = false;
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < state.range(0); ++writer) {
        // `writer` is copied because the loop goes on changing it. The rest is shared by
        // reference, which holds as `writers` is declared after `host` and `stop` and so joins its
        // threads before those are destroyed.
        writers.emplace_back([&, writer] {
            const auto store = Store::open(*host.database, Store::Access::readWrite).value();
            for (int row = 0; !stop; ++row)
                store->execute(insertRow, fmt::format("{}/{}", writer, row), "value").value();
        });
    }
    LatencyHistogram taken;
    int row = 0;
    for (auto _ : state) {
        const std::int64_t begun = systemClock().monotonicNanoseconds();
        // The keys "loop/0", "loop/1" and the writers' "3/17" have different beginnings, so no two
        // inserts use the same one.
        host.connection->execute(insertRow, fmt::format("loop/{}", row++), "value").value();
        taken.add(begun, systemClock().monotonicNanoseconds());
    }
    // The writers look at this flag and not at the token of their `jthread`. Without it the join
    // at the end would wait for ever.
    stop = true;
    state.counters["p99_us"] = static_cast<double>(taken.quantile(990)) / 1000;
    state.counters["slowest_us"] = static_cast<double>(taken.maximumNanoseconds) / 1000;
    const LatencyHistogram flushes = host.database->durability().figures().flushes;
    state.counters["flush_us"] = static_cast<double>(flushes.sumNanoseconds) / 1000 /
        static_cast<double>(flushes.count);
}
// 0 is the measure without rivals, 8 the one with them. Real time counts, since a thread that
// waits for the disk uses hardly any processor time.
BENCHMARK(commitOnTheLoop)->Arg(0)->Arg(8)->UseRealTime()->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::host
