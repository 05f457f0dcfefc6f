#include "Threading/TaskQueue.h"

#include <algorithm>

namespace JexThreading {

bool TaskQueue::Push(const Task& task) {
    std::unique_lock held(mLock);
    if (mClosed)
        return false;
    mTasks.push_back(task);
    WakeNext(held);
    return true;
}

std::optional<Task> TaskQueue::Pop() {
    std::unique_lock held(mLock);
    while (mTasks.empty()) {
        if (mClosed)
            return std::nullopt;
        ++mSleeping;
        mChanged.wait(held);
        --mSleeping;
        if (mNotified > 0) // else it woke by itself
            --mNotified;
    }
    const Task task = mTasks.front();
    mTasks.pop_front();
    if (!mTasks.empty())
        WakeNext(held);
    return task;
}

void TaskQueue::Close() {
    std::lock_guard held(mLock);
    mClosed = true;
    mChanged.notify_all();
}

void TaskQueue::WakeNext(std::unique_lock<std::mutex>& held) {
    if (std::min<size_t>(mSleeping, mTasks.size()) <= mNotified)
        return;
    ++mNotified;
    held.unlock();
    mChanged.notify_one();
}

} // namespace JexThreading
