// A schedule-and-wait round on the pool beside the same tasks one after the other: the decoder pays
// it again and again.
#include <JexJPEG/Functions.h>

#include <SpeedRatio.h>

#include <memory>
#include <string>

namespace {

uint32_t Spin(void* context) {
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::microseconds(*static_cast<int64_t*>(context));
    while (std::chrono::steady_clock::now() < end)
        ;
    return 0;
}

BenchmarkWork Round(uint32_t schedulerKind, int tasks, int64_t microseconds) {
    JexJPEGTaskScheduler scheduler;
    JexJPEG::MakeTaskScheduler(&scheduler, schedulerKind);
    const std::shared_ptr<void> worker(scheduler.createWorker(nullptr, nullptr),
                                       scheduler.releaseWorker);
    return [=]() mutable {
        const JexThreading::Task task{&microseconds, Spin, "Spin"};
        for (int i = 0; i < tasks; ++i)
            scheduler.schedule(worker.get(), &task);
        scheduler.wait(worker.get());
    };
}

} // namespace

int main() {
    constexpr uint32_t kPool = 0, kInline = 3;
    PrintSpeedHeader("pool", "inline");
    for (const int64_t microseconds : {0, 20, 100})
        for (const int tasks : {1, 4, 8})
            PrintSpeedRatio(
                (std::to_string(tasks) + " tasks of " + std::to_string(microseconds) + " us")
                    .c_str(),
                Round(kPool, tasks, microseconds), Round(kInline, tasks, microseconds));
}
