// What a session's encoder and video processing do, one frame after the other: none is read before
// it was written.
#pragma once

#include "Worker.h"

#include <future>

namespace VPLRuntime {

class FrameQueue {
public:
    // Tasks own all that they use; it is theirs until they are done or dropped.
    template<class Task>
    void Add(Task task) {
        mWorker.Add(std::packaged_task<void()>(std::move(task)));
    }

    size_t WaitingTasks() const { return mWorker.WaitingJobs(); }

    // Returns when everything that was added before is gone.
    void Finish() {
        std::packaged_task<void()> last([] {});
        const std::future<void> isDone = last.get_future();
        mWorker.Add(std::move(last));
        isDone.wait();
    }

private:
    Worker<std::packaged_task<void()>> mWorker{[](std::packaged_task<void()> task) { task(); }};
};

// As many may wait before the hardware says that it is busy.
inline constexpr size_t kMostWaiting = 4;

} // namespace VPLRuntime
