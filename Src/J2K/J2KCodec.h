// Frames of JPEG 2000 with a header of our own. The coding itself is done by the codestream codec
// (CodecType::Kakadu), which both classes get from the factory.
#pragma once

#include "J2K/J2KFrame.h"
#include "Wendrix/CompressorBase.h"
#include "Wendrix/DecompressorBase.h"

#include <memory>
#include <mutex>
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

// Frames may come from several threads, the first ones too.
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
    // The stream's, or this frame's when none has been decoded yet. Empty, and reported, when that
    // is none of ours.
    std::optional<J2KFrameHeader> FindHeader(std::span<const uint8_t> frame) const;
    // The stream's, which begins with this frame when it is the first. Empty, and reported, when it
    // can't.
    std::optional<J2KFrameHeader> BeginStream(std::span<const uint8_t> frame, int width,
                                              int height);
    CodecErrorType DecodeFrame(std::span<const uint8_t> frame, int width, int height,
                               const quonmediatypes::PixelFormat& format, KPixHand& output,
                               const PerFrameSettings& settings);
    CodecErrorType DecodeAndConvert(std::span<const uint8_t> codestream, int width, int height,
                                    const quonmediatypes::PixelFormat& stored,
                                    const quonmediatypes::PixelFormat& format, KPixHand& output,
                                    const PerFrameSettings& settings);

    mutable std::mutex mMutex; // of the header, which never changes once it is there
    std::optional<J2KFrameHeader> mHeader;
    std::shared_ptr<DecompressorBase> mCodestreams;
};

} // namespace Wendrix
