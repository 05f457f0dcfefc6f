// When work on a device is done.
#pragma once

#include "quoncore/Export.h"

#include <functional>
#include <memory>

namespace Dravik {

class Device;

// Any thread may ask and wait.
class QUON_API Event {
public:
    virtual ~Event();

    virtual bool IsComplete() const = 0;
    virtual void Wait() = 0;
    // Calls the function once, as soon as the event is complete, on the thread that completes it or
    // on this one. It must not block.
    virtual void CallWhenComplete(std::function<void()> function) = 0;
};

// Calls the function once the event is complete, on a thread of this library's own. What the
// device still reads or writes lives as long as the function's captures. Threads end with the
// host's session.
QUON_API void AddEventPoll(const std::shared_ptr<Device>& device,
                           const std::shared_ptr<Event>& event, std::function<void()> function);

} // namespace Dravik
