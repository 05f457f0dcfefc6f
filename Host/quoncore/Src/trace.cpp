/*
 * Decides by category and level whether trace output is wanted, and sends it to a replaceable sink
 * or, without one, to standard error. The levels sit in a map behind a mutex, and a counter goes
 * up whenever one is set.
 */
#include "quoncore/debug.h"
#include "quoncore/neverdestroyed.h"
#include "sink.h"

#include <iostream>
#include <map>
#include <mutex>

namespace quoncore::debug {

constinit std::atomic<uint32_t> detail::traceChangeCount{1};

namespace {

struct TraceState {
    std::mutex mutex;
    // The transparent comparison lets a string_view be looked up without building a string.
    std::map<std::string, int, std::less<>> levels;
    Sink<int, std::string_view, std::string_view> sink;

    static TraceState& Instance() {
        static NeverDestroyed<TraceState> state;
        return *state;
    }
};

} // namespace

// A category that was never given a level is off; otherwise levels up to and including its own
// pass.
bool TraceEnabled(std::string_view category, int level, bool) {
    TraceState& state = TraceState::Instance();
    const std::scoped_lock lock(state.mutex);
    const auto found = state.levels.find(category);
    return found != state.levels.end() && level <= found->second;
}

void SetTraceLevel(std::string_view category, int level) {
    TraceState& state = TraceState::Instance();
    const std::scoped_lock lock(state.mutex);
    state.levels.insert_or_assign(std::string(category), level);
    // Raised after the map has changed and under the same lock, so whoever sees the new count and
    // then asks TraceEnabled gets this level or a later one.
    detail::traceChangeCount.fetch_add(1, std::memory_order_release);
}

void Trace(int level, std::string_view category, std::string_view text) {
    if (TraceState::Instance().sink.Call(level, category, text))
        return;
    // The sink gets the text untouched. Here trailing line ends go, because the line below adds
    // its own.
    while (text.ends_with('\n') || text.ends_with('\r'))
        text.remove_suffix(1);
    std::ostringstream line;
    line << '[' << category << ' ' << level << "] " << text << '\n';
    std::cerr << line.str();
}

// The choice is made once, so a Start gets its End even when the level changes in between.
TraceAlwaysScoper::TraceAlwaysScoper(std::string_view category, int level, std::string_view name)
    : mCategory(category), mLevel(level), mName(name), mIsOn(TraceEnabled(category, level, true)) {
    if (mIsOn)
        Trace(mLevel, mCategory, std::string(mName) + ": Start\r\n");
}

TraceAlwaysScoper::~TraceAlwaysScoper() {
    if (mIsOn)
        Trace(mLevel, mCategory, std::string(mName) + ": End\r\n");
}

void SetTraceSink(TraceSink sink) {
    TraceState::Instance().sink.Set(std::move(sink));
}

} // namespace quoncore::debug
