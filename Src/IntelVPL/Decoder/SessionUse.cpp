/*
 * Keeps a list of the threads inside a session and their purpose, under one mutex. Close shuts out
 * newcomers, then waits for the others to leave; Enter returns false from then on.
 */
#include "IntelVPL/Decoder/SessionUse.h"

#include <algorithm>

namespace Wendrix::IntelVPL {

bool SessionUse::Enter(Purpose purpose) {
    const std::scoped_lock lock(mMutex);
    if (!mIsClosed)
        mInside.push_back({std::this_thread::get_id(), purpose});
    return !mIsClosed;
}

void SessionUse::Leave(Purpose purpose) {
    const std::scoped_lock lock(mMutex);
    // Needs a matching Enter that returned true on the same thread, as erase may not be given
    // end().
    mInside.erase(std::ranges::find(mInside, Visitor{std::this_thread::get_id(), purpose}));
    mLeft.notify_all();
}

void SessionUse::Close() {
    std::unique_lock lock(mMutex);
    mIsClosed = true;
    // Visits of the closing thread itself are left out, or it would wait for itself for ever;
    // completions on other threads don't hold it up either.
    mLeft.wait(lock, [&] {
        return std::ranges::none_of(mInside, [&](const Visitor& visitor) {
            return visitor.thread != std::this_thread::get_id() && visitor.purpose == Purpose::Work;
        });
    });
}

bool SessionUse::IsClosed() const {
    const std::scoped_lock lock(mMutex);
    return mIsClosed;
}

bool SessionUse::IsInCompletion() const {
    const std::scoped_lock lock(mMutex);
    return std::ranges::find(mInside, Visitor{std::this_thread::get_id(), Purpose::Completion}) !=
           mInside.end();
}

} // namespace Wendrix::IntelVPL
