#pragma once

#include "AMF/Export.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>

namespace amf {

AMF_API void amf_sleep(uint32_t milliseconds);

// One thread may lock it several times.
class AMFCriticalSection {
public:
    void Lock() { mMutex.lock(); }
    void Unlock() { mMutex.unlock(); }

private:
    std::recursive_mutex mMutex;
};

class AMFLock {
public:
    explicit AMFLock(AMFCriticalSection& section) : mSection(section) { mSection.Lock(); }
    ~AMFLock() { mSection.Unlock(); }
    AMFLock(const AMFLock&) = delete;
    AMFLock& operator=(const AMFLock&) = delete;

private:
    AMFCriticalSection& mSection;
};

// A thread that can be started again after each stop. One thread at a time starts and stops it.
class AMF_API AMFThread {
public:
    AMFThread() = default;
    // A derived class stops it in its own destructor. On the thread itself it returns at once, and
    // the thread ends when Run returns, which must not touch the object any more.
    virtual ~AMFThread();
    AMFThread(const AMFThread&) = delete;
    AMFThread& operator=(const AMFThread&) = delete;

    virtual bool Start(); // false when it runs already
    virtual bool RequestStop();
    virtual bool WaitForStop(); // false, and no wait, on the thread itself
    virtual bool StopRequested();
    virtual bool IsRunning();

protected:
    virtual void Run() = 0;                   // returns soon after a stop was requested
    virtual bool Init() { return true; }      // on the new thread; false: Run isn't called
    virtual bool Terminate() { return true; } // by the thread that stops it, after Run

private:
    struct State {
        std::atomic<bool> isStopRequested = false;
        std::atomic<bool> isRunning = true;
    };

    bool IsThisThread() const { return mThread.get_id() == std::this_thread::get_id(); }

    std::shared_ptr<State> mState; // the thread may outlive the object
    std::thread mThread;
};

} // namespace amf
