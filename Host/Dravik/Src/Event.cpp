#include "Dravik/Event.h"

#include "quoncore/threads.h"

namespace Dravik {

Event::~Event() = default;

void AddEventPoll(const std::shared_ptr<Device>&, const std::shared_ptr<Event>& event,
                  std::function<void()> function) {
    event->CallWhenComplete([function = std::move(function)]() mutable {
        // Whoever completes an event may hold locks that the function needs.
        const auto task = std::make_shared<std::function<void()>>(std::move(function));
        if (!quoncore::threads::GetIOBoundExecutor()->CallAsync([task] { (*task)(); }))
            (*task)(); // the host's session has ended
    });
}

} // namespace Dravik
