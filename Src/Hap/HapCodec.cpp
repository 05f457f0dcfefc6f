#include "Hap/HapCodec.h"

#include "Framework/PixelRows.h"
#include "Hap/DXT.h"
#include "Hap/YCoCgDXT.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <algorithm>

namespace Wendrix {

using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_bgra;
using quonmediatypes::PixelFormat;

namespace {

struct Texture {
    std::shared_ptr<RecycledMemory> memory;
    size_t size = 0;
    HapTextureFormat format = HapTextureFormat::None;

    const uint8_t* Blocks() const { return reinterpret_cast<const uint8_t*>(memory->Data()); }
};

// How the rows of blocks of a texture become pixels.
struct BlockFormat {
    HapTextureFormat format;
    size_t blockBytes;
    BlockRowDecoder* decodeRow;

    size_t RowBytes(int width) const { return CountBlocks(width) * blockBytes; }
    bool IsComplete(const Texture& texture, int width, int height) const {
        return texture.size >= RowBytes(width) * CountBlocks(height);
    }
};
constexpr BlockFormat kColorFormats[] = {
    {HapTextureFormat::RGBDXT1, kDXT1BlockBytes, DecodeDXT1Row},
    {HapTextureFormat::RGBADXT5, kDXT5BlockBytes, DecodeDXT5Row},
    {HapTextureFormat::YCoCgDXT5, kYCoCgDXT5BlockBytes, DecodeYCoCgDXT5Row},
};
constexpr BlockFormat kAlphaFormat{HapTextureFormat::AlphaRGTC1, kRGTC1BlockBytes,
                                   DecodeRGTC1AlphaRow};

// There is room for as many bytes as the picture has, more than its blocks fill. The blocks of tiny
// pictures need more.
bool DecodeTexture(std::span<const uint8_t> frame, uint32_t index, int width, int height,
                   Texture& texture) {
    const size_t pictureSize = quonmediatypes::PixelFormatSize(kPixelFormat_bgra, width, height);
    const size_t textureSize = CountBlocks(width) * CountBlocks(height) * kDXT5BlockBytes;
    texture.memory = RecycledMemory::Create(std::max(pictureSize, textureSize));
    const std::span output(reinterpret_cast<uint8_t*>(texture.memory->Data()),
                           texture.memory->Size());
    return HapDecode(frame, index, HapDecompressor::DecodeChunksCallback, output, texture.size,
                     texture.format) == HapResult::NoError;
}

} // namespace

CodecErrorType HapDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat format, KPixHand& output,
                                                 PerFrameSettings) {
    const auto pixels = FindPixelRows(output, kPixelFormat_bgra, width, height);
    if (!data || !pixels || format != kPixelFormat_bgra)
        return CodecErrorType::Failed;

    const std::span frame(static_cast<const uint8_t*>(data), size);
    size_t textureCount = 0;
    Texture color, alpha;
    if (HapGetFrameTextureCount(frame, textureCount) != HapResult::NoError ||
        !DecodeTexture(frame, 0, width, height, color) ||
        (textureCount > 1 && !DecodeTexture(frame, 1, width, height, alpha)))
        return CodecErrorType::Failed;

    const auto colorFormat = std::ranges::find(kColorFormats, color.format, &BlockFormat::format);
    const bool hasAlpha = alpha.format == kAlphaFormat.format;
    if (colorFormat == std::end(kColorFormats) || !colorFormat->IsComplete(color, width, height) ||
        (hasAlpha && !kAlphaFormat.IsComplete(alpha, width, height)))
        return CodecErrorType::Failed;

    // Both textures in one pass, while the pixels are in the cache.
    for (int y = 0; y < height; y += 4) {
        const PixelRows rows{pixels->Row(y), pixels->step};
        const int rowCount = std::min(4, height - y);
        const size_t blockRow = size_t(y) / 4;
        colorFormat->decodeRow(color.Blocks() + blockRow * colorFormat->RowBytes(width), rows,
                               width, rowCount);
        if (hasAlpha)
            kAlphaFormat.decodeRow(alpha.Blocks() + blockRow * kAlphaFormat.RowBytes(width), rows,
                                   width, rowCount);
    }
    return CodecErrorType::None;
}

// On the calling thread: hosts decode several frames at once, and while their processors are busy,
// waiting for chunks on other threads costs more than it saves.
void HapDecompressor::DecodeChunksCallback(const std::function<void(size_t)>& decodeChunk,
                                           size_t count) {
    for (size_t i = 0; i < count; ++i)
        decodeChunk(i);
}

namespace {

void RegisterHapCodec() {
    CodecFactory::RegisterDecompressor(
        CodecType::Hap, [] { return quoncore::allocator::MakeShared<HapDecompressor>(); },
        CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::HapCodec", 4, RegisterHapCodec);

} // namespace

} // namespace Wendrix
