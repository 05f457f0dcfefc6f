// Threads for one picture after the other.
#pragma once

#include "RawCamera/Mosaic.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace RawCamera {

// Threads that stay from picture to picture. One caller at a time.
class RAWCAMERA_API WorkerTeam {
public:
    explicit WorkerTeam(int32_t threads); // the caller is one of them
    ~WorkerTeam();

    size_t Size() const { return mThreads.size() + 1; }

    // Each job from 0 to count - 1 once, with the number of its thread, from 0 to Size() - 1. The
    // work must not throw.
    using Work = std::function<void(int32_t job, size_t thread)>;
    void Run(int32_t count, const Work& work);

private:
    void Help(size_t thread);
    void Serve(size_t thread);

    std::mutex mMutex;
    std::condition_variable mChanged;
    const Work* mWork = nullptr;
    int32_t mCount = 0;
    std::atomic<int32_t> mNext{0};
    uint64_t mRun = 0;
    size_t mBusy = 0;
    bool mEnds = false;
    std::vector<std::thread> mThreads;
};

} // namespace RawCamera
