#pragma once

#include "quoncore/Export.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

namespace Dravik {

// Something that happens once. Any thread may call.
class QUON_API Completion {
public:
    void Set();
    bool IsSet() const;
    void Wait() const;
    bool WaitFor(std::chrono::nanoseconds time) const; // whether it is set
    // Calls the function once, on the thread that sets this or, when it is set, at once.
    void CallWhenSet(std::function<void()> function);

private:
    mutable std::mutex mMutex;
    mutable std::condition_variable mHappened;
    bool mIsSet = false;
    std::vector<std::function<void()>> mFunctions;
};

} // namespace Dravik
