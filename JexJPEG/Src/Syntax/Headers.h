// What a stream's frame and scan headers say. Checked before anything else sees it: by the parser,
// or by the set-up of an encode.
#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

inline constexpr int kMaxComponents = 4;
inline constexpr uint8_t kMaxCoefficientSize = 11; // bits of a coefficient or a DC difference

struct FrameComponent {
    uint8_t identifier = 0;
    uint8_t horizontal = 1; // sampling factors, 1 to 4
    uint8_t vertical = 1;
    uint8_t quantTable = 0;

    uint32_t BlocksPerMcu() const { return uint32_t(horizontal) * vertical; }
};

enum class FrameType : uint32_t { None = 0, Baseline = 1, Extended = 2, Progressive = 3 };

struct FrameHeader {
    FrameType type = FrameType::None;
    uint16_t width = 0;
    uint16_t height = 0;
    uint8_t componentCount = 0;
    FrameComponent components[kMaxComponents];
    uint8_t maxHorizontal = 1;
    uint8_t maxVertical = 1;

    bool IsProgressive() const { return type == FrameType::Progressive; }
    uint32_t McusPerRow() const { return (width + 8u * maxHorizontal - 1) / (8u * maxHorizontal); }
    uint32_t McuRows() const { return (height + 8u * maxVertical - 1) / (8u * maxVertical); }
    // The grid of 8 x 8 blocks, padded to whole MCUs; also the size of a DC-only decode.
    uint32_t PaddedBlocksPerRow() const { return McusPerRow() * maxHorizontal; }
    uint32_t PaddedBlockRows() const { return McuRows() * maxVertical; }
    // What a scan of one component codes: padding that only whole MCUs have isn't part of it.
    uint32_t OwnBlocksPerRow(const FrameComponent& component) const {
        return CountBlocks(width, 8u * maxHorizontal / component.horizontal);
    }
    uint32_t OwnBlockRows(const FrameComponent& component) const {
        return CountBlocks(height, 8u * maxVertical / component.vertical);
    }

private:
    static uint32_t CountBlocks(uint32_t imageSize, uint32_t pixelsPerBlock) {
        return (imageSize + pixelsPerBlock - 1) / pixelsPerBlock;
    }
};

// What the stream's colour-transform segment says.
enum class ColorTransform : uint32_t {
    Converted = 0,    // segment with a transform: Y'CbCr or YCCK
    NotConverted = 1, // segment without one: RGB or CMYK as stored
    Unknown = 2,      // no segment: three components are Y'CbCr, four are CMYK
};

struct ScanComponent {
    uint8_t component = 0;  // index in the frame header
    uint8_t horizontal = 1; // blocks in an MCU of this scan; 1 x 1 when it stands alone
    uint8_t vertical = 1;
    uint8_t dcTable = 0;
    uint8_t acTable = 0;
};

struct ScanHeader {
    uint8_t componentCount = 0;
    ScanComponent components[kMaxComponents];
    uint8_t spectralStart = 0;
    uint8_t spectralEnd = 63;
    uint8_t approximationHigh = 0;
    uint8_t approximationLow = 0;
};

} // namespace JexJPEG::Impl
