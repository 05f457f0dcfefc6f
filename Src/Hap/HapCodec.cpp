/*
 * Decodes a Hap frame into 'bgra' pixels and registers the software decompressor for it.
 * DecompressPixels first checks its arguments and finds the rows of the output, then unpacks up to
 * two textures whole into recycled memory, one for colour and an optional one for alpha. Their
 * formats choose entries of BlockFormat, whose row decoders then write the picture four pixel rows
 * at a time. Pixels are written only after formats and sizes have been checked, so a refused frame
 * leaves the output as it was.
 */
#include "Hap/HapCodec.h"

#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Hap/DXT.h"
#include "Hap/YCoCgDXT.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <algorithm>

namespace Wendrix {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_bgra;
using quonmediatypes::PixelFormat;
using namespace Hap;

namespace {

constexpr char kTraceCategory[] = "HapCodec";

struct Texture {
    std::shared_ptr<RecycledMemory> memory;
    // Bytes that the decoded texture has; the memory may be larger, and Fits compares this one.
    size_t size = 0;
    HapTextureFormat format = HapTextureFormat::None;

    const uint8_t* Blocks() const { return reinterpret_cast<const uint8_t*>(memory->Data()); }
};

// How the rows of blocks of a texture become pixels.
struct BlockFormat {
    HapTextureFormat format;
    size_t blockBytes;
    BlockRowDecoder* decodeRow;

    // A partly covered block counts whole: 30 pixels in DXT5 take 8 blocks, 128 bytes.
    size_t RowBytes(int width) const { return CountBlocks(width) * blockBytes; }
    // A larger texture has longer rows: it is that of another size.
    bool Fits(const Texture& texture, int width, int height) const {
        // The row loop takes its offsets from width and height alone, so this equality keeps it
        // within the blocks. 30 × 10 pixels in DXT5 must be 8 * 3 * 16 = 384 bytes.
        return texture.size == RowBytes(width) * CountBlocks(height);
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
HapResult DecodeTexture(std::span<const uint8_t> frame, uint32_t index, int width, int height,
                        Texture& texture) {
    const size_t pictureSize = quonmediatypes::PixelFormatSize(kPixelFormat_bgra, width, height);
    const size_t textureSize = CountBlocks(width) * CountBlocks(height) * kDXT5BlockBytes;
    texture.memory = RecycledMemory::Create(std::max(pictureSize, textureSize));
    const std::span output(reinterpret_cast<uint8_t*>(texture.memory->Data()),
                           texture.memory->Size());
    return HapDecode(frame, index, HapDecompressor::DecodeChunksCallback, output, texture.size,
                     texture.format);
}

} // namespace

CodecErrorType HapDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat format, KPixHand& output,
                                                 PerFrameSettings) {
    if (!data)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no frame");
    if (format != kPixelFormat_bgra)
        return Fail(kTraceCategory, CodecErrorType::Failed, "unsupported pixel format ", format);
    const auto pixels = Framework::FindPixelRows(output, format, width, height);
    if (!pixels)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no room in the pixel buffer for ",
                    width, " x ", height, " pixels of ", format);

    const std::span frame(static_cast<const uint8_t*>(data), size);
    size_t textureCount = 0;
    if (const HapResult result = HapGetFrameTextureCount(frame, textureCount);
        result != HapResult::NoError)
        return Fail(kTraceCategory, CodecErrorType::Failed, "sections that don't fit into ", size,
                    " bytes, result ", int32_t(result));
    // The second stays at format None and without memory when the frame has just one texture,
    // which makes hasAlpha false below.
    Texture textures[2];
    // A count of 0 still tries texture 0, whose result then decides; textures past the second are
    // ignored.
    for (uint32_t i = 0; i < std::clamp<size_t>(textureCount, 1, 2); ++i)
        if (const HapResult result = DecodeTexture(frame, i, width, height, textures[i]);
            result != HapResult::NoError)
            return Fail(kTraceCategory, CodecErrorType::Failed, "texture ", i, " of ", textureCount,
                        ": result ", int32_t(result));

    const auto& [color, alpha] = textures;
    // The first texture has to be the coloured one: kAlphaFormat isn't in this list, so alpha
    // alone is refused.
    const auto colorFormat = std::ranges::find(kColorFormats, color.format, &BlockFormat::format);
    if (colorFormat == std::end(kColorFormats))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no colours in texture format ",
                    uint32_t(color.format));
    // A second texture in another format is ignored, not refused, as long as it decodes.
    const bool hasAlpha = alpha.format == kAlphaFormat.format;
    if (!colorFormat->Fits(color, width, height) ||
        (hasAlpha && !kAlphaFormat.Fits(alpha, width, height)))
        return Fail(kTraceCategory, CodecErrorType::Failed, "textures of ", color.size, " and ",
                    alpha.size, " bytes aren't of ", width, " x ", height);

    // Both textures in one pass, while the pixels are in the cache.
    for (int y = 0; y < height; y += 4) {
        const Framework::PixelRows rows{pixels->Row(y), pixels->step};
        // The last round may have fewer rows: a height of 10 gives 4, 4 and 2.
        const int rowCount = std::min(4, height - y);
        const size_t blockRow = size_t(y) / 4;
        colorFormat->decodeRow(color.Blocks() + blockRow * colorFormat->RowBytes(width), rows,
                               width, rowCount);
        // After the colours, since the DXT1 and DXT5 decoders write whole pixels, alpha included,
        // while this one keeps the colours.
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

// Nothing here calls RegisterHapCodec; it is handed over when this global is constructed.
const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::HapCodec", 4, RegisterHapCodec);

} // namespace

} // namespace Wendrix
