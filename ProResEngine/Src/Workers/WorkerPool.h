// Worker threads that live as long as their encoder or decoder. They run one list of jobs after
// another.
#pragma once

#include "Workers/ThreadLayer.h"

#include <atomic>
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

    // Jobs start in their order; returns when all are done. One call at a time. Without a hook the
    // calling thread is the first worker: it starts at once while the others wake.
    void RunJobs(uint32_t jobCount, const Job& job);

    uint32_t Size() const { return uint32_t(mThreads.size()) + HasCaller(); }

private:
    struct Thread {
        WorkerPool* pool = nullptr;
        uint32_t index = 0;
        ProResThreads::pthread_t thread;
    };

    WorkerPool(uint32_t count, StartHook hook);
    // A hook prepares threads for the work, and the caller's isn't among them.
    bool HasCaller() const { return !mHook; }
    bool StartThreads();
    void WorkerMain(uint32_t worker) noexcept;
    void TakeJobs(uint32_t worker);
    void FinishOne();
    void WakeOthers();
    void WaitUntilFinished();
    template<typename Condition>
    void Watch(Condition isMet) const;

    const StartHook mHook;
    const bool mMayWatch;
    std::vector<Thread> mThreads;
    uint32_t mStarted = 0;

    // Set before jobs can be taken, and left alone until all are finished.
    const Job* mJob = nullptr;
    uint32_t mJobCount = 0;
    std::atomic<int32_t> mUntaken = 0; // below 0 where several threads looked for the last job
    std::atomic<uint32_t> mUnfinished = 0;

    // For threads that sleep. Whoever meets a condition takes the lock before it signals, so that
    // nobody falls asleep in between.
    ProResThreads::pthread_mutex_t mLock;
    ProResThreads::pthread_cond_t mWorkAvailable;
    ProResThreads::pthread_cond_t mAllFinished;
    std::atomic<bool> mQuit = false;
};
