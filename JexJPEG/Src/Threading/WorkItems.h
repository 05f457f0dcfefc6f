#pragma once

#include "JexJPEG/Records.h"

#include <atomic>
#include <vector>

namespace JexJPEG::Impl {

// A piece of an image's work that runs wherever the task scheduler puts it. It keeps its failure
// until the thread that schedules it asks.
class WorkItem {
public:
    WorkItem() = default;
    WorkItem(const WorkItem&) {} // for containers: a copy has never been scheduled
    WorkItem& operator=(const WorkItem&) = delete;
    virtual ~WorkItem() = default;

    // Not scheduled, or run with success: it may be scheduled again, also before the next wait.
    bool IsIdle() const { return mIsIdle.load(std::memory_order_acquire); }

protected:
    virtual void Run() = 0;

private:
    friend class TaskScheduler;
    static uint32_t RunTask(void* item) noexcept;

    int32_t mResult = eJexJPEGErrorNone;
    std::atomic<bool> mIsIdle{true};
    // The scheduling thread's: when it was scheduled last, 0 for not since the last wait.
    uint32_t mTurn = 0;
};

// One codec object's worker of the caller's scheduler. Used by one thread, the one that schedules.
class TaskScheduler {
public:
    // Throws -353 when a function that is needed is missing.
    explicit TaskScheduler(const JexJPEGTaskScheduler& functions);
    ~TaskScheduler(); // waits
    TaskScheduler(const TaskScheduler&) = delete;
    TaskScheduler& operator=(const TaskScheduler&) = delete;

    // The item must be idle, and stay until the next wait. The name is for traces. Once an item
    // has failed, both may throw like a wait.
    void Schedule(WorkItem& item, const char* name);
    void RunHere(WorkItem& item); // on the calling thread
    // Throws the code of the first failure, in the order in which the items were scheduled.
    void Wait();

    // For the end of a scope that items refer to: an exception may leave it while they still run.
    class WaitOnExit {
    public:
        explicit WaitOnExit(TaskScheduler& scheduler) : mScheduler(scheduler) {}
        ~WaitOnExit() { mScheduler.Finish(); }
        WaitOnExit(const WaitOnExit&) = delete;
        WaitOnExit& operator=(const WaitOnExit&) = delete;

    private:
        TaskScheduler& mScheduler;
    };

private:
    void Enlist(WorkItem& item);
    int32_t Finish() noexcept;

    JexJPEGTaskScheduler mFunctions;
    void* mWorker = nullptr;
    std::vector<WorkItem*> mScheduled; // since the last wait
    uint32_t mTurns = 0;
};

} // namespace JexJPEG::Impl
