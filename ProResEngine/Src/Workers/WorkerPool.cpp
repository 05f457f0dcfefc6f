/*
 * Hands the numbered jobs of a list to a fixed set of threads through two atomic counters:
 * mUntaken gives out the jobs, mUnfinished tells when the last is done. RunJobs fills in the list,
 * signals one worker and waits. Workers take jobs until none is left, watch briefly for more, then
 * sleep; one that wakes passes the signal on. Taking a job needs no lock; mLock closes the gap
 * between testing a counter and falling asleep.
 */
#include "Workers/WorkerPool.h"

#include <algorithm>
#include <chrono>
#include <emmintrin.h>
#include <new>

using namespace ProResThreads;

// Threads that share a processor would only keep each other from working by watching.
WorkerPool::WorkerPool(uint32_t count, StartHook hook)
    : mHook(hook), mMayWatch(int32_t(count) <= GetCpuCount()), mThreads(count - HasCaller()) {}

// Without a hook the caller counts as a worker: a count of 8 starts 7 threads, and a count of 1
// starts none.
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
        pthread_cond_init(&mAllFinished))
        return false;
    const auto main = [](void* argument) -> void* {
        const Thread& thread = *static_cast<Thread*>(argument);
        thread.pool->WorkerMain(thread.index);
        return nullptr;
    };
    // Set before the first thread starts, because each one counts it down after its hook.
    mUnfinished = uint32_t(mThreads.size()); // with their hooks
    for (Thread& thread : mThreads) {
        thread.pool = this;
        thread.index = mStarted + HasCaller();
        if (pthread_create(&thread.thread, nullptr, main, &thread) != 0)
            return false;
        ++mStarted;
    }
    WaitUntilFinished();
    return true;
}

WorkerPool::~WorkerPool() {
    pthread_mutex_lock(&mLock);
    mQuit = true;
    pthread_cond_broadcast(&mWorkAvailable);
    pthread_mutex_unlock(&mLock);
    for (uint32_t i = 0; i < mStarted; ++i)
        pthread_join(&mThreads[i].thread, nullptr);
    pthread_cond_destroy(&mAllFinished);
    pthread_cond_destroy(&mWorkAvailable);
    pthread_mutex_destroy(&mLock);
}

void WorkerPool::RunJobs(uint32_t jobCount, const Job& job) {
    // The order matters: a watching worker may take a job as soon as mUntaken is above 0, and by
    // then the other three must be in place. jobCount must fit an int32_t.
    mJob = &job;
    mJobCount = jobCount;
    mUnfinished = jobCount;
    mUntaken = int32_t(jobCount);
    // Taking the lock waits for a worker that has found nothing to do but isn't asleep yet;
    // otherwise the signal could come too early and be lost.
    pthread_mutex_lock(&mLock);
    pthread_mutex_unlock(&mLock);
    pthread_cond_signal(&mWorkAvailable);
    if (HasCaller())
        TakeJobs(0);
    WaitUntilFinished();
}

void WorkerPool::TakeJobs(uint32_t worker) {
    while (mUntaken > 0) {
        // Of 5 jobs the first taker gets 5 and runs job 5 - 5 = 0, the last gets 1 and runs job 4.
        // With 0 or less, another thread took the last job after the test above.
        const int32_t untaken = mUntaken--;
        if (untaken <= 0)
            return;
        (*mJob)(worker, mJobCount - uint32_t(untaken));
        FinishOne();
    }
}

void WorkerPool::FinishOne() {
    // Once this reaches 0, RunJobs may return and its job may go away, so a worker must not use
    // mJob after its last count.
    if (--mUnfinished != 0)
        return;
    pthread_mutex_lock(&mLock);
    pthread_cond_signal(&mAllFinished);
    pthread_mutex_unlock(&mLock);
}

// To fall asleep and be woken takes longer than some rows of a picture.
template<typename Condition>
void WorkerPool::Watch(Condition isMet) const {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::microseconds longest{50};
    const Clock::time_point end = Clock::now() + longest;
    while (mMayWatch && !isMet() && Clock::now() < end)
        _mm_pause();
}

void WorkerPool::WaitUntilFinished() {
    const auto isFinished = [&] { return mUnfinished == 0; };
    if (HasCaller()) // otherwise there may be more threads than processors
        Watch(isFinished);
    pthread_mutex_lock(&mLock);
    while (!isFinished())
        pthread_cond_wait(&mAllFinished, &mLock);
    pthread_mutex_unlock(&mLock);
}

// To wake a thread takes its waker longer than some rows of a picture, so each one wakes only two.
void WorkerPool::WakeOthers() {
    for (int i = 0; i < 2 && mUntaken > 0; ++i)
        pthread_cond_signal(&mWorkAvailable);
}

void WorkerPool::WorkerMain(uint32_t worker) noexcept {
    if (mHook) {
        pthread_mutex_lock(&mLock);
        mHook();
        pthread_mutex_unlock(&mLock);
    }
    // Called after the lock is released, because FinishOne may take it itself.
    FinishOne();
    const auto isWanted = [&] { return mUntaken > 0 || mQuit; };
    while (!mQuit) {
        TakeJobs(worker);
        Watch(isWanted);
        // Watch also returns when its time is up, so the condition is tested again.
        if (isWanted())
            continue;
        pthread_mutex_lock(&mLock);
        while (!isWanted())
            pthread_cond_wait(&mWorkAvailable, &mLock);
        pthread_mutex_unlock(&mLock);
        WakeOthers();
    }
}
