// A stream with start codes, cut into the pictures that it consists of.
#pragma once

#include "MainConceptSDK/Bufstreams.h"

#include <FFmpegBridge/VideoSettings.h>

#include <optional>
#include <span>
#include <vector>

namespace MainConceptSDK {

struct AccessUnit {
    std::span<const uint8_t> data;   // a frame, or one of two fields
    std::span<const uint8_t> header; // all before the first slice, and that slice's beginning
};

class AccessUnitReader {
public:
    AccessUnitReader(FFmpegBridge::VideoCodec codec, bufstream& input)
        : mCodec(codec), mInput(input) {}

    // Valid until the next call. Empty behind the last picture, and where the stream is none.
    std::optional<AccessUnit> Next();
    bool IsAtEnd() const { return mIsAtEnd; }
    // Back to the first picture.
    bool Rewind();

private:
    // Where the unit at the buffer's beginning ends, if that can be seen yet.
    std::optional<size_t> FindEnd();
    bool ReadMore();

    const FFmpegBridge::VideoCodec mCodec;
    bufstream& mInput;
    std::vector<uint8_t> mBuffer;
    size_t mBegin = 0;
    size_t mEnd = 0;
    size_t mScanned = 0;               // from mBegin on, up to a start code
    std::optional<size_t> mFirstSlice; // from mBegin on
    bool mIsAtEnd = false;
};

} // namespace MainConceptSDK
