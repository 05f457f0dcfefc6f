#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

namespace VPLRuntime {

// One thread that does jobs in their order. At the end it finishes the one in hand; the others are
// dropped, as is one that finds no memory.
template<class Job>
class Worker {
public:
    explicit Worker(std::function<void(Job)> work)
        : mWork(std::move(work)), mThread([this](const std::stop_token& stop) { Run(stop); }) {}

    void Add(Job job) {
        const std::scoped_lock lock(mMutex);
        mJobs.push_back(std::move(job));
        mChanged.notify_one();
    }

    // Those that nobody has begun.
    size_t WaitingJobs() const {
        const std::scoped_lock lock(mMutex);
        return mJobs.size();
    }

private:
    void Run(const std::stop_token& stop) {
        std::unique_lock lock(mMutex);
        while (mChanged.wait(lock, stop, [this] { return !mJobs.empty(); }) &&
               !stop.stop_requested()) {
            Job job = std::move(mJobs.front());
            mJobs.pop_front();
            lock.unlock();
            try {
                mWork(std::move(job));
            } catch (const std::bad_alloc&) {
            }
            lock.lock();
        }
    }

    const std::function<void(Job)> mWork;
    mutable std::mutex mMutex;
    std::condition_variable_any mChanged;
    std::deque<Job> mJobs;
    std::jthread mThread; // goes first
};

} // namespace VPLRuntime
