#include "Dravik/CommandQueue.h"

#include "Dravik/Completion.h"
#include "Results.h"

#include <utility>

namespace Dravik {

namespace {

class QueueEvent final : public Event {
public:
    void Complete() { mCompletion.Set(); }

    bool IsComplete() const override { return mCompletion.IsSet(); }
    void Wait() override { mCompletion.Wait(); }
    void CallWhenComplete(std::function<void()> function) override {
        mCompletion.CallWhenSet(std::move(function));
    }

private:
    Completion mCompletion;
};

bool FitsKernel(const KernelArguments& arguments, const Kernel& kernel) {
    if (arguments.Finish() < 0 || arguments.Count() != kernel.argumentSizes.size())
        return false;
    for (size_t i = 0; i < arguments.Count(); ++i)
        if (arguments.Get(i).size() != kernel.argumentSizes[i])
            return false;
    return true;
}

bool IsEmpty(const LaunchGrid& grid) {
    return !grid.groupsX || !grid.groupsY || !grid.groupWidth || !grid.groupHeight;
}

} // namespace

CommandQueue::~CommandQueue() {
    std::unique_lock lock(mMutex);
    mHolds = 0;
    Run(lock);
}

std::shared_ptr<KernelArguments> CommandQueue::MakeArguments(const std::shared_ptr<const Kernel>&,
                                                             size_t expectedCount) const {
    return std::make_shared<KernelArguments>(expectedCount);
}

int32_t CommandQueue::Enqueue(const std::shared_ptr<const Kernel>& kernel,
                              const std::shared_ptr<KernelArguments>& arguments,
                              const LaunchGrid& grid) {
    if (!kernel || !kernel->function || !arguments || !FitsKernel(*arguments, *kernel) ||
        IsEmpty(grid) || !mDevice.Accepts(DeviceCall::Launch))
        return kResult_Failed;
    Post([function = kernel->function, copy = *arguments, grid] {
        for (uint32_t row = 0; row < grid.groupsY; ++row)
            function(copy, {grid.groupsX * grid.groupWidth, row * grid.groupHeight,
                            (row + 1) * grid.groupHeight});
    });
    return kResult_Success;
}

std::shared_ptr<Event> CommandQueue::RecordEvent() {
    auto event = std::make_shared<QueueEvent>();
    Post([event] { event->Complete(); });
    return event;
}

void CommandQueue::Post(std::function<void()> work) {
    std::unique_lock lock(mMutex);
    mWork.push_back(std::move(work));
    Run(lock);
}

void CommandQueue::Hold() {
    const std::scoped_lock lock(mMutex);
    ++mHolds;
}

void CommandQueue::Release() {
    std::unique_lock lock(mMutex);
    --mHolds;
    Run(lock);
}

void CommandQueue::Run(std::unique_lock<std::mutex>& lock) {
    if (std::exchange(mIsRunning, true))
        return;
    while (mHolds == 0 && !mWork.empty()) {
        std::function<void()> work = std::move(mWork.front());
        mWork.pop_front();
        lock.unlock();
        work();
        work = nullptr;
        lock.lock();
    }
    mIsRunning = false;
}

} // namespace Dravik
