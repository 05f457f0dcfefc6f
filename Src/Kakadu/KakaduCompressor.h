#pragma once

#include "Kakadu/KakaduCodec.h"
#include "Kakadu/KakaduFormats.h"
#include "Wendrix/CompressorBase.h"
#include "Wendrix/Kakadu.h"

#include <Kakadu/StripeCompressor.h>

#include <optional>

namespace Wendrix {

// Writes each frame as one JPEG 2000 codestream. Errors of the SDK answer Exception.
class KakaduCompressor : public CompressorBase {
public:
    // Where the SDK writes a codestream.
    class FrameCompressor : public kdu_core::kdu_compressed_target {
    public:
        void Begin(std::shared_ptr<quoncore::allocator::RecycledMemory> output);
        // The codestream is in the first bytes of the buffer that Begin got, or of a larger one
        // where that was too small.
        std::shared_ptr<quoncore::allocator::RecycledMemory> End(size_t& size);

        bool write(const uint8_t* bytes, int count) override;
        bool start_rewrite(int64_t backtrack) override;
        bool end_rewrite() override;

    private:
        bool Reserve(size_t size);

        std::shared_ptr<quoncore::allocator::RecycledMemory> mOutput;
        size_t mSize = 0;
        std::optional<size_t> mRewritePosition;
    };

    KakaduCompressor();

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // The flag and the quality don't matter.
    CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;
    void EndCompression() override;

private:
    // The image's top row, and the signed step to the row below.
    struct Source {
        const uint8_t* top;
        ptrdiff_t step;
    };

    bool ReadParameters(const CodecParameters& parameters);
    void CreateCodestream();
    std::optional<Source> FindSource(const void* pixels, size_t pixelBytes, int rowBytes) const;
    // Packed samples of 10 bits in words of their own. Empty without memory.
    std::optional<Source> UnpackWords(const Source& source);
    void PushFrame(const Source& source);

    const Kakadu::FrameFormat* mFormat = nullptr;
    int mWidth = 0;
    int mHeight = 0;
    KakaduCompressorParams mParameters;
    FrameCompressor mTarget;
    kdu_core::kdu_thread_env mThreads;
    Kakadu::CodestreamOwner mCodestream;
    kdu_supp::kdu_stripe_compressor mStripes;
    std::shared_ptr<quoncore::allocator::RecycledMemory> mWords; // kept from frame to frame
};

} // namespace Wendrix
