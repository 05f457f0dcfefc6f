#include "Stream/RestartSplitter.h"

#include <algorithm>
#include <cstring>

namespace JexJPEG::Impl {

int32_t RestartSplitter::CopyRestartIntervals(InputBuffer& band, uint32_t count) {
    band.Clear();
    while (band.IntervalCount() < count) {
        if (mMissing == 0 && mPosition == Position::BehindInterval) {
            if (const int32_t code = PassMarker())
                return code;
        }
        if (mPosition == Position::End) {
            if (!mEarlyEndAccepted && !mRecovery.Accepts(eJexJPEGErrorDataEndsEarly))
                return eJexJPEGErrorDataEndsEarly;
            mEarlyEndAccepted = true;
            band.EndInterval(InputBuffer::Interval::Missing);
        } else if (mMissing > 0) {
            --mMissing;
            band.EndInterval(InputBuffer::Interval::Missing);
        } else {
            band.EndInterval(CopyInterval(band));
            mPosition = Position::BehindInterval;
        }
    }
    return eJexJPEGErrorNone;
}

// The marker behind an interval is looked at only when another interval is wanted: whatever follows
// the last one doesn't belong to the scan.
int32_t RestartSplitter::PassMarker() {
    if (!mReader.Ensure(2) || (mReader.PeekSecondByte() & 0xF8) != 0xD0) {
        mPosition = Position::End;
        return eJexJPEGErrorNone;
    }
    const uint8_t number = mReader.PeekSecondByte() & 7;
    mReader.DropTwoBytes();
    mMissing = (number - mLastRestart - 1) & 7;
    mLastRestart = number;
    mPosition = Position::AtInterval;
    return mMissing > 0 ? mRecovery.JudgeLostIntervals() : eJexJPEGErrorNone;
}

// Stops in front of the next marker.
InputBuffer::Interval RestartSplitter::CopyInterval(InputBuffer& band) {
    uint64_t room = mLargestInterval;
    const auto copy = [&](std::span<const uint8_t> bytes) {
        const size_t count = std::min<uint64_t>(bytes.size(), room);
        band.Append(bytes.first(count));
        room -= count;
    };
    while (mReader.Ensure(1)) {
        const std::span<const uint8_t> window = mReader.Window();
        const void* found = std::memchr(window.data(), 0xFF, window.size());
        const size_t run =
            found ? static_cast<const uint8_t*>(found) - window.data() : window.size();
        copy(window.first(run));
        mReader.Advance(run);
        if (!found)
            continue;
        if (!mReader.Ensure(2)) {
            mReader.DropByte(); // half a marker
            break;
        }
        const uint8_t second = mReader.PeekSecondByte();
        if (second == 0) {
            copy(mReader.Window().first(1));
            mReader.DropTwoBytes();
        } else if (second == 0xFF) {
            mReader.DropByte(); // a fill byte
        } else {
            return InputBuffer::Interval::Complete;
        }
    }
    return InputBuffer::Interval::Truncated;
}

} // namespace JexJPEG::Impl
