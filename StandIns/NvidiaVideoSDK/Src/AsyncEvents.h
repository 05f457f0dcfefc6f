#pragma once

#include <Calls/Calls.h>
#include <WinServices/Event.h>

#include <map>
#include <mutex>

namespace NvidiaVideoSDK {

// The program's events that a session may signal. It owns them, and may destroy an event as soon as
// that is unregistered, whatever the session still does.
class AsyncEvents {
public:
    // Both are false when there is nothing to change.
    bool Register(void* event) {
        const std::scoped_lock lock(mMutex);
        return event && mEvents.try_emplace(event, "encoder event").second;
    }
    bool Unregister(void* event) {
        const std::scoped_lock lock(mMutex);
        return mEvents.erase(event) > 0;
    }

    bool Has(void* event) {
        const std::scoped_lock lock(mMutex);
        return mEvents.contains(event);
    }
    void Signal(void* event) {
        const std::scoped_lock lock(mMutex);
        if (mEvents.contains(event))
            static_cast<WinServices::Event*>(event)->Set();
    }

private:
    std::mutex mMutex;
    std::map<void*, Calls::Alive> mEvents;
};

} // namespace NvidiaVideoSDK
