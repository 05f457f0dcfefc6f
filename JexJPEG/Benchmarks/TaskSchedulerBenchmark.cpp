// What a schedule-and-wait round costs beside running the same tasks one after the other: the
// decoder pays it for every row of MCUs.
#include <JexJPEG/Functions.h>

#include <benchmark/benchmark.h>

#include <chrono>

namespace {

uint32_t Spin(void* context) {
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::microseconds(*static_cast<int64_t*>(context));
    while (std::chrono::steady_clock::now() < end)
        ;
    return 0;
}

void Round(benchmark::State& state) {
    JexJPEGTaskScheduler scheduler;
    JexJPEG::MakeTaskScheduler(&scheduler, static_cast<uint32_t>(state.range(0)));
    void* worker = scheduler.createWorker(nullptr, nullptr);
    int64_t microseconds = state.range(2);
    const JexThreading::Task task{&microseconds, Spin, "Spin"};
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(1); ++i)
            scheduler.schedule(worker, &task);
        scheduler.wait(worker);
    }
    scheduler.releaseWorker(worker);
}
BENCHMARK(Round)
    ->ArgNames({"kind", "tasks", "us"})
    ->ArgsProduct({{3, 0}, {1, 4, 8}, {0, 20, 100}})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

} // namespace

BENCHMARK_MAIN();
