#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace Wendrix::IntelVPL {

// Who is using a session at the moment, so that it can end under nobody.
class SessionUse {
public:
    enum class Purpose {
        Work,       // of the library: it ends by itself
        Completion, // a function of the host's, which may do anything, end the session included
    };

    class Visit {
    public:
        Visit(SessionUse& use, Purpose purpose)
            : mUse(use), mPurpose(purpose), mIsAllowed(use.Enter(purpose)) {}
        ~Visit() {
            if (mIsAllowed)
                mUse.Leave(mPurpose);
        }
        Visit(const Visit&) = delete;
        Visit& operator=(const Visit&) = delete;

        explicit operator bool() const { return mIsAllowed; } // false: the session has ended

    private:
        SessionUse& mUse;
        const Purpose mPurpose;
        const bool mIsAllowed;
    };

    // Nobody gets in any more. Returns when nobody else works inside. Completion functions aren't
    // waited for: they may want a lock that the caller holds.
    void Close();

    bool IsClosed() const;
    bool IsInCompletion() const; // the calling thread

private:
    struct Visitor {
        std::thread::id thread;
        Purpose purpose;

        bool operator==(const Visitor&) const = default;
    };

    bool Enter(Purpose purpose);
    void Leave(Purpose purpose);

    mutable std::mutex mMutex;
    std::condition_variable mLeft;
    std::vector<Visitor> mInside;
    bool mIsClosed = false;
};

} // namespace Wendrix::IntelVPL
