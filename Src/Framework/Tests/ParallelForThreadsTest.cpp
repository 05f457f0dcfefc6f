#include "Framework/ParallelFor.h"

#include <quoncore/threads.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <latch>
#include <thread>
#include <vector>

using Wendrix::Framework::ParallelFor;

namespace {

// Plain integers: a race between two calls, or with the return, is one that a sanitizer sees.
bool CallsEachOnce(size_t count) {
    std::vector<int> calls(count);
    ParallelFor(count, [&](size_t index) { ++calls[index]; });
    return std::ranges::count(calls, 1) == ptrdiff_t(count);
}

} // namespace

TEST(ParallelFor, CallsEachIndexOnceBeforeItReturns) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([] {
            for (size_t count = 0; count < 60; ++count)
                EXPECT_TRUE(CallsEachOnce(count)) << count;
        });
}

// When every thread of the executor waits in a loop of its own, nobody is left to help.
TEST(ParallelFor, WorksFromTheThreadsThatWouldHelp) {
    constexpr int kTasks = 64;
    std::latch ended(kTasks);
    std::atomic<int> good{0};
    for (int i = 0; i < kTasks; ++i)
        quoncore::threads::GetCPUBoundExecutor()->CallAsync([&] {
            good += CallsEachOnce(50);
            ended.count_down();
        });
    ended.wait();
    EXPECT_EQ(good, kTasks);
}
