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
        const Thread& thread = *static_cast<Thread*>(argument);
        thread.pool->WorkerMain(thread.index);
        return nullptr;
    };
    pthread_mutex_lock(&mLock);
    for (Thread& thread : mThreads) {
        thread.pool = this;
        thread.index = mStarted + HasCaller();
        if (pthread_create(&thread.thread, nullptr, main, &thread) != 0)
            break;
        ++mStarted;
    }
    const bool complete = mStarted == mThreads.size();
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
        pthread_join(&mThreads[i].thread, nullptr);
    pthread_cond_destroy(&mAllIdle);
    pthread_cond_destroy(&mWorkAvailable);
    pthread_mutex_destroy(&mLock);
}

void WorkerPool::RunJobs(uint32_t jobCount, const Job& job) {
    pthread_mutex_lock(&mLock);
    mJob = &job;
    mNextJob = 0;
    mEndJob = jobCount;
    pthread_cond_broadcast(&mWorkAvailable);
    if (HasCaller())
        TakeJobs(0);
    WaitUntilIdle();
    pthread_mutex_unlock(&mLock);
}

void WorkerPool::TakeJobs(uint32_t worker) {
    while (mNextJob != mEndJob) {
        const uint32_t job = mNextJob++;
        pthread_mutex_unlock(&mLock);
        (*mJob)(worker, job);
        pthread_mutex_lock(&mLock);
    }
}

// A thread that sleeps through all jobs is idle as well.
void WorkerPool::WaitUntilIdle() {
    while (mNextJob != mEndJob || mIdleCount != mThreads.size())
        pthread_cond_wait(&mAllIdle, &mLock);
}

void WorkerPool::WorkerMain(uint32_t worker) noexcept {
    pthread_mutex_lock(&mLock);
    if (mHook)
        mHook();
    while (!mQuit) {
        TakeJobs(worker);
        if (++mIdleCount == mThreads.size())
            pthread_cond_signal(&mAllIdle);
        pthread_cond_wait(&mWorkAvailable, &mLock);
        --mIdleCount;
    }
    pthread_mutex_unlock(&mLock);
}
