// Worker threads that live as long as their encoder or decoder. They run one list of jobs after
// another.
#pragma once

#include "Workers/ThreadLayer.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class WorkerPool {
public:
    using StartHook = void (*)();
    // Both count from 0; a worker runs one job at a time. Must not throw.
    using Job = std::function<void(uint32_t worker, uint32_t job)>;

    // Returns when every worker has run the hook and waits for work; null when one can't be
    // started.
    static std::unique_ptr<WorkerPool> Create(int32_t count, StartHook hook);
    // The same for a caller's wish: below 1 means one a processor, and 64 are the most. Throws
    // std::bad_alloc instead of answering null.
    static std::unique_ptr<WorkerPool> Start(int32_t wantedCount, StartHook hook);
    ~WorkerPool();
    WorkerPool(const WorkerPool&) = delete;
    WorkerPool& operator=(const WorkerPool&) = delete;

    // Jobs start in their order; returns when all are done. One call at a time. A single worker
    // without a hook leaves them to the calling thread.
    void RunJobs(uint32_t jobCount, const Job& job);

    uint32_t Size() const { return uint32_t(mWorkers.size()); }

private:
    struct Worker {
        WorkerPool* pool = nullptr;
        uint32_t index = 0;
        ProResThreads::pthread_t thread;
    };

    WorkerPool(uint32_t count, StartHook hook) : mWorkers(count), mHook(hook) {}
    bool StartThreads();
    void WaitUntilIdle();
    void WorkerMain(uint32_t worker) noexcept;

    std::vector<Worker> mWorkers;
    uint32_t mStarted = 0;
    StartHook mHook;

    ProResThreads::pthread_mutex_t mLock; // guards all that follows
    ProResThreads::pthread_cond_t mWorkAvailable;
    ProResThreads::pthread_cond_t mAllIdle;
    const Job* mJob = nullptr;
    uint32_t mNextJob = 0;
    uint32_t mEndJob = 0;
    uint32_t mIdleCount = 0;
    bool mBusy = false; // cleared by the worker that leaves all of them idle
    bool mQuit = false;
};
