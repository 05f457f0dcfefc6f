/*
 * Tests the worker pool and the thread layer, including the case where the system refuses a new
 * thread. For that the program defines its own pthread_create, which forwards to the real one
 * until the budget in threadsAllowed is used up. The counters are shared by all tests here, so
 * each test sets what it relies on and restores the budget after lowering it.
 */
#include "Workers/WorkerPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <dlfcn.h>
#include <vector>

namespace {

std::atomic<int> hookCalls = 0;
std::atomic<int> threadsAllowed = 1 << 20;

} // namespace

// Stands in for the system's function, which can't be made to fail at will.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                              void* (*start)(void*), void* argument) {
    // RTLD_NEXT finds the next definition after this one, the system's. A plain call by name would
    // end up here again.
    static const auto create =
        reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    // The value before the decrement decides: a budget of 2 lets two threads start and refuses the
    // third.
    return threadsAllowed-- > 0 ? create(thread, attributes, start, argument) : EAGAIN;
}

TEST(WorkerPool, RunsEveryJobOnceOnItsWorkers) {
    hookCalls = 0;
    const auto pool = WorkerPool::Create(5, [] { ++hookCalls; });
    ASSERT_TRUE(pool);
    // Checked without waiting, so the hook has to have run once for each worker by the time Create
    // returns.
    EXPECT_EQ(hookCalls, 5);
    // Plain integers on purpose: RunJobs has to keep worker numbers distinct and finish all jobs
    // before it returns, or these accesses would race.
    std::vector<int> runs(1000), busy(5);
    for (uint32_t count : {1000u, 0u, 1u, 1000u}) {
        pool->RunJobs(count, [&](uint32_t worker, uint32_t job) {
            ++busy[worker]; // a race if two threads had the same number
            ++runs[job];
        });
    }
    // Job 0 occurs in the runs of 1000, 1 and 1000, the others only in the two long ones.
    EXPECT_EQ(runs[0], 3);
    EXPECT_EQ(std::vector<int>(999, 2), std::vector<int>(runs.begin() + 1, runs.end()));
    EXPECT_EQ(hookCalls, 5);
}

TEST(WorkerPool, KeepsTheOrderWithOneWorker) {
    const auto pool = WorkerPool::Create(1, nullptr);
    // Needs no lock, since a single worker appends to it.
    std::vector<uint32_t> order;
    pool->RunJobs(3, [&](uint32_t, uint32_t job) { order.push_back(job); });
    EXPECT_EQ(order, (std::vector<uint32_t>{0, 1, 2}));
}

TEST(WorkerPool, StopsWhatHadStartedWhenAThreadCantStart) {
    EXPECT_EQ(WorkerPool::Create(0, nullptr), nullptr);
    hookCalls = 0;
    threadsAllowed = 2;
    EXPECT_EQ(WorkerPool::Create(4, [] { ++hookCalls; }), nullptr);
    threadsAllowed = 1 << 20;
    EXPECT_EQ(hookCalls, 2); // both have run and are joined
}

TEST(ThreadLayer, TellsNullObjectsFromRefusals) {
    using namespace ProResThreads;
    // The cast picks the layer's overload over the system's function of the same name.
    EXPECT_EQ(pthread_mutex_lock(static_cast<ProResThreads::pthread_mutex_t*>(nullptr)), 12);
    const auto start = [](void* argument) -> void* { ProResThreads::pthread_exit(argument); };
    ProResThreads::pthread_t thread;
    int value = 0;
    threadsAllowed = 0;
    // The refusal has to come back as 22, not as the EAGAIN that the function above returns.
    EXPECT_EQ(ProResThreads::pthread_create(&thread, nullptr, start, &value), 22);
    threadsAllowed = 1 << 20;
    EXPECT_EQ(ProResThreads::pthread_create(&thread, nullptr, start, &value), 0);
    void* result = nullptr;
    // Unlike the system's function, this one takes the thread by pointer. The result is what
    // `start` handed to pthread_exit.
    EXPECT_EQ(ProResThreads::pthread_join(&thread, &result), 0);
    EXPECT_EQ(result, &value);
    EXPECT_GE(GetCpuCount(), 1);
}
