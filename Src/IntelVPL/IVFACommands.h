#pragma once

#include <Dravik/OpenCL.h>

#include <cstddef>
#include <vector>

namespace Wendrix::IntelVPL {

// What one copy asks of the GPU. The first failure ends it: later commands aren't enqueued. When
// this is gone the GPU has ended all of them and leaves the caller's memory alone.
class Commands {
public:
    Commands(const Dravik::OpenCL& openCL, cl_command_queue queue)
        : mOpenCL(openCL), mQueue(queue) {}
    ~Commands() {
        if (!mIsDone)
            mOpenCL.clFinish(mQueue);
        for (const cl_event event : mEvents)
            mOpenCL.clReleaseEvent(event);
    }
    Commands(const Commands&) = delete;
    Commands& operator=(const Commands&) = delete;

    bool Succeed() const { return mSucceed; }

    // The arguments of an entry between the queue and the events.
    template<class Entry, class... Arguments>
    void Enqueue(Entry entry, Arguments... arguments) {
        if (mSucceed)
            EnqueueAnyway(entry, arguments...);
    }
    // Also after a failure.
    template<class Entry, class... Arguments>
    void EnqueueAnyway(Entry entry, Arguments... arguments) {
        cl_event event = nullptr;
        mIsDone = false;
        if (!entry || entry(mQueue, arguments..., 0, nullptr, &event) != CL_SUCCESS || !event)
            mSucceed = false;
        if (event)
            mEvents.push_back(event);
    }

    // Two-dimensional, with the kernel's arguments in their order.
    template<class... Arguments>
    void Run(cl_kernel kernel, size_t width, size_t height, const Arguments&... arguments) {
        cl_uint index = 0;
        const auto set = [&](const auto& argument) {
            return mOpenCL.clSetKernelArg(kernel, index++, sizeof(argument), &argument) ==
                   CL_SUCCESS;
        };
        mSucceed = mSucceed && (set(arguments) && ...);
        const size_t size[]{width, height};
        Enqueue(mOpenCL.clEnqueueNDRangeKernel, kernel, 2, nullptr, size, nullptr);
    }

    // Until all are done. Whether all of them succeeded.
    bool Wait() {
        if (mSucceed && !mEvents.empty())
            mSucceed = mIsDone =
                mOpenCL.clWaitForEvents(cl_uint(mEvents.size()), mEvents.data()) == CL_SUCCESS;
        return mSucceed;
    }

private:
    const Dravik::OpenCL& mOpenCL;
    const cl_command_queue mQueue;
    std::vector<cl_event> mEvents;
    bool mSucceed = true;
    bool mIsDone = true;
};

} // namespace Wendrix::IntelVPL
