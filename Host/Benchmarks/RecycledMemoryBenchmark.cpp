// A decoded picture's buffer, filled once: from recycled memory and fresh from the system.
#include "quoncore/allocator.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <new>

namespace {

// 33,177,600 bytes.
constexpr size_t kPicture = size_t(3840) * 2160 * 4;

void FreshMemory(benchmark::State& state) {
    constexpr std::align_val_t kAlignment{64};
    for (auto _ : state) {
        void* const data = ::operator new(kPicture, kAlignment);
        // The writing is measured too, because pages new from the system usually cost their time
        // at the first touch, not at the allocation.
        std::memset(data, 1, kPicture);
        benchmark::DoNotOptimize(data);
        ::operator delete(data, kAlignment);
    }
}

void RecycledMemory(benchmark::State& state) {
    for (auto _ : state) {
        // Let go at the end of each pass, so the next one can ask for a block of the same size
        // again.
        const auto memory = quoncore::allocator::RecycledMemory::Create(kPicture);
        std::memset(memory->Data(), 1, kPicture);
        benchmark::DoNotOptimize(memory->Data());
    }
}

BENCHMARK(FreshMemory);
BENCHMARK(RecycledMemory);

} // namespace

BENCHMARK_MAIN();
