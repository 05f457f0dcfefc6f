#pragma once

#include "Animation/FFMPEGCallbacks.h"
#include "Framework/FixedFormatDecompressor.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CompressorBase.h"

#include <functional>
#include <memory>
#include <span>

namespace Wendrix {

class AnimationCompressor : public CompressorBase {
public:
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // The flag keeps alpha: depth 32 instead of 24. Hosts may leave the format out.
    CodecErrorType BeginCompression(int width, int height, bool hasAlpha, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;

private:
    int mWidth = 0;
    int mHeight = 0;
    bool mHasAlpha = false;
    quonmediatypes::PixelFormat mFormat;
};

// Reads streams of key frames itself; streams with delta frames go through FFmpeg, whose context
// holds the picture that the next frame changes. After a failure the pixels are as they were, but
// for the rows before the damage of a key frame.
class AnimationDecompressor : public Framework::FixedFormatDecompressor {
public:
    AnimationDecompressor() : FixedFormatDecompressor(quonmediatypes::kPixelFormat_argb) {}

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
    // The completion function, when there is one, hears of every sample up to the first that fails.
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;

private:
    CodecErrorType OpenDecoder();
    CodecErrorType Decode(const void* data, size_t size, int width, int height,
                          const quonmediatypes::PixelFormat& format, KPixHand output);
    CodecErrorType DecodeKeyFrame(std::span<const uint8_t> frame, const Framework::PixelRows& rows,
                                  int width, int height) const;
    CodecErrorType DecodeSample(std::span<const uint8_t> sample, const Framework::PixelRows& rows,
                                int width, int height);

    FFMPEG::Callbacks mFFmpeg; // outlives the context
    std::unique_ptr<AVCodecContext, std::function<void(AVCodecContext*)>> mContext;
    uint16_t mBitDepth = 0;
    bool mHasDeltaFrames = false;
};

} // namespace Wendrix
