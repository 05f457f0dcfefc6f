#include "Threading/Workers.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace JexThreading {

uint32_t Worker::Run(const Task& task) {
    const uint32_t result = task.function(task.context);
    uint32_t none = 0;
    if (result != 0)
        mResult.compare_exchange_strong(none, result, std::memory_order_relaxed);
    return result;
}

uint32_t InlineWorker::Schedule(const Task& task) {
    const uint32_t failure = GetResult();
    return failure != 0 ? failure : Run(task);
}

// The tasks stay with their worker; the pool only gets a ticket for each, good for one task. So
// Wait needs no pool thread to wake up, and a ticket that comes too late finds nothing to do.
struct GenericWorker::Work {
    std::mutex lock;
    std::condition_variable changed;
    std::deque<Task> tasks;
    uint32_t running = 0;
    GenericWorker* worker; // valid while a task is queued or running

    explicit Work(GenericWorker* owner) : worker(owner) {}

    // Takes and runs the oldest task. The lock is held on entry and on return.
    void RunNext(std::unique_lock<std::mutex>& held) {
        const Task task = tasks.front();
        tasks.pop_front();
        ++running;
        held.unlock();
        worker->Run(task);
        held.lock();
        if (--running == 0 && tasks.empty())
            changed.notify_all();
    }

    static uint32_t RedeemTicket(void* context) {
        const std::unique_ptr<std::shared_ptr<Work>> ticket(
            static_cast<std::shared_ptr<Work>*>(context));
        Work& work = **ticket;
        std::unique_lock held(work.lock);
        if (!work.tasks.empty())
            work.RunNext(held);
        return 0;
    }
};

GenericWorker::GenericWorker(std::shared_ptr<ThreadPool> pool)
    : mWork(std::make_shared<Work>(this)), mPool(std::move(pool)) {}

GenericWorker::~GenericWorker() {
    Wait();
}

uint32_t GenericWorker::Schedule(const Task& task) {
    if (const uint32_t failure = GetResult())
        return failure;
    auto ticket = std::make_unique<std::shared_ptr<Work>>(mWork);
    {
        std::lock_guard lock(mWork->lock);
        mWork->tasks.push_back(task);
        mWork->changed.notify_all();
    }
    // From here on the task is safe: without a ticket it runs in Wait.
    try {
        if (mPool->Submit({ticket.get(), Work::RedeemTicket, task.name}))
            ticket.release();
    } catch (const std::bad_alloc&) {
    }
    return 0;
}

void GenericWorker::Wait() {
    std::unique_lock held(mWork->lock);
    while (true)
        if (!mWork->tasks.empty())
            mWork->RunNext(held);
        else if (mWork->running != 0)
            mWork->changed.wait(held);
        else
            return;
}

std::unique_ptr<Worker> CreateWorker(uint32_t kind) {
    switch (kind) {
    case 0:
        return std::make_unique<GenericWorker>();
    case 3:
        return std::make_unique<InlineWorker>();
    default:
        throw -1;
    }
}

} // namespace JexThreading
