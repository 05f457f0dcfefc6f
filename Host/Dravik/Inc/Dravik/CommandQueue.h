// What a device has to do, in order.
#pragma once

#include "Dravik/Event.h"
#include "Dravik/Kernel.h"
#include "Dravik/KernelArguments.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace Dravik {

// Belongs to its device. Any thread may call; the work of one runs after all that was enqueued
// before.
//
// Work may still be waiting when a call returns, so all memory that it reads or writes has to stay
// until an event that was recorded behind it is complete (AddEventPoll).
class QUON_API CommandQueue {
public:
    explicit CommandQueue(Device& device) : mDevice(device) {}
    ~CommandQueue(); // after the last work
    CommandQueue(const CommandQueue&) = delete;
    CommandQueue& operator=(const CommandQueue&) = delete;

    // An empty list of arguments; the count is a hint.
    std::shared_ptr<KernelArguments> MakeArguments(const std::shared_ptr<const Kernel>& kernel,
                                                   size_t expectedCount) const;

    // 0, or a negative value: no kernel, an empty grid, arguments that don't fit the kernel, or a
    // kernel in OpenCL C, which runs on the device's OpenCL queue. The arguments are copied.
    int32_t Enqueue(const std::shared_ptr<const Kernel>& kernel,
                    const std::shared_ptr<KernelArguments>& arguments, const LaunchGrid& grid);

    // Complete when everything enqueued so far is done.
    std::shared_ptr<Event> RecordEvent();

    // For this library: work that is no kernel.
    void Post(std::function<void()> work);

private:
    friend class SoftwareDevice;

    void Hold();
    void Release();
    void Run(std::unique_lock<std::mutex>& lock);

    Device& mDevice;
    std::mutex mMutex;
    std::deque<std::function<void()>> mWork;
    int mHolds = 0;
    bool mIsRunning = false; // a thread is at work and will take what comes
};

} // namespace Dravik
