// Tells libFuzzer which code ran. It has counters of clang's in mind; g++ calls a function at each edge instead, which
// the linker leads here, and here it becomes a counter of the kind that libFuzzer lets a program add.

#include <cstddef>
#include <cstdint>

namespace {

constexpr unsigned indexBits = 16;
[[gnu::section("__libfuzzer_extra_counters")]] std::uint8_t counters[std::size_t{1} << indexBits];

} // namespace

extern "C" void __wrap___sanitizer_cov_trace_pc();

extern "C" void __wrap___sanitizer_cov_trace_pc()
{
    const std::uint64_t place = reinterpret_cast<std::uintptr_t>(__builtin_return_address(0));
    ++counters[place * 0x9e3779b97f4a7c15 >> (64 - indexBits)];
}

// g++ reports the comparison of floating-point numbers too, which libFuzzer has no use for.
extern "C" void __sanitizer_cov_trace_cmpf(float, float);
extern "C" void __sanitizer_cov_trace_cmpf(float, float) {}
extern "C" void __sanitizer_cov_trace_cmpd(double, double);
extern "C" void __sanitizer_cov_trace_cmpd(double, double) {}
