#include "Threading/ThreadPool.h"

#include <JexJPEG/Functions.h>

#include <algorithm>
#include <mutex>
#include <utility>

#ifdef __linux__
#include <sched.h>
#endif

namespace JexThreading {

namespace {

struct ProcessPool {
    std::mutex lock;
    std::shared_ptr<ThreadPool> pool;
    uint32_t maxThreads = 0;
    std::mutex destruction; // whoever comes second returns no earlier
};

// Never destroyed: pool threads and late decoders may outlive the static objects.
ProcessPool& Process() {
    static ProcessPool& process = *new ProcessPool;
    return process;
}

} // namespace

std::thread ThreadPool::StartThread(TaskQueue& queue) {
    return std::thread([&queue] {
        while (const auto task = queue.Pop())
            task->function(task->context);
    });
}

ThreadPool::ThreadPool(uint32_t threadCount, ThreadStarter start) {
    mThreads.reserve(threadCount);
    try {
        while (mThreads.size() < threadCount)
            mThreads.push_back(start(mQueue));
    } catch (...) {
        Shutdown();
        throw -1;
    }
}

ThreadPool::~ThreadPool() {
    Shutdown();
}

void ThreadPool::Shutdown() {
    mQueue.Close();
    for (auto& thread : mThreads)
        if (thread.joinable())
            thread.join();
}

uint32_t GetProcessorCount() {
#ifdef __linux__
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0)
        return uint32_t(std::max(CPU_COUNT(&allowed), 1));
#endif
    return std::max(std::thread::hardware_concurrency(), 1u);
}

std::shared_ptr<ThreadPool> GetThreadPool() {
    auto& process = Process();
    std::lock_guard lock(process.lock);
    if (!process.pool) {
        uint32_t threadCount = GetProcessorCount();
        if (process.maxThreads != 0)
            threadCount = std::min(threadCount, process.maxThreads);
        process.pool = std::make_shared<ThreadPool>(threadCount);
    }
    return process.pool;
}

void SetMaxThreads(uint32_t cap) {
    auto& process = Process();
    std::lock_guard lock(process.lock);
    if (process.maxThreads == 0)
        process.maxThreads = cap;
}

void DestroyThreadPool() {
    auto& process = Process();
    const std::lock_guard destruction(process.destruction);
    std::shared_ptr<ThreadPool> pool;
    {
        std::lock_guard lock(process.lock);
        pool = std::exchange(process.pool, nullptr);
    }
    // Workers that still hold it run their tasks themselves from now on.
    if (pool)
        pool->Shutdown();
}

} // namespace JexThreading
