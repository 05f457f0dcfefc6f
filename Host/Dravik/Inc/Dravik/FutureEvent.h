#pragma once

#include "Dravik/Completion.h"
#include "Dravik/Event.h"

#include <chrono>
#include <memory>
#include <mutex>

namespace Dravik {

// Stands for an event of work that isn't enqueued yet.
class QUON_API FutureEvent final : public Event {
public:
    // Who waits longer than that for the event is reported, once, and goes on waiting.
    explicit FutureEvent(std::chrono::milliseconds patience = std::chrono::seconds(5))
        : mPatience(patience) {}

    // The first event stays. Without one this is complete.
    void Complete(std::shared_ptr<Event> event);
    bool HasEvent() const { return mIsKnown.IsSet(); }

    bool IsComplete() const override;
    void Wait() override;
    void CallWhenComplete(std::function<void()> function) override;

private:
    const std::chrono::milliseconds mPatience;
    std::once_flag mOnce;
    std::shared_ptr<Event> mEvent; // from when it is known on
    Completion mIsKnown;
};

} // namespace Dravik
