// What a picture starts with. The sizes of its slices follow, 16 bits each, then the slices.
#pragma once

#include "Common/BigEndian.h"

#include <cstdint>
#include <limits>

namespace ProResCodec {

inline constexpr uint32_t kPictureHeaderBytes = 8;

struct PictureHeader {
    uint32_t headerBytes = kPictureHeaderBytes;
    uint32_t pictureBytes;        // header included
    uint32_t log2SliceWidth;      // macroblocks
    uint32_t log2SliceHeight = 0; // no other exists
};

inline void WritePictureHeader(const PictureHeader& header, size_t sliceCount,
                               uint8_t* destination) {
    destination[0] = uint8_t(header.headerBytes << 3);
    WriteBigEndian32(destination + 1, header.pictureBytes);
    WriteBigEndian16(destination + 5, sliceCount > std::numeric_limits<uint16_t>::max()
                                          ? 0 // readers count them by the picture's size
                                          : uint32_t(sliceCount));
    destination[7] = uint8_t(header.log2SliceWidth << 4 | header.log2SliceHeight);
}

// Both read kPictureHeaderBytes.
inline uint32_t ReadSliceCount(const uint8_t* source) {
    return ReadBigEndian16(source + 5);
}
inline PictureHeader ReadPictureHeader(const uint8_t* source) {
    return {uint32_t(source[0]) >> 3, ReadBigEndian32(source + 1), uint32_t(source[7]) >> 4,
            source[7] & 15u};
}

} // namespace ProResCodec
