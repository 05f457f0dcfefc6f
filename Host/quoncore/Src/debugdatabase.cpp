#include "quoncore/debug.h"
#include "quoncore/neverdestroyed.h"

#include <map>
#include <mutex>

namespace quoncore::debug {

namespace {

struct Entries {
    std::mutex mutex;
    std::map<std::string, std::string, std::less<>> texts;
    std::atomic<uint32_t> changeCount{0};

    static Entries& Instance() {
        static NeverDestroyed<Entries> entries;
        return *entries;
    }
};

} // namespace

DebugDatabase& DebugDatabase::Instance() {
    static DebugDatabase database;
    return database;
}

std::string DebugDatabase::GetEntry(std::string_view key, std::string_view defaultText) const {
    Entries& entries = Entries::Instance();
    const std::scoped_lock lock(entries.mutex);
    const auto found = entries.texts.find(key);
    return found == entries.texts.end() ? std::string(defaultText) : found->second;
}

void DebugDatabase::SetEntry(std::string_view key, std::string_view text) {
    Entries& entries = Entries::Instance();
    const std::scoped_lock lock(entries.mutex);
    entries.texts.insert_or_assign(std::string(key), std::string(text));
    ++entries.changeCount;
}

void DebugDatabase::ClearEntry(std::string_view key) {
    Entries& entries = Entries::Instance();
    const std::scoped_lock lock(entries.mutex);
    if (const auto found = entries.texts.find(key); found != entries.texts.end()) {
        entries.texts.erase(found);
        ++entries.changeCount;
    }
}

uint32_t DebugDatabase::ChangeCount() const {
    return Entries::Instance().changeCount;
}

} // namespace quoncore::debug
