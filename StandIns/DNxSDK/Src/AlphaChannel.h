// The alpha channel of a frame. It follows the colours, where decoders without a sense for it stop
// reading: a short header, then runs of equal samples and stretches of others.
#pragma once

#include "RawPictures.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace DNxSDK {

struct AlphaChannel {
    int bits = 8;                  // or 16
    std::vector<uint16_t> samples; // none when all are opaque
};

AlphaChannel TakeAlpha(const RawLayout& layout, const FFmpegBridge::PictureView& picture);
void PutAlpha(const AlphaChannel& alpha, const RawLayout& layout,
              const FFmpegBridge::PictureTarget& picture);

// What CodeAlpha makes of any picture is no longer than this.
size_t LargestAlphaBytes(int width, int height);

// `colorBytes` is the length of the frame without alpha.
std::vector<uint8_t> CodeAlpha(const AlphaChannel& alpha, size_t colorBytes);

enum class AlphaResult : uint8_t { None, Found, Damaged };
// `tail` is what follows the colours.
AlphaResult ReadAlpha(std::span<const uint8_t> tail, size_t samples, AlphaChannel& alpha);

} // namespace DNxSDK
