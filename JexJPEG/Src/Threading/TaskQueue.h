// A queue that several threads push to and take from, oldest task first.
#pragma once

#include <JexJPEG/Records.h>

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace JexThreading {

class TaskQueue {
public:
    // False once the queue is closed.
    bool Push(const Task& task);
    // Waits for a task. Nothing once the queue is closed and empty.
    std::optional<Task> Pop();
    // Tasks already queued can still be taken.
    void Close();

private:
    // Waking a thread costs its waker several microseconds, so no more are on their way than there
    // are tasks. None waits for another to arrive: the system may keep one from running for
    // milliseconds. Releases the lock if it wakes one.
    void WakeNext(std::unique_lock<std::mutex>& held);

    std::mutex mLock;
    std::condition_variable mChanged;
    std::deque<Task> mTasks;
    uint32_t mSleeping = 0;
    uint32_t mNotified = 0; // of those, woken and not back yet
    bool mClosed = false;
};

} // namespace JexThreading
