// Workers take a client's tasks and run them, at once or on the pool.
#pragma once

#include "Threading/ThreadPool.h"

#include <atomic>
#include <cstdint>
#include <memory>

namespace JexThreading {

// Task functions must not throw.
class Worker {
public:
    virtual ~Worker() = default;

    // Copies the task. After a failure no more tasks are taken: the failed task's result comes
    // back.
    virtual uint32_t Schedule(const Task& task) = 0;
    // Returns when every task of this worker has run. One thread at a time.
    virtual void Wait() = 0;

    // The last result other than 0 that a task returned; never reset.
    uint32_t GetResult() const { return mResult.load(std::memory_order_relaxed); }

protected:
    uint32_t Run(const Task& task);

private:
    std::atomic<uint32_t> mResult{0};
};

// Runs each task inside Schedule.
class InlineWorker final : public Worker {
public:
    uint32_t Schedule(const Task& task) override;
    void Wait() override {}
};

// Runs tasks on the process-wide pool; Wait helps with those that no thread has taken yet.
class GenericWorker final : public Worker {
public:
    explicit GenericWorker(std::shared_ptr<ThreadPool> pool = GetThreadPool());
    ~GenericWorker() override; // waits

    uint32_t Schedule(const Task& task) override;
    void Wait() override;

private:
    struct Work;
    std::shared_ptr<Work> mWork;
    std::shared_ptr<ThreadPool> mPool;
};

// Kind 0 uses the pool, kind 3 runs inline; any other throws the integer -1.
std::unique_ptr<Worker> CreateWorker(uint32_t kind);

} // namespace JexThreading
