#pragma once

#include "quoncore/Export.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace WinServices {

// A signal between threads, such as a driver's that work is done. It stays until somebody has
// waited for it, or until it is reset.
class QUON_API Event {
public:
    // An automatic event lets one waiter through for each signal; a manual one lets everybody
    // through until it is reset.
    enum class ResetMode { Automatic, Manual };

    explicit Event(ResetMode mode = ResetMode::Automatic, bool signaled = false)
        : mMode(mode), mIsSignaled(signaled) {}
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void Set(); // a second signal before the first was taken adds nothing
    void Reset();
    // Whether the signal came in time; 0 only looks.
    bool WaitFor(std::chrono::milliseconds timeout);

private:
    std::mutex mMutex;
    std::condition_variable mSignaled;
    const ResetMode mMode;
    bool mIsSignaled;
};

} // namespace WinServices
