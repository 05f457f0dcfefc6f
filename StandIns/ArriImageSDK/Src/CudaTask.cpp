/*
 * Runs a function on the host in the order of a CUDA stream and gives its state as a future. Start
 * puts the function into the stream and then records an event behind it; isReady and wait look at
 * that event, and only after it has completed at the failure flag. The destructor waits too,
 * because the stream holds a bare pointer to the task.
 */
#include "CudaTask.h"

#include "Object.h"

#include <CUDA/Runtime.h>

#include <exception>
#include <utility>

namespace ArriImageSdk::Platform {

namespace {

class CudaTask final : public Object<ITaskFuture> {
public:
    explicit CudaTask(std::function<void()> work) : Object("ARRI task"), mWork(std::move(work)) {}
    ~CudaTask() override {
        if (!mEvent)
            return;
        // Run may still be using this object, so its members must last until the event has
        // completed. Dropping the last share can therefore block.
        cudaEventSynchronize(mEvent);
        cudaEventDestroy(mEvent);
    }

    bool Start(cudaStream_t stream) {
        const auto run = [](void* task) { static_cast<CudaTask*>(task)->Run(); };
        if (cudaEventCreateWithFlags(&mEvent, cudaEventDisableTiming) != cudaSuccess)
            return false;
        if (cudaLaunchHostFunc(stream, run, this) != cudaSuccess)
            return false;
        // Recorded after the function, the event can't complete before Run has returned.
        if (cudaEventRecord(mEvent, stream) == cudaSuccess)
            return true;
        cudaStreamSynchronize(stream); // the work has begun
        return false;
    }

    TaskStatus isReady() const override {
        switch (cudaEventQuery(mEvent)) {
        case cudaSuccess:
            return Outcome();
        case cudaErrorNotReady:
            return TaskStatus::Pending;
        default:
            return TaskStatus::Failed;
        }
    }
    Result result() const override { return Result::success(); }
    TaskStatus wait() const override {
        return cudaEventSynchronize(mEvent) == cudaSuccess ? Outcome() : TaskStatus::Failed;
    }

private:
    void Run() {
        // The CUDA runtime calls this, so a std::exception is turned into a failed status instead
        // of passing into it.
        try {
            mWork();
        } catch (const std::exception&) {
            mHasFailed = true; // the event tells others
        }
    }
    TaskStatus Outcome() const { return mHasFailed ? TaskStatus::Failed : TaskStatus::Complete; }

    const std::function<void()> mWork;
    cudaEvent_t mEvent = nullptr;
    bool mHasFailed = false;
};

} // namespace

SharedPtr<ITaskFuture> StartOnStream(const ICudaCommandQueueProvider& queue,
                                     std::function<void()> work) {
    const auto task = makeShared<CudaTask>(std::move(work));
    // On a refusal the local share is the last one, and the task is destroyed on return.
    if (!task->Start(queue.stream()))
        return {};
    return task;
}

} // namespace ArriImageSdk::Platform
