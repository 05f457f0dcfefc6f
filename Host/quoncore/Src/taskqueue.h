#pragma once

#include "quoncore/onetimefunction.h"

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

namespace quoncore::threads {

// The tasks of one executor: their order, how many run at a time, and what waiting for them means.
// Whoever runs tasks holds a share of the queue, so that a task may drop the executor it runs on.
class TaskQueue : public std::enable_shared_from_this<TaskQueue> {
public:
    virtual ~TaskQueue();

    bool Add(OneTimeFunction task);
    void Terminate();
    bool IsStopping() const;
    void Flush();

protected:
    explicit TaskQueue(uint32_t concurrency) : mConcurrency(concurrency) {}

    // Others hold the lock for moments only: to sleep meanwhile takes far longer.
    static void Enter(std::unique_lock<std::mutex>& lock);

    // All of these are called with the lock held.
    // Sees to it that the task just added gets a thread; false when none can be had.
    virtual bool ProvideThread() = 0;
    // Runs the first task, unlocked meanwhile; false when there is none or enough are running.
    bool RunNext(std::unique_lock<std::mutex>& lock);

    const uint32_t mConcurrency;
    mutable std::mutex mMutex;
    // For threads without a task: there is one, or there will be none.
    std::condition_variable mWork;
    std::deque<OneTimeFunction> mTasks;
    uint32_t mPosters = 0; // tasks under way that have added others, and may wait for them
    bool mStopping = false;

private:
    struct Running;
    static thread_local Running* innermost;

    Running* FindTaskOfThisThread() const;
    uint32_t SuspendTasksOfThisThread();
    void ResumeTasksOfThisThread(uint32_t count);

    std::condition_variable mProgress; // for Flush
    uint32_t mRunning = 0;
    uint32_t mSuspended = 0; // of those running: waiting in Flush for all others
};

} // namespace quoncore::threads
