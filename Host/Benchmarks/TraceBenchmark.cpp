// What a trace call costs that is off, beside the plain loads it can't do without.
#include "quoncore/debug.h"

#include <benchmark/benchmark.h>

namespace {

void TwoLoadsAndACompare(benchmark::State& state) {
    static constinit std::atomic<uint64_t> first{2};
    static constinit std::atomic<uint64_t> second{2};
    for (auto _ : state) {
        if (first.load(std::memory_order_acquire) != second.load(std::memory_order_relaxed))
            state.SkipWithError("unequal");
        benchmark::ClobberMemory();
    }
}

void TraceThatIsOff(benchmark::State& state) {
    for (auto _ : state) {
        QUON_TRACE(5, "Benchmark", "never composed " << state.iterations());
        benchmark::ClobberMemory();
    }
}

BENCHMARK(TwoLoadsAndACompare);
BENCHMARK(TraceThatIsOff);

} // namespace

BENCHMARK_MAIN();
