// The host's pixel formats as the SDK sees them.
#pragma once

#include <quonmediatypes/PixelFormat.h>

namespace Wendrix::Kakadu {

enum class SampleKind { Byte, Word, Float };

struct FrameFormat {
    quonmediatypes::PixelFormat format;
    int components;
    SampleKind sample;
    // Bits of a sample in the codestream; 0: the compressor's parameters tell.
    int precision;

    bool IsYCbCr() const { return format.IsYCbCr(); }
    bool HasAlpha() const { return format.HasAlpha(); }
};

// Those that both codecs take, the best one first.
inline constexpr FrameFormat kFrameFormats[] = {
    {quonmediatypes::kPixelFormat_bgra, 4, SampleKind::Byte, 8},
    {quonmediatypes::kPixelFormat_bgrx, 3, SampleKind::Byte, 8},
    {quonmediatypes::kPixelFormat_RGB1, 3, SampleKind::Word, 10},
    {quonmediatypes::kPixelFormat_BGra, 4, SampleKind::Float, 0},
    {quonmediatypes::kPixelFormat_BGrx, 3, SampleKind::Float, 0},
    {quonmediatypes::kPixelFormat_uyv7, 3, SampleKind::Byte, 8},
    {quonmediatypes::kPixelFormat_v211, 3, SampleKind::Word, 10},
    {quonmediatypes::kPixelFormat_UYv7, 3, SampleKind::Float, 0},
};

// Null for all others, also when only the properties differ.
const FrameFormat* FindFrameFormat(const quonmediatypes::PixelFormat& format);

// Samples of packed 4:2:2, which names two pixels: Cb Y Cr Y. In the order of the components.
inline constexpr int kYCbCrOffsets[4] = {1, 0, 2, 0};
inline constexpr int kYCbCrGaps[4] = {2, 4, 4, 0};

constexpr int ChromaColumns(int width) {
    return width / 2 + width % 2;
}

} // namespace Wendrix::Kakadu
