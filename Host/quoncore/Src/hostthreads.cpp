#include "hostthreads.h"

#include <algorithm>
#include <system_error>

namespace quoncore::threads {

HostThreads& HostThreads::Instance() {
    static NeverDestroyed<HostThreads> threads;
    return *threads;
}

bool HostThreads::Start(OneTimeFunction function) {
    const std::scoped_lock lock(mMutex);
    const auto entry = mThreads.emplace(mThreads.end());
    try {
        entry->thread = std::thread([this, entry, work = std::move(function)]() mutable {
            work();
            const std::scoped_lock leaving(mMutex);
            if (entry->isAwaited)
                return;
            entry->thread.detach();
            mThreads.erase(entry);
        });
        return true;
    } catch (const std::system_error&) {
        mThreads.erase(entry);
        return false;
    }
}

void HostThreads::Add(const std::shared_ptr<TaskQueue>& queue) {
    std::unique_lock lock(mMutex);
    if (mIsClosed) {
        lock.unlock();
        queue->Terminate();
        return;
    }
    mQueues.push_back(queue);
    if (mQueues.size() < mForgetQueuesAt)
        return;
    std::erase_if(mQueues, [](const auto& known) { return known.expired(); });
    mForgetQueuesAt = std::max<size_t>(64, 2 * mQueues.size());
}

void HostThreads::Open() {
    const std::scoped_lock lock(mMutex);
    mIsClosed = false;
}

void HostThreads::Close() {
    std::vector<std::shared_ptr<TaskQueue>> queues;
    {
        const std::scoped_lock lock(mMutex);
        mIsClosed = true;
        for (const auto& known : mQueues)
            if (auto queue = known.lock())
                queues.push_back(std::move(queue));
    }
    for (const auto& queue : queues)
        queue->Terminate();
    for (const auto& queue : queues)
        queue->Flush();
    queues.clear();

    std::list<Thread> threads;
    {
        const std::scoped_lock lock(mMutex);
        threads.swap(mThreads);
        // A task that ends the session, or the process, can't wait for its own thread.
        const auto own = std::ranges::find(threads, std::this_thread::get_id(),
                                           [](const Thread& each) { return each.thread.get_id(); });
        if (own != threads.end())
            mThreads.splice(mThreads.end(), threads, own);
        for (Thread& thread : threads)
            thread.isAwaited = true;
    }
    for (Thread& thread : threads)
        thread.thread.join();
}

} // namespace quoncore::threads
