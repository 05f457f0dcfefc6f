/*
 * Collects the begin and end events of named blocks from all threads in one list while recording
 * is on. Providers register to get a sink pointer and pass it along with their events. The flag is
 * first read without the lock, so a block costs little while nothing is recorded.
 */
#include "quoncore/tracerecorder.h"
#include "quoncore/neverdestroyed.h"

#include "quoncore/threads.h"

#include <atomic>
#include <deque>
#include <mutex>

namespace quoncore::debug::tracerecorder {

namespace {

constinit std::atomic<bool> recording{false};

struct Recorder {
    std::mutex mutex;
    std::deque<BlockSink> sinks; // their addresses stay
    std::vector<Event> events;

    static Recorder& Instance() {
        static NeverDestroyed<Recorder> recorder;
        return *recorder;
    }
};

void Record(const BlockSink* sink, std::string_view name, int tag, bool begins) {
    Recorder& recorder = Recorder::Instance();
    const std::scoped_lock lock(recorder.mutex);
    // Asked again under the lock, since recording may have stopped after the caller looked. The
    // time is taken under the lock as well, which keeps the list in order of time.
    if (recording.load(std::memory_order_relaxed))
        recorder.events.push_back({sink, std::string(name), tag, begins,
                                   threads::GetCurrentThreadID(),
                                   std::chrono::steady_clock::now()});
}

} // namespace

// Each call adds a sink, even for a name that is already there. None is ever removed, so the
// pointer stays valid.
BlockSink* RegisterBlockProvider(std::string_view name, std::string_view provider, int priority) {
    Recorder& recorder = Recorder::Instance();
    const std::scoped_lock lock(recorder.mutex);
    return &recorder.sinks.emplace_back(
        BlockSink{std::string(name), std::string(provider), priority});
}

void AddBlockBegin(BlockSink* sink, std::string_view name, int tag) {
    if (recording.load(std::memory_order_relaxed)) [[unlikely]]
        Record(sink, name, tag, true);
}

void AddBlockEnd(BlockSink* sink, std::string_view name, int tag) {
    if (recording.load(std::memory_order_relaxed)) [[unlikely]]
        Record(sink, name, tag, false);
}

void StartRecording() {
    Recorder& recorder = Recorder::Instance();
    const std::scoped_lock lock(recorder.mutex);
    // Starting again in the middle of a recording drops what was gathered so far.
    recorder.events.clear();
    recording = true;
}

std::vector<Event> StopRecording() {
    Recorder& recorder = Recorder::Instance();
    const std::scoped_lock lock(recorder.mutex);
    recording = false;
    // Leaves an empty list behind, so a second stop returns no events.
    return std::exchange(recorder.events, {});
}

} // namespace quoncore::debug::tracerecorder
