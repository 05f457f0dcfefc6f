#include "Framework/ParallelFor.h"

#include <quoncore/threads.h>
#include <quoncore/utility.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <emmintrin.h>
#include <latch>
#include <memory>
#include <new>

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
    bool IsTaken() const { return mNext >= mCount; }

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

// To wake a thread takes longer than some pieces of work. So the caller, thread 0, wakes only
// thread 1, and each of the others two more.
void Work(const std::shared_ptr<Loop>& loop, const quoncore::threads::AsyncExecutorPtr& executor,
          size_t thread, size_t threads) {
    for (const size_t other : {2 * thread, 2 * thread + 1})
        if (other > thread && other < threads && !loop->IsTaken())
            try {
                executor->CallAsync([=] { Work(loop, executor, other, threads); });
            } catch (const std::bad_alloc&) { // the threads that are awake do it all
            }
    loop->Help();
}

} // namespace

void ParallelFor(size_t count, const std::function<void(size_t)>& work) {
    const auto loop = std::make_shared<Loop>(count, work);
    // The caller never waits for a helper that hasn't started.
    Work(loop, quoncore::threads::GetCPUBoundExecutor(), 0,
         std::min<size_t>(count, quoncore::utility::CPUCount()));
    loop->Wait();
}

} // namespace Wendrix::Framework
