#include "host/provider/programs/ProgramSearch.h"

#include <benchmark/benchmark.h>
#include <filesystem>

namespace korvo::host {
namespace {

// As `host.catalog` looks for programs, with as many folders on PATH as it takes.
void findAll(benchmark::State& state)
{
    const auto root = std::filesystem::temp_directory_path() / "korvo-search-bench";
    ProgramPlaces places;
    for (int folder = 0; folder < 128; ++folder) {
        std::filesystem::create_directories(root / std::to_string(folder));
        places.path += (folder == 0 ? "" : ":") + (root / std::to_string(folder)).string();
    }
    const ExecutablePins pins;
    for (auto _ : state)
        benchmark::DoNotOptimize(findInstallations(pins, places).value());
    std::filesystem::remove_all(root);
}
BENCHMARK(findAll)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace korvo::host
