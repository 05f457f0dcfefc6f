#include "Dravik/Completion.h"

#include <utility>

namespace Dravik {

void Completion::Set() {
    std::vector<std::function<void()>> functions;
    {
        const std::scoped_lock lock(mMutex);
        mIsSet = true;
        functions.swap(mFunctions);
        mHappened.notify_all();
    }
    for (const std::function<void()>& function : functions)
        function();
}

bool Completion::IsSet() const {
    const std::scoped_lock lock(mMutex);
    return mIsSet;
}

void Completion::Wait() const {
    std::unique_lock lock(mMutex);
    mHappened.wait(lock, [&] { return mIsSet; });
}

bool Completion::WaitFor(std::chrono::nanoseconds time) const {
    std::unique_lock lock(mMutex);
    return mHappened.wait_for(lock, time, [&] { return mIsSet; });
}

void Completion::CallWhenSet(std::function<void()> function) {
    {
        const std::scoped_lock lock(mMutex);
        if (!mIsSet) {
            mFunctions.push_back(std::move(function));
            return;
        }
    }
    function();
}

} // namespace Dravik
