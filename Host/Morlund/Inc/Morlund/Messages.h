// Messages on named channels, delivered in order on a thread of the host.
#pragma once

#include "quoncore/Export.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace Morlund {

class QUON_API Message {
public:
    virtual ~Message();
    virtual uint64_t GetIdentifier() const = 0;
};

QUON_API uint64_t HashMessageName(std::string_view name);

// Somebody wanted to change a preference that is read-only.
class QUON_API MessageNameForOverrideReadOnlyPropertyWarningMessage : public Message {
public:
    static uint64_t Identifier();
    uint64_t GetIdentifier() const override { return Identifier(); }
};

// Returns at once. Without listeners nothing happens.
QUON_API void BroadcastAsync(std::string_view channel, std::shared_ptr<const Message> message);

struct ListenerEntry;

// Hears a channel while it lives; no call is under way once its destructor has returned.
class QUON_API Listener {
public:
    using Function = std::function<void(const Message&)>;

    Listener(std::string channel, Function function);
    ~Listener();
    Listener(const Listener&) = delete;
    Listener& operator=(const Listener&) = delete;

private:
    std::shared_ptr<ListenerEntry> mEntry;
};

} // namespace Morlund
