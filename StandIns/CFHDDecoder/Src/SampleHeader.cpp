#include "SampleHeader.h"

#include <algorithm>
#include <cstdlib>

namespace CFHDDecoder {
namespace {

// A sample is a row of pairs: a tag, negative where old decoders may pass over it, and a value,
// both big-endian.
enum Tag : int {
    kSizesOfChannels = 2, // so many words follow
    kMarker = 4,          // the first band begins
    kWidth = 20,
    kHeight = 21,
    kFlags = 68,
    kPrecision = 70,
    kEncodedFormat = 84,
    kShownHeight = 85,    // where the coded one has been filled up
    kFirstChunk = 0x4000, // chunks have so many words behind them
    kLastChunk = 0x40FF,
};
constexpr uint32_t kIsProgressive = 1; // of the flags

CFHD_EncodedFormat EncodedFormatOf(uint32_t value) {
    switch (value) {
    case 1:
        return CFHD_ENCODED_FORMAT_YUV_422;
    case 2:
        return CFHD_ENCODED_FORMAT_BAYER;
    case 3:
    case 4:
        return CFHD_ENCODED_FORMAT_RGB;
    default:
        return CFHD_ENCODED_FORMAT_UNKNOWN;
    }
}

// Calls visit(tag, value, bytes behind the pair). Answers where the first band begins.
template<typename Visit>
size_t VisitTags(std::span<const uint8_t> sample, Visit visit) {
    size_t position = 0;
    for (; position + 4 <= sample.size(); position += 4) {
        const uint8_t* const pair = sample.data() + position;
        const int tag = std::abs(int16_t(pair[0] << 8 | pair[1]));
        const uint32_t value = uint32_t(pair[2] << 8 | pair[3]);
        if (tag == kMarker)
            break;
        visit(tag, value, sample.subspan(position + 4));
        if (tag == kSizesOfChannels || (tag >= kFirstChunk && tag <= kLastChunk))
            position += size_t(value) * 4;
    }
    return position;
}

} // namespace

std::optional<CFHD_SampleHeader> ReadSampleHeader(std::span<const uint8_t> sample) {
    CFHD_SampleHeader header{};
    int32_t shownHeight = 0;
    VisitTags(sample, [&](int tag, uint32_t value, std::span<const uint8_t>) {
        if (tag == kWidth)
            header.width = int32_t(value);
        else if (tag == kHeight)
            header.height = int32_t(value);
        else if (tag == kShownHeight)
            shownHeight = int32_t(value);
        else if (tag == kFlags && (value & kIsProgressive))
            header.fieldType = CFHD_FIELD_TYPE_PROGRESSIVE;
        else if (tag == kEncodedFormat)
            header.encodedFormat = EncodedFormatOf(value);
    });
    if (header.width < 1 || header.height < 1)
        return std::nullopt;
    if (shownHeight != 0)
        header.height = std::min(header.height, shownHeight);
    return header;
}

uint32_t ReadPrecision(std::span<const uint8_t> sample) {
    uint32_t precision = 0;
    VisitTags(sample, [&](int tag, uint32_t value, std::span<const uint8_t>) {
        if (tag == kPrecision)
            precision = value;
    });
    return precision;
}

bool HoldsAllChannels(std::span<const uint8_t> sample) {
    uint64_t channelBytes = 0;
    const auto addSizes = [&](int tag, uint32_t count, std::span<const uint8_t> sizes) {
        if (tag == kSizesOfChannels)
            for (size_t i = 0; i < count && 4 * i + 4 <= sizes.size(); ++i)
                channelBytes += uint32_t(sizes[4 * i]) << 24 | sizes[4 * i + 1] << 16 |
                                sizes[4 * i + 2] << 8 | sizes[4 * i + 3];
    };
    const size_t headerBytes = VisitTags(sample, addSizes);
    return headerBytes + channelBytes <= sample.size();
}

} // namespace CFHDDecoder
