#include "Messages.h"

#include "Direct3D11/Machine.h"

#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <utility>

namespace Direct3D {

namespace {

struct Messages {
    std::mutex lock;
    std::set<std::string, std::less<>> texts;
};

Messages& GetMessages() {
    static quoncore::NeverDestroyed<Messages> messages;
    return *messages;
}

} // namespace

void Report(std::string_view message) {
    Messages& messages = GetMessages();
    const std::lock_guard guard(messages.lock);
    messages.texts.emplace(message);
}

std::set<std::string, std::less<>> TakeMessages() {
    Messages& messages = GetMessages();
    const std::lock_guard guard(messages.lock);
    return std::exchange(messages.texts, {});
}

} // namespace Direct3D
