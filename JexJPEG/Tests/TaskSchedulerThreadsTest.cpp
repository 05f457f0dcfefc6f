/*
 * Exercises workers at two levels: through the function table that MakeTaskScheduler fills, and
 * directly as GenericWorker and ThreadPool objects. Counter and Gate supply tasks: one records how
 * often it ran and returns a chosen result, the other holds a thread until the test lets it go.
 * SchedulerWorker ties a worker of the table to a scope. Tasks carry a raw pointer to their
 * context, so a context has to live until Wait or the worker's destructor has seen its tasks
 * through.
 */
#include "Threading/Workers.h"

#include <gtest/gtest.h>
#include <JexJPEG/Functions.h>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

using namespace JexThreading;

namespace {

struct Counter {
    // Atomic because several pool threads may run the same counter's task at once. The result is
    // plain, as it is set before the task is scheduled and only read afterwards.
    std::atomic<uint32_t> runs{0};
    uint32_t result = 0;
    Task AsTask() {
        return {this,
                [](void* context) {
                    auto& counter = *static_cast<Counter*>(context);
                    ++counter.runs;
                    return counter.result;
                },
                "Count"};
    }
};

// A task that stays until it is let go.
struct Gate {
    // Guards both flags. One condition variable serves two different conditions, so each change
    // notifies all waiters.
    std::mutex lock;
    std::condition_variable changed;
    bool entered = false;
    bool open = false;

    Task AsTask() {
        return {this,
                [](void* context) {
                    static_cast<Gate*>(context)->Enter();
                    return 0u;
                },
                "Gate"};
    }
    void Enter() {
        std::unique_lock held(lock);
        entered = true;
        changed.notify_all();
        // Waiting releases the lock, without which neither AwaitEntry nor Open could get in. If
        // Open came first, the condition holds already and the task passes straight through.
        changed.wait(held, [this] { return open; });
    }
    void AwaitEntry() {
        std::unique_lock held(lock);
        changed.wait(held, [this] { return entered; });
    }
    void Open() {
        std::lock_guard held(lock);
        open = true;
        changed.notify_all();
    }
};

struct SchedulerWorker {
    JexJPEGTaskScheduler scheduler;
    void* worker;
    explicit SchedulerWorker(uint32_t kind) {
        JexJPEG::MakeTaskScheduler(&scheduler, kind);
        worker = scheduler.createWorker(nullptr, nullptr);
    }
    ~SchedulerWorker() { scheduler.releaseWorker(worker); }
    uint32_t Schedule(const Task& task) { return scheduler.schedule(worker, &task); }
    // A failed task's result comes back in the upper 32 bits, so 5 is seen as 5 << 32. Zero means
    // that nothing failed.
    uint64_t Wait() { return scheduler.wait(worker); }
};

} // namespace

TEST(TaskScheduler, KindsWithoutAWorkerThrowAndUnknownKindsUseThePool) {
    JexJPEGTaskScheduler scheduler;
    for (const uint32_t kind : {1u, 2u, 4u}) {
        // Filling the table succeeds even for these kinds; the error comes only when a worker is
        // asked for.
        EXPECT_EQ(JexJPEG::MakeTaskScheduler(&scheduler, kind), &scheduler);
        EXPECT_THROW(scheduler.createWorker(nullptr, nullptr), int) << kind;
    }
    // CreateWorker itself refuses the unknown kind 7, while the table made for 7 falls back to the
    // pool.
    EXPECT_THROW(CreateWorker(7), int);
    SchedulerWorker pool(7);
    EXPECT_NE(dynamic_cast<GenericWorker*>(static_cast<Worker*>(pool.worker)), nullptr);
    EXPECT_EQ(pool.Wait(), 0u);
}

TEST(TaskScheduler, AFailureIsReportedForEverAndEndsAWorkersService) {
    for (const uint32_t kind : {0u, 3u}) {
        SCOPED_TRACE(kind);
        SchedulerWorker worker(kind);
        Counter failing{.result = 5};
        Counter fine;
        // Waiting before the next Schedule makes sure that the failure is known by then. From
        // there on Schedule answers with the old code 5 and the new task never runs.
        worker.Schedule(failing.AsTask());
        EXPECT_EQ(worker.Wait(), uint64_t{5} << 32);
        EXPECT_EQ(worker.Schedule(fine.AsTask()), 5u);
        EXPECT_EQ(worker.Wait(), uint64_t{5} << 32);
        EXPECT_EQ(fine.runs, 0u);
    }
}

