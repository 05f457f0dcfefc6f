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
    uint32_t ThreadCount() const { return static_cast<uint32_t>(mThreads.size()); }

private:
    TaskQueue mQueue;
    std::vector<std::thread> mThreads;
};

// The processors that this process may use, at least 1.
uint32_t GetProcessorCount();

// One thread a processor, made on first use.
std::shared_ptr<ThreadPool> GetThreadPool();
// Only the first call with a cap other than 0 counts, and only for a pool made afterwards.
void SetMaxThreads(uint32_t cap);
// Returns when every thread has ended. The next GetThreadPool makes a new pool.
void DestroyThreadPool();

} // namespace JexThreading
