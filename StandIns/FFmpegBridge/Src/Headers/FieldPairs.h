#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// Which fields belong together when each has a sample of its own.
class FieldPairs {
public:
    // Whether the sample completes the picture that the one before began. `number` is the slices'
    // own, which counts references.
    bool IsSecond(const SampleHeader& header, int number);

private:
    std::optional<SampleHeader> mFirst;
    int mNumber = 0;
    bool mFieldsShareNumbers = false; // in this stream, as its last reference showed
};

} // namespace FFmpegBridge
