#pragma once

#include "Core/Recovery.h"
#include "Stream/InputBuffer.h"
#include "Stream/StreamReader.h"

namespace JexJPEG::Impl {

// Cuts one scan's entropy-coded data at its restart markers, so that bands can decode side by side.
// Make one at the start of the scan, and decode no blocks from the reader itself.
class RestartSplitter {
public:
    // Damaged data may have any number of bytes in front of a marker. Those behind the largest
    // interval that the scan can have aren't copied.
    RestartSplitter(JPEGStreamReader& reader, Recovery& recovery,
                    uint64_t largestInterval = UINT64_MAX)
        : mReader(reader), mRecovery(recovery), mLargestInterval(largestInterval) {}

    // Refills the band with the next count intervals. The answer is 0, or the code that ends
    // decoding: data that ends too early (-301) and a marker out of order (-7) when that isn't
    // tolerated. Where it is, the band's intervals without data are marked missing.
    // Any marker but a restart marker ends the data and stays in the stream.
    int32_t CopyRestartIntervals(InputBuffer& band, uint32_t count);

private:
    enum class Position { AtInterval, BehindInterval, End };

    int32_t PassMarker();
    InputBuffer::Interval CopyInterval(InputBuffer& band);

    JPEGStreamReader& mReader;
    Recovery& mRecovery;
    uint64_t mLargestInterval; // bytes
    Position mPosition = Position::AtInterval;
    uint8_t mLastRestart = 7;
    uint32_t mMissing = 0; // intervals whose data is lost, before the next one in the stream
    bool mEarlyEndAccepted = false;
};

} // namespace JexJPEG::Impl
