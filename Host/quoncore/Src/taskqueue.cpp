#include "taskqueue.h"

#include "quoncore/logging.h"

#include <emmintrin.h>

namespace quoncore::threads {

// A task under way on this thread. Tasks nest where Flush runs others in between.
struct TaskQueue::Running {
    explicit Running(TaskQueue* owner) : queue(owner), outer(innermost) { innermost = this; }
    ~Running() { innermost = outer; }
    Running(const Running&) = delete;
    Running& operator=(const Running&) = delete;

    TaskQueue* queue;
    Running* outer;
    bool isSuspended = false;
    bool hasPosted = false;
};

thread_local TaskQueue::Running* TaskQueue::innermost = nullptr;

TaskQueue::~TaskQueue() = default;

void TaskQueue::Enter(std::unique_lock<std::mutex>& lock) {
    for (int attempt = 0; attempt < 100; ++attempt) {
        if (lock.try_lock())
            return;
        _mm_pause();
    }
    lock.lock();
}

bool TaskQueue::Add(OneTimeFunction task) {
    std::unique_lock lock(mMutex, std::defer_lock);
    Enter(lock);
    if (mStopping)
        return false;
    if (Running* const poster = FindTaskOfThisThread(); poster && !poster->hasPosted) {
        poster->hasPosted = true;
        ++mPosters;
    }
    mTasks.push_back(std::move(task));
    if (!ProvideThread()) {
        task = std::move(mTasks.back()); // destroyed after the lock is gone
        mTasks.pop_back();
        return false;
    }
    mProgress.notify_all();
    const std::shared_ptr<TaskQueue> self = shared_from_this(); // the task may drop the executor
    lock.unlock(); // or the woken thread would fall asleep again, waiting for it
    mWork.notify_one();
    return true;
}

void TaskQueue::Terminate() {
    const std::scoped_lock lock(mMutex);
    mStopping = true;
    mWork.notify_all();
}

bool TaskQueue::IsStopping() const {
    const std::scoped_lock lock(mMutex);
    return mStopping;
}

bool TaskQueue::RunNext(std::unique_lock<std::mutex>& lock) {
    if (mTasks.empty() || mRunning - mSuspended >= mConcurrency)
        return false;
    OneTimeFunction task = std::move(mTasks.front());
    mTasks.pop_front();
    ++mRunning;
    lock.unlock();
    bool hasPosted = false;
    {
        Running running(this);
        try {
            task();
        } catch (...) {
            logging::LogCurrentException("AsyncExecutor");
        }
        hasPosted = running.hasPosted;
    }
    Enter(lock);
    --mRunning;
    mPosters -= hasPosted;
    mProgress.notify_all();
    return true;
}

TaskQueue::Running* TaskQueue::FindTaskOfThisThread() const {
    Running* task = innermost;
    while (task && task->queue != this)
        task = task->outer;
    return task;
}

uint32_t TaskQueue::SuspendTasksOfThisThread() {
    uint32_t count = 0;
    for (Running* task = innermost; task; task = task->outer)
        if (task->queue == this && !task->isSuspended) {
            task->isSuspended = true;
            ++count;
        }
    mSuspended += count;
    return count;
}

void TaskQueue::ResumeTasksOfThisThread(uint32_t count) {
    mSuspended -= count;
    for (Running* task = innermost; count > 0; task = task->outer)
        if (task->queue == this) {
            task->isSuspended = false;
            --count;
        }
}

// A task of this queue that flushes it can't be waited for, and several may do so at once on
// different threads. A thread of any executor helps with the tasks, because those might have no
// other thread.
void TaskQueue::Flush() {
    std::unique_lock lock(mMutex);
    const bool isInside = FindTaskOfThisThread() != nullptr;
    const uint32_t suspended = SuspendTasksOfThisThread();
    mProgress.notify_all();
    for (;;) {
        if (innermost && RunNext(lock))
            continue;
        if (mTasks.empty() && mRunning == (isInside ? mSuspended : 0))
            break;
        mProgress.wait(lock);
    }
    ResumeTasksOfThisThread(suspended);
}

} // namespace quoncore::threads
