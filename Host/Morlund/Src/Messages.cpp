/*
 * Passes messages from any thread to the listeners of a channel. BroadcastAsync queues a task on
 * an executor of one thread, and the task walks a copy of the listener list. An entry is shared by
 * its Listener and such copies, so it outlives a Listener that goes away during delivery. Two
 * locks matter: the exchange's guards the list and the executor, the entry's guards one listener's
 * calls.
 */
#include "Morlund/Messages.h"

#include "quoncore/neverdestroyed.h"
#include "quoncore/threads.h"

#include <mutex>
#include <vector>

namespace Morlund {

struct ListenerEntry {
    const std::string channel;
    const Listener::Function function;
    std::recursive_mutex calling{}; // a listener may be destroyed by its own function
    bool isGone = false;
};

namespace {

struct Exchange {
    std::mutex mutex;
    std::vector<std::shared_ptr<ListenerEntry>> listeners;
    quoncore::threads::AsyncExecutorPtr executor;

    static Exchange& Instance() {
        static quoncore::NeverDestroyed<Exchange> exchange;
        return *exchange;
    }

    // One thread at a time keeps the order. A new session needs a new executor.
    quoncore::threads::AsyncExecutorPtr GetExecutor() {
        const std::scoped_lock lock(mutex);
        if (!executor || executor->IsStopping())
            executor =
                quoncore::threads::CreateSubExecutor(quoncore::threads::GetIOBoundExecutor(), 1);
        return executor;
    }

    void Deliver(std::string_view channel, const Message& message) {
        std::unique_lock lock(mutex);
        // Functions are called without the exchange's lock, so they may broadcast or make and
        // destroy listeners. The copy keeps the entries alive meanwhile; one removed since then is
        // caught by isGone.
        const auto current = listeners;
        lock.unlock();
        for (const auto& listener : current) {
            const std::scoped_lock call(listener->calling);
            if (listener->channel == channel && !listener->isGone)
                listener->function(message);
        }
    }
};

} // namespace

Message::~Message() = default;

uint64_t HashMessageName(std::string_view name) {
    uint64_t hash = 0xCBF29CE484222325; // FNV-1a
    // The cast keeps a negative char from setting the upper bits. Overflow wraps, as the hash
    // wants: "a" gives 0xAF63DC4C8601EC8C, and an empty name the starting value.
    for (const char character : name)
        hash = (hash ^ uint8_t(character)) * 0x100000001B3;
    return hash;
}

uint64_t MessageNameForOverrideReadOnlyPropertyWarningMessage::Identifier() {
    static const uint64_t identifier =
        HashMessageName("Morlund::MessageNameForOverrideReadOnlyPropertyWarningMessage");
    return identifier;
}

void BroadcastAsync(std::string_view channel, std::shared_ptr<const Message> message) {
    Exchange& exchange = Exchange::Instance();
    // The task owns the name and a share of the message, since the caller's view may be gone when
    // it runs. The message must not be null. Listeners are looked up on delivery, so one added in
    // between hears it too.
    exchange.GetExecutor()->CallAsync(
        [&exchange, name = std::string(channel), sent = std::move(message)] {
            exchange.Deliver(name, *sent);
        });
}

Listener::Listener(std::string channel, Function function)
    : mEntry(new ListenerEntry{std::move(channel), std::move(function)}) {
    Exchange& exchange = Exchange::Instance();
    const std::scoped_lock lock(exchange.mutex);
    exchange.listeners.push_back(mEntry);
}

Listener::~Listener() {
    Exchange& exchange = Exchange::Instance();
    {
        const std::scoped_lock lock(exchange.mutex);
        std::erase(exchange.listeners, mEntry);
    }
    // Waits for a call on another thread. The exchange's lock must be free by now, or a function
    // that broadcasts would wait for it forever.
    const std::scoped_lock call(mEntry->calling);
    mEntry->isGone = true;
}

} // namespace Morlund
