// The process-wide threads that run the library's parallel work.
#pragma once

#include "Threading/TaskQueue.h"

#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

namespace JexThreading {

class ThreadPool {
public:
    using ThreadStarter = std::thread (*)(TaskQueue& queue);
    static std::thread StartThread(TaskQueue& queue);

    // Throws the integer -1 when a thread can't be started; those started before have ended then.
    explicit ThreadPool(uint32_t threadCount, ThreadStarter start = StartThread);
    ~ThreadPool();

    // False once the pool has been shut down.
    bool Submit(const Task& task) { return mQueue.Push(task); }
    // Runs what is queued, then ends the threads. Must not be called from a task.
    void Shutdown();
    uint32_t ThreadCount() const { return uint32_t(mThreads.size()); }

private:
    TaskQueue mQueue;
    std::vector<std::thread> mThreads;
};

// The processors that this process may use, at least 1.
uint32_t GetProcessorCount();

// Made on first use, and again after DestroyThreadPool.
std::shared_ptr<ThreadPool> GetThreadPool();

} // namespace JexThreading
