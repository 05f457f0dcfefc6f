#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace Wendrix::IntelVPL {

// Pictures that somebody may want to wait for. Each is in the group while its member lives: until
// its completion function has returned, or until it was dropped.
class PictureGroup {
    struct State {
        std::mutex mutex;
        std::condition_variable becameEmpty;
        int members = 0;
    };

public:
    class Member {
    public:
        explicit Member(const PictureGroup& group) : mState(group.mState) {
            const std::scoped_lock lock(mState->mutex);
            ++mState->members;
        }
        ~Member() {
            const std::scoped_lock lock(mState->mutex);
            if (--mState->members == 0)
                mState->becameEmpty.notify_all();
        }
        Member(const Member&) = delete;
        Member& operator=(const Member&) = delete;

        bool IsIn(const PictureGroup& group) const { return mState == group.mState; }

    private:
        const std::shared_ptr<State> mState; // the group may be gone first
    };

    // False when the time is over first.
    bool WaitUntilEmpty(std::chrono::milliseconds time) const {
        std::unique_lock lock(mState->mutex);
        return mState->becameEmpty.wait_for(lock, time, [&] { return mState->members == 0; });
    }

private:
    const std::shared_ptr<State> mState = std::make_shared<State>();
};

} // namespace Wendrix::IntelVPL
