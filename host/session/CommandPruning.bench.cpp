/*
 * Measures single pruning passes over a journal that is filled once, before the timed loop. Passes
 * build on each other: what one deletes is gone for the next.
 */
#include "host/session/CommandPruning.h"

#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "database/Store.h"
#include "host/store/Schema.h"

#include <benchmark/benchmark.h>

namespace korvo::host {
namespace {

constexpr std::int64_t now = 1'800'000'000;

// One pass on the event loop, over a journal of 100,000 finished commands, of which 10,000 answered approvals.
void pruneLongJournal(benchmark::State& state)
{
    const korvo::testing::TemporaryFolder folder;
    Database database(folder / "host.sqlite", PageKey(std::array<Byte, 32>{7}));
    const auto store = migrateSchema(database, SchemaCheck::full).value();
    store
        ->execute(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<100000) INSERT INTO "
            "commands(id,digest,session,incarnation,op,state) SELECT 'command-'||i,randomblob(32),'','','host.rename',"
            "'dispatched' FROM n")
        .value();
    // These are the oldest rows, so each pass meets them first and has to step over them, as a
    // request still refers to them.
    store
        ->execute("INSERT INTO provider_requests(session,incarnation,id,kind,input,state,command_id) SELECT 's','i',id,"
                  "'approval','{}','answered',id FROM commands WHERE rowid<=10000")
        .value();
    for (auto _ : state)
        benchmark::DoNotOptimize(pruneCommands(*store, now).value());
}
// 100 passes of 256 rows delete 25,600. Some 85,900 may go, so the count is fixed low enough that
// every pass finds a full batch.
BENCHMARK(pruneLongJournal)->Unit(benchmark::kMillisecond)->Iterations(100);

} // namespace
} // namespace korvo::host