TEST(TaskScheduler, ManyWorkersShareThePoolAndEachWaitsForItsOwnTasks) {
    constexpr uint32_t kClients = 12, kRounds = 50, kTasks = 9;
    std::vector<std::thread> clients;
    for (uint32_t client = 0; client < kClients; ++client)
        clients.emplace_back([] {
            SchedulerWorker worker(0);
            // Plain memory: what a task wrote must be visible after Wait.
            uint32_t cells[kTasks] = {};
            for (uint32_t round = 1; round <= kRounds; ++round) {
                // Within a round each cell belongs to one task, so the plain increments don't
                // race. Across rounds they depend on Wait to order one round's writes before the
                // next round's.
                for (uint32_t& cell : cells)
                    worker.Schedule({&cell,
                                     [](void* context) {
                                         ++*static_cast<uint32_t*>(context);
                                         return 0u;
                                     },
                                     "Increment"});
                // A failed ASSERT leaves only this client's lambda; the other clients carry on and
                // are still joined.
                ASSERT_EQ(worker.Wait(), 0u);
                for (const uint32_t cell : cells)
                    ASSERT_EQ(cell, round);
            }
        });
    for (auto& client : clients)
        client.join();
}

TEST(TaskScheduler, WaitRunsItsOwnTasksWhenEveryThreadIsBusy) {
    const auto pool = std::make_shared<ThreadPool>(1);
    Gate gate;
    GenericWorker blocker(pool), other(pool);
    blocker.Schedule(gate.AsTask());
    // From here the pool's only thread is known to sit in the gate. Otherwise the zero count below
    // might be mere luck of timing.
    gate.AwaitEntry();

    Counter counter;
    for (int i = 0; i < 3; ++i)
        other.Schedule(counter.AsTask());
    EXPECT_EQ(counter.runs, 0u);
    // No pool thread is free, so the three tasks can only run on the thread that calls Wait.
    other.Wait();
    EXPECT_EQ(counter.runs, 3u);
    // Has to come before the blocker is destroyed, since its destructor sees its tasks through and
    // the gate's task can't end until then.
    gate.Open();
}

TEST(TaskScheduler, ATaskMayScheduleMoreForItsOwnWorker) {
    struct Chain {
        Worker* worker;
        std::atomic<int> left{20};
        static uint32_t Step(void* context) {
            auto& chain = *static_cast<Chain*>(context);
            // Starting from 20, the first run leaves 19 and schedules the next; the twentieth
            // reaches 0 and stops. The successor is scheduled before this step returns, so Wait
            // always finds one of them unfinished.
            if (--chain.left > 0)
                chain.worker->Schedule({context, Step, "Chain"});
            return 0;
        }
    };
    GenericWorker worker;
    Chain chain{&worker};
    worker.Schedule({&chain, Chain::Step, "Chain"});
    worker.Wait();
    EXPECT_EQ(chain.left, 0);
}

TEST(TaskScheduler, DestructionRunsWhatIsQueued) {
    Counter counter;
    {
        GenericWorker worker;
        for (int i = 0; i < 100; ++i)
            worker.Schedule(counter.AsTask());
    }
    EXPECT_EQ(counter.runs, 100u);
}

TEST(ThreadPool, ShutdownRunsQueuedTasksAndWorkersOutliveIt) {
    const auto pool = std::make_shared<ThreadPool>(2);
    Counter counter;
    for (int i = 0; i < 100; ++i)
        EXPECT_TRUE(pool->Submit(counter.AsTask()));
    GenericWorker worker(pool);
    pool->Shutdown();
    EXPECT_EQ(counter.runs, 100u);
    EXPECT_FALSE(pool->Submit(counter.AsTask()));

    // The pool takes nothing any more, yet the worker still accepts the task, and it has run by
    // the time Wait returns.
    worker.Schedule(counter.AsTask());
    worker.Wait();
    EXPECT_EQ(counter.runs, 101u);
}

TEST(ThreadPool, AFailedStartEndsTheThreadsThatRan) {
    // Static, so that the lambda can use them without a capture.
    static std::atomic<int> started, ended;
    const auto thirdFails = [](TaskQueue& queue) {
        if (started == 2)
            throw std::system_error(
                std::make_error_code(std::errc::resource_unavailable_try_again));
        ++started;
        return std::thread([&queue] {
            // The thread ends when Pop yields nothing. The constructor must therefore close the
            // queue before it gives up, or the two threads that started would never finish.
            while (queue.Pop())
                ;
            ++ended;
        });
    };
    EXPECT_THROW(ThreadPool(4, thirdFails), int);
    EXPECT_EQ(started, 2);
    EXPECT_EQ(ended, 2);
}

TEST(ThreadPool, TheCapCountsOnceAndOnlyForANewPool) {
    // Removes a pool that an earlier test may have left, so that the next one is new.
    DestroyThreadPool();
    const auto uncapped = GetThreadPool();
    EXPECT_EQ(uncapped->ThreadCount(), GetProcessorCount());
    SetMaxThreads(0);
    SetMaxThreads(1);
    SetMaxThreads(2);
    // Setting a cap leaves the existing pool alone. The pool made after it gets one thread: the 0
    // didn't use up the one chance, and the 2 came too late.
    EXPECT_EQ(GetThreadPool(), uncapped);
    DestroyThreadPool();
    EXPECT_EQ(GetThreadPool()->ThreadCount(), 1u);
    DestroyThreadPool();
}
