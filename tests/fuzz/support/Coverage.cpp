// libFuzzer counts on Clang's instrumentation. GCC calls a function in every basic block instead, which fills
// the counters that libFuzzer keeps for other sources of coverage.
#include <cstdint>

namespace {

constexpr int kCounterBits = 16;
__attribute__((used, section("__libfuzzer_extra_counters"))) uint8_t counters[1 << kCounterBits];

}  // namespace

extern "C" void __wrap___sanitizer_cov_trace_pc() {
    const auto place = reinterpret_cast<uint64_t>(__builtin_return_address(0));
    uint8_t& counter = counters[place * 0x9E3779B97F4A7C15 >> (64 - kCounterBits)];
    if (counter < 255) ++counter;
}

// Only GCC tells of comparisons of floating-point numbers.
extern "C" void __sanitizer_cov_trace_cmpf(float, float) {}
extern "C" void __sanitizer_cov_trace_cmpd(double, double) {}
