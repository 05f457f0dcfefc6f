// Traces, asserts and the debug database.
#pragma once

#include "quoncore/Export.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <sstream>
#include <string>
#include <string_view>

namespace quoncore::debug {

namespace detail {
extern QUON_API std::atomic<uint32_t> traceChangeCount; // starts at 1
}

// A category is on up to its level; everything is off until the host sets one. The flag is true.
QUON_API bool TraceEnabled(std::string_view category, int level, bool);
// Moves with every change of a level.
inline uint32_t TraceChangeCount() {
    return detail::traceChangeCount.load(std::memory_order_acquire);
}
QUON_API void Trace(int level, std::string_view category, std::string_view text);
QUON_API void SetTraceLevel(std::string_view category, int level);
using TraceSink = std::function<void(int level, std::string_view category, std::string_view text)>;
// Calls are serialised. An empty sink restores standard error.
QUON_API void SetTraceSink(TraceSink sink);

// What one trace call remembers: the change count and the answer together, so that an old answer is
// never paired with a new count.
class TraceSite {
public:
    bool IsEnabled(std::string_view category, int level) {
        const uint64_t off = uint64_t{TraceChangeCount()} << 1;
        uint64_t word = mWord.load(std::memory_order_relaxed);
        if ((word & ~uint64_t{1}) != off) [[unlikely]] {
            word = off | uint64_t{TraceEnabled(category, level, true)};
            mWord.store(word, std::memory_order_relaxed);
        }
        return word & 1;
    }

private:
    std::atomic<uint64_t> mWord{0}; // bit 0 the answer, above it the count
};

// The text's parts are evaluated only when the trace is on: they must have no side effects.
#define QUON_TRACE(level, category, parts)                                                         \
    do {                                                                                           \
        static constinit ::quoncore::debug::TraceSite quonTraceSite;                               \
        if (quonTraceSite.IsEnabled(category, level)) {                                            \
            std::ostringstream quonTraceText;                                                      \
            quonTraceText << parts;                                                                \
            ::quoncore::debug::Trace(level, category, quonTraceText.str());                        \
        }                                                                                          \
    } while (false)

// Traces that a scope begins and ends, when the category is on as it begins. Both texts are
// literals.
class QUON_API TraceAlwaysScoper {
public:
    TraceAlwaysScoper(std::string_view category, int level, std::string_view name);
    ~TraceAlwaysScoper();
    TraceAlwaysScoper(const TraceAlwaysScoper&) = delete;
    TraceAlwaysScoper& operator=(const TraceAlwaysScoper&) = delete;

private:
    const std::string_view mCategory;
    const int mLevel;
    const std::string_view mName;
    const bool mIsOn;
};

// Settings for developers and tests. Every call asks anew.
class QUON_API DebugDatabase {
public:
    static DebugDatabase& Instance();
    std::string GetEntry(std::string_view key, std::string_view defaultText) const;
    void SetEntry(std::string_view key, std::string_view text);
    void ClearEntry(std::string_view key);
    uint32_t ChangeCount() const;

private:
    DebugDatabase() = default;
};

// Reports and goes on; never aborts. Answers whether the caller should break into a debugger.
QUON_API bool DoSimpleAssert(const char* file, int line, const char* function,
                             const char* expression, std::string_view message);
QUON_API bool IsDebuggerAttached();
using AssertSink = std::function<void(const char* file, int line, const char* function,
                                      const char* expression, std::string_view message)>;
QUON_API void SetAssertSink(AssertSink sink); // an empty one restores standard error

} // namespace quoncore::debug
