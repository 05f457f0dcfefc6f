// Frames of JPEG 2000 with a header of our own. The coding itself is done by the codestream codec
// (CodecType::Kakadu), which both classes get from the factory.
#pragma once

#include "J2K/J2KFrame.h"
#include "Wendrix/CompressorBase.h"
#include "Wendrix/DecompressorBase.h"

#include <memory>
#include <optional>
#include <span>

namespace Wendrix {

class J2KCompressor : public CompressorBase {
public:
    J2KCompressor();

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // Quality 100 is lossless; all others are the same. The flag doesn't matter. Parameters: the
    // field type in four bytes, then a quonmediatypes::PixelAspectRatio; both may be left out.
    CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    // Each frame gets a new buffer.
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;

private:
    J2KFrameHeader mHeader; // of every frame, but for the codestream's size
    std::shared_ptr<CompressorBase> mCodestreams;
};

class J2KDecompressor : public DecompressorBase {
public:
    J2KDecompressor();

    // Keeps nothing: the first frame's header tells everything.
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>
    DecompressToVideoFrame(const KrSDKKPixCreatorSuite* creator, const void* data, size_t size,
                           PerFrameSettings settings) override;
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    CodecErrorType DecodeFrame(std::span<const uint8_t> frame, int width, int height,
                               const quonmediatypes::PixelFormat& format, KPixHand& output,
                               const PerFrameSettings& settings);
    CodecErrorType DecodeCodestream(std::span<const uint8_t> codestream, int width, int height,
                                    const quonmediatypes::PixelFormat& format, KPixHand& output,
                                    const PerFrameSettings& settings);
    CodecErrorType DecodeAndConvert(std::span<const uint8_t> codestream, int width, int height,
                                    const quonmediatypes::PixelFormat& format, KPixHand& output,
                                    const PerFrameSettings& settings);

    std::optional<J2KFrameHeader> mHeader; // the stream's first
    std::shared_ptr<DecompressorBase> mCodestreams;
};

} // namespace Wendrix
