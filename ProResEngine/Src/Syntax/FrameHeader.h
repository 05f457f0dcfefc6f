// The header that follows a frame's size and type. Numbers are big-endian.
#pragma once

#include <cstdint>

struct ProResFrameHeader {
    uint32_t headerSize = 148;
    uint32_t width = 0;
    uint32_t height = 0; // of the frame, also when it holds two fields
    uint32_t chromaFormat = 0;
    uint32_t interlaceMode = 0; // 0 progressive, 1 top field first, 2 bottom field first
    uint32_t aspectRatioCode = 0;
    uint32_t frameRateCode = 0;
    uint32_t colourPrimaries = 2;
    uint32_t transferCharacteristic = 2;
    uint32_t matrixCoefficients = 2;
    uint32_t sourcePixelFormat = 0;
    uint32_t alphaType = 0; // 0 none, 1 8-bit, 2 16-bit
};

namespace ProResCodec {

// A frame starts with its size in four bytes, then this type.
inline constexpr uint32_t kFrameType = 0x69637066; // "icpf"
inline constexpr uint32_t kFrameStartBytes = 8;

// Offsets from the header's first byte. The chroma matrix follows at kMatricesOffset when the
// header carries no luma matrix.
enum FrameHeaderOffset : uint32_t {
    kHeaderSizeOffset = 0,
    kVersionOffset = 3,
    kEncoderOffset = 4,
    kWidthOffset = 8,
    kHeightOffset = 10,
    kLayoutOffset = 12, // chroma format in bits 7-6, interlace mode in bits 3-2
    kRatesOffset = 13,  // aspect ratio in bits 7-4, frame rate in bits 3-0
    kPrimariesOffset = 14,
    kTransferOffset = 15,
    kMatrixCodeOffset = 16,
    kSourceOffset = 17, // source layout in bits 7-4 (reserved by the standard), alpha type below
    kLoadFlagsOffset = 19,
    kMatricesOffset = 20,
};

enum LoadMatrixFlag : uint8_t { kLoadLumaMatrix = 2, kLoadChromaMatrix = 1 };

} // namespace ProResCodec

namespace ProResEncoder {

// Writes headerSize bytes, with the pair of quantisation matrices of that index, and returns it.
uint32_t WriteFrameHeader(const ProResFrameHeader& header, uint8_t* destination,
                          uint32_t matrixIndex);

} // namespace ProResEncoder
