#include "H26x/CompletedStream.h"

#include "H26x/StreamHeaders.h"
#include "HEVCHeaders/StartCode.h"

#include <algorithm>

namespace Wendrix::H26x {

using MfxHwH265Encode::FindStartCode;
using MfxHwH265Encode::kStartCodeBytes;

namespace {

constexpr size_t kUnitBeginning = kStartCodeBytes + 3; // HEVC's header, and the slice's first byte

} // namespace

bool NeedsHeaders(const mp4mux_stream_settings& video) {
    const mc_color_description& color = video.video->color;
    return video.type == kStreamH264 ? color.primaries && color.transfer && color.matrix
                                     : color.masteringIsSet != 0;
}

CompletedStream::CompletedStream(BufstreamPtr stream, const mp4mux_stream_settings& video)
    : mStream(std::move(stream)), mIsH264(video.type == kStreamH264), mColors(video.video->color),
      mDisplayMessages(DisplayMessages(mColors.mastering)), mBuffer(kBuffer) {}

uint32_t CompletedStream::read(uint8_t* to, uint32_t size) {
    uint32_t done = 0;
    while (done < size && (!mPiece.empty() || NextPiece())) {
        const size_t count = std::min<size_t>(size - done, mPiece.size());
        std::copy_n(mPiece.data(), count, to + done);
        mPiece = mPiece.subspan(count);
        done += uint32_t(count);
    }
    return done;
}

bool CompletedStream::seek(int64_t position) {
    mBegin = mEnd = 0;
    mIsAtEnd = mHasMessages = false;
    mPiece = {};
    return position == 0 && mStream->seek(0);
}

// False at the end.
bool CompletedStream::Fill() {
    if (!mIsAtEnd && mEnd - mBegin < kBuffer / 2) {
        std::copy(mBuffer.begin() + ptrdiff_t(mBegin), mBuffer.begin() + ptrdiff_t(mEnd),
                  mBuffer.begin());
        mEnd -= mBegin;
        mBegin = 0;
        const uint32_t count = mStream->read(mBuffer.data() + mEnd, uint32_t(kBuffer - mEnd));
        mIsAtEnd = count < kBuffer - mEnd;
        mEnd += count;
    }
    return mBegin < mEnd;
}

// Where a sequence parameter set stands (H.264), or the first slice of a key picture, which the
// messages go before (HEVC).
bool CompletedStream::IsPlace(std::span<const uint8_t> unit) const {
    constexpr int kSequenceSet = 7, kFirstKeyPicture = 16, kLastKeyPicture = 23;
    if (mIsH264)
        return (unit[kStartCodeBytes] & 0x1F) == kSequenceSet;
    const int type = unit[kStartCodeBytes] >> 1 & 0x3F;
    const bool isFirstSlice = unit[kStartCodeBytes + 2] & 0x80;
    return type >= kFirstKeyPicture && type <= kLastKeyPicture && isFirstSlice;
}

// Behind the last byte when there is none.
size_t CompletedStream::FindPlace(std::span<const uint8_t> bytes) const {
    size_t at = FindStartCode(bytes, mHasMessages ? kStartCodeBytes : 0);
    while (at + kUnitBeginning <= bytes.size() && !IsPlace(bytes.subspan(at)))
        at = FindStartCode(bytes, at + kStartCodeBytes);
    return at;
}

bool CompletedStream::NextPiece() {
    if (!Fill())
        return false;
    const std::span<const uint8_t> bytes(mBuffer.data() + mBegin, mEnd - mBegin);
    size_t size = FindPlace(bytes);
    if (size == 0 && mIsH264) {
        TakeSequenceSet(bytes);
        return true;
    }
    if (size == 0) {
        mHasMessages = true;
        mPiece = mDisplayMessages;
        return true;
    }
    // A unit may begin in the last bytes.
    if (size + kUnitBeginning > bytes.size())
        size = mIsAtEnd ? bytes.size() : bytes.size() - kUnitBeginning;
    mHasMessages = false;
    mPiece = bytes.first(size);
    mBegin += size;
    return true;
}

void CompletedStream::TakeSequenceSet(std::span<const uint8_t> bytes) {
    std::span<const uint8_t> set = bytes.first(FindStartCode(bytes, kStartCodeBytes));
    while (set.back() == 0) // belongs to the next start code
        set = set.first(set.size() - 1);
    mBegin += set.size();
    mSequenceSet = NameColors(set, mColors);
    mPiece = mSequenceSet.empty() ? set : mSequenceSet;
}

} // namespace Wendrix::H26x
