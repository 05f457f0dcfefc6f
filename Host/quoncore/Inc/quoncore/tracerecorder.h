// Records when named blocks of work begin and end. Near free while nobody records.
#pragma once

#include "quoncore/Export.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quoncore::debug::tracerecorder {

// Where a group of blocks belongs; lives until the process ends.
struct BlockSink {
    std::string name;
    std::string provider; // empty: the library itself
    int priority;
};

QUON_API BlockSink* RegisterBlockProvider(std::string_view name, std::string_view provider,
                                          int priority);

// Each begin needs its end on the same thread, on every path: prefer ScopedBlock.
QUON_API void AddBlockBegin(BlockSink* sink, std::string_view name, int tag);
QUON_API void AddBlockEnd(BlockSink* sink, std::string_view name, int tag);

class ScopedBlock {
public:
    // The name must outlive the block.
    ScopedBlock(BlockSink* sink, std::string_view name, int tag)
        : mSink(sink), mName(name), mTag(tag) {
        AddBlockBegin(mSink, mName, mTag);
    }
    ~ScopedBlock() { AddBlockEnd(mSink, mName, mTag); }
    ScopedBlock(const ScopedBlock&) = delete;
    ScopedBlock& operator=(const ScopedBlock&) = delete;

private:
    BlockSink* mSink;
    std::string_view mName;
    int mTag;
};

struct Event {
    const BlockSink* sink;
    std::string name;
    int tag;
    bool begins;
    uint64_t thread;
    std::chrono::steady_clock::time_point time;
};

// For hosts and tests.
QUON_API void StartRecording();
QUON_API std::vector<Event> StopRecording();

} // namespace quoncore::debug::tracerecorder
