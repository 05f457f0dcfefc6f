/*
 * Declares the compressor that owns one ProRes engine for each session, along with the settings
 * that BeginCompression stores for the calls of CompressPixels.
 */
#pragma once

#include "ProRes/ProResSource.h"
#include "Wendrix/CompressorBase.h"

#include <ProResEngine/ProResEncoder.h>

#include <memory>

namespace Wendrix {

// One class for the six types; the engine spreads a frame over its own threads.
class ProResCompressor : public CompressorBase {
public:
    explicit ProResCompressor(CodecType type) : mType(type) {}

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // The flag asks for an alpha channel.
    CodecErrorType BeginCompression(int width, int height, bool hasAlpha, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;
    void EndCompression() override;

    // True from a successful BeginCompression until EndCompression or the next beginning.
    bool IsRunning() const { return mEngine != nullptr; }
    int32_t TargetSize() const { return mTargetSize; }

private:
    // The engine comes from ProResEncoder::Create and must go back through Destroy, not delete.
    struct DestroyEngine {
        void operator()(ProResEncoderHandle* engine) const { ProResEncoder::Destroy(engine); }
    };

    const CodecType mType;
    std::unique_ptr<ProResEncoderHandle, DestroyEngine> mEngine;
    quonmediatypes::PixelFormat mFormat;
    // Found once for the session from mFormat; an engineLayout of 0 marks a format that can't be
    // encoded.
    ProRes::SourceRoad mRoad;
    // A member so that it lasts from frame to frame; EndCompression empties it.
    ProRes::SourceBuffer mBuffer;
    ProResFrameSettings mSettings{};
    uint32_t mWidth = 0;
    uint32_t mHeight = 0;
    int32_t mTargetSize = 0;
    // In bytes, the least that CompressPixels accepts as an output buffer.
    uint32_t mFrameBufferSize = 0;
};

} // namespace Wendrix
