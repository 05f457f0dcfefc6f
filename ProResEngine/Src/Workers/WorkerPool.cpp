#include "Workers/WorkerPool.h"

#include <algorithm>
#include <new>

using namespace ProResThreads;

std::unique_ptr<WorkerPool> WorkerPool::Create(int32_t count, StartHook hook) {
    if (count < 1)
        return nullptr;
    std::unique_ptr<WorkerPool> pool(new WorkerPool(uint32_t(count), hook));
    return pool->StartThreads() ? std::move(pool) : nullptr;
}

std::unique_ptr<WorkerPool> WorkerPool::Start(int32_t wantedCount, StartHook hook) {
    constexpr int32_t maxCount = 64;
    std::unique_ptr<WorkerPool> pool =
        Create(std::min(wantedCount < 1 ? GetCpuCount() : wantedCount, maxCount), hook);
    if (!pool)
        throw std::bad_alloc();
    return pool;
}

bool WorkerPool::StartThreads() {
    if (pthread_mutex_init(&mLock) || pthread_cond_init(&mWorkAvailable) ||
        pthread_cond_init(&mAllIdle))
        return false;
    const auto main = [](void* argument) -> void* {
        const Worker& worker = *static_cast<Worker*>(argument);
        worker.pool->WorkerMain(worker.index);
        return nullptr;
    };
    pthread_mutex_lock(&mLock);
    for (Worker& worker : mWorkers) {
        worker.pool = this;
        worker.index = mStarted;
        if (pthread_create(&worker.thread, nullptr, main, &worker) != 0)
            break;
        ++mStarted;
    }
    const bool complete = mStarted == mWorkers.size();
    if (complete)
        WaitUntilIdle();
    pthread_mutex_unlock(&mLock);
    return complete;
}

WorkerPool::~WorkerPool() {
    pthread_mutex_lock(&mLock);
    mQuit = true;
    pthread_cond_broadcast(&mWorkAvailable);
    pthread_mutex_unlock(&mLock);
    for (uint32_t i = 0; i < mStarted; ++i)
        pthread_join(&mWorkers[i].thread, nullptr);
    pthread_cond_destroy(&mAllIdle);
    pthread_cond_destroy(&mWorkAvailable);
    pthread_mutex_destroy(&mLock);
}

void WorkerPool::RunJobs(uint32_t jobCount, const Job& job) {
    if (mWorkers.size() == 1 && !mHook) {
        // The caller would only wait, on a busy machine twice: for the worker to wake, and to wake
        // itself. A worker that a hook has prepared does the work, though.
        for (uint32_t i = 0; i < jobCount; ++i)
            job(0, i);
        return;
    }
    pthread_mutex_lock(&mLock);
    mJob = &job;
    mNextJob = 0;
    mEndJob = jobCount;
    pthread_cond_broadcast(&mWorkAvailable);
    WaitUntilIdle();
    pthread_mutex_unlock(&mLock);
}

void WorkerPool::WaitUntilIdle() {
    mBusy = true;
    while (mBusy)
        pthread_cond_wait(&mAllIdle, &mLock);
}

void WorkerPool::WorkerMain(uint32_t worker) noexcept {
    pthread_mutex_lock(&mLock);
    if (mHook)
        mHook();
    while (!mQuit) {
        while (mNextJob != mEndJob) {
            const uint32_t job = mNextJob++;
            pthread_mutex_unlock(&mLock);
            (*mJob)(worker, job);
            pthread_mutex_lock(&mLock);
        }
        if (++mIdleCount == mWorkers.size() && mBusy) {
            mBusy = false;
            pthread_cond_signal(&mAllIdle);
        }
        pthread_cond_wait(&mWorkAvailable, &mLock);
        --mIdleCount;
    }
    pthread_mutex_unlock(&mLock);
}
