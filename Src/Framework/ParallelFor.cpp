#include "Framework/ParallelFor.h"

#include <quoncore/threads.h>
#include <quoncore/utility.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <emmintrin.h>
#include <latch>
#include <memory>

namespace Wendrix::Framework {

namespace {

// Outlives the call for helpers that come late and find nothing left to do.
class Loop {
public:
    Loop(size_t count, const std::function<void(size_t)>& work)
        : mCount(count), mWork(work), mOpen(ptrdiff_t(count)) {}

    void Help() {
        for (size_t index; (index = mNext++) < mCount; mOpen.count_down())
            mWork(index);
    }
    // To fall asleep and be woken takes longer than some pieces of work.
    void Wait() {
        using Clock = std::chrono::steady_clock;
        constexpr std::chrono::microseconds kLongestWatch{50};
        const Clock::time_point end = Clock::now() + kLongestWatch;
        while (!mOpen.try_wait() && Clock::now() < end)
            _mm_pause();
        mOpen.wait();
    }

private:
    const size_t mCount;
    const std::function<void(size_t)>& mWork; // the caller's: there while an index is open
    std::atomic<size_t> mNext{0};
    std::latch mOpen;
};

} // namespace

void ParallelFor(size_t count, const std::function<void(size_t)>& work) {
    const auto loop = std::make_shared<Loop>(count, work);
    const auto executor = quoncore::threads::GetCPUBoundExecutor();
    const size_t threads = std::min<size_t>(count, quoncore::utility::CPUCount());
    for (size_t helper = 1; helper < threads; ++helper)
        executor->CallAsync([loop] { loop->Help(); });
    loop->Help(); // the caller never waits for a helper that hasn't started
    loop->Wait();
}

} // namespace Wendrix::Framework
