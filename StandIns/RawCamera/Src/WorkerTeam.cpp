/*
 * Spreads numbered jobs over a fixed set of threads, with the caller of Run as number 0. Run sets
 * the work under the mutex and raises mRun; threads waiting in Serve notice the new number and
 * take jobs in Help until mNext reaches the count.
 */
#include "RawCamera/WorkerTeam.h"

namespace RawCamera {

WorkerTeam::WorkerTeam(int32_t threads) {
    for (int32_t i = 1; i < threads; ++i)
        mThreads.emplace_back([this, i] { Serve(size_t(i)); });
}

WorkerTeam::~WorkerTeam() {
    {
        const std::scoped_lock lock(mMutex);
        mEnds = true;
    }
    mChanged.notify_all();
    for (std::thread& thread : mThreads)
        thread.join();
}

void WorkerTeam::Run(int32_t count, const Work& work) {
    {
        const std::scoped_lock lock(mMutex);
        mWork = &work;
        mCount = count;
        mNext = 0;
        // Each thread counts itself out, even if it found no job, so none still uses `work` when
        // Run returns.
        mBusy = mThreads.size();
        ++mRun;
    }
    mChanged.notify_all();
    Help(0);
    std::unique_lock lock(mMutex);
    mChanged.wait(lock, [this] { return mBusy == 0; });
}

void WorkerTeam::Help(size_t thread) {
    for (int32_t job; (job = mNext++) < mCount;)
        (*mWork)(job, thread);
}

void WorkerTeam::Serve(size_t thread) {
    std::unique_lock lock(mMutex);
    for (uint64_t served = 0;;) {
        mChanged.wait(lock, [&] { return mEnds || mRun != served; });
        if (mEnds)
            return;
        served = mRun;
        lock.unlock();
        Help(thread);
        lock.lock();
        if (--mBusy == 0)
            mChanged.notify_all();
    }
}

} // namespace RawCamera
