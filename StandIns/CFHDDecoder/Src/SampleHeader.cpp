#include "SampleHeader.h"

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
    kEncodedFormat = 84,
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

} // namespace

std::optional<CFHD_SampleHeader> ReadSampleHeader(std::span<const uint8_t> sample) {
    CFHD_SampleHeader header{};
    for (size_t position = 0; position + 4 <= sample.size(); position += 4) {
        const uint8_t* const pair = sample.data() + position;
        const int tag = std::abs(int16_t(pair[0] << 8 | pair[1]));
        const uint32_t value = uint32_t(pair[2] << 8 | pair[3]);
        if (tag == kMarker)
            break;
        if (tag == kSizesOfChannels || (tag >= kFirstChunk && tag <= kLastChunk))
            position += size_t(value) * 4;
        else if (tag == kWidth)
            header.width = int32_t(value);
        else if (tag == kHeight)
            header.height = int32_t(value);
        else if (tag == kFlags && (value & kIsProgressive))
            header.fieldType = CFHD_FIELD_TYPE_PROGRESSIVE;
        else if (tag == kEncodedFormat)
            header.encodedFormat = EncodedFormatOf(value);
    }
    if (header.width < 1 || header.height < 1)
        return std::nullopt;
    return header;
}

} // namespace CFHDDecoder
