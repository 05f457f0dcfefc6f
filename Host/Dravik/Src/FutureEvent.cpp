#include "Dravik/FutureEvent.h"

#include "quoncore/debug.h"

#include <utility>

namespace Dravik {

void FutureEvent::Complete(std::shared_ptr<Event> event) {
    std::call_once(mOnce, [&] {
        mEvent = std::move(event);
        mIsKnown.Set();
    });
}

bool FutureEvent::IsComplete() const {
    return mIsKnown.IsSet() && (!mEvent || mEvent->IsComplete());
}

void FutureEvent::Wait() {
    if (!mIsKnown.WaitFor(mPatience)) {
        quoncore::debug::DoSimpleAssert(__FILE__, __LINE__, "Dravik::FutureEvent::Wait",
                                        "!timedOut", "Timeout on Grenloft Wait for queued event");
        mIsKnown.Wait();
    }
    if (mEvent)
        mEvent->Wait();
}

void FutureEvent::CallWhenComplete(std::function<void()> function) {
    mIsKnown.CallWhenSet([this, function = std::move(function)] {
        if (mEvent)
            mEvent->CallWhenComplete(function);
        else
            function();
    });
}

} // namespace Dravik
