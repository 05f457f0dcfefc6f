#pragma once

#include "MainConcept/MainConceptCodec.h"
#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

// Decodes 'avci', 'hvci' and 'mp2i', each frame on its own and on the calling thread.
class MainConceptIntraDecompressor : public DecompressorBase {
public:
    explicit MainConceptIntraDecompressor(CodecType type) : mType(type) {}

    bool SupportsSharedContext() override { return true; }
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    // Takes a RecycledMemory with parameter sets.
    CodecErrorType SetSharedContext(
        std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) override;
    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;

    // After a failure the pixels are as they were.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

protected:
    // How a codec type is decoded.
    struct StreamKind {
        MainConcept::DecoderSource* acquire;
        bool takesParameterSets;
        bool isIntraOnly;
        int32_t sliceCount; // 0: unknown
    };

    CodecType Type() const { return mType; }
    bool HasDecoder() const { return mDecoder != nullptr; }
    MainConceptDecoder& Decoder() { return *mDecoder; }

    // The frame size, and what the property list says of parameter sets and levels.
    void TakeRun(int width, int height, const quoncore::proplist::PropList& decoderParameters);
    void SetPoolKey(int32_t key) { mPoolKey = key; }
    int32_t PoolKey() const { return mPoolKey; }

    // Acquires a decoder unless there is one, and tells it what has changed. False without one.
    bool PrepareDecoder(const StreamKind& kind, const MainConcept::OutputFormat& output);
    // Whether the decoder knows the stream's parameter sets, from its buffer or given before.
    bool KnowsSequence();
    int32_t ChooseChromaFormat(const quonmediatypes::PixelFormat& format) const;

private:
    CodecErrorType PrepareDecoder(const quonmediatypes::PixelFormat& format);
    void SupplyParameterSets();
    CodecErrorType DecodeScaled(const MainConcept::FramePlanes& frame, int width, int height);
    CodecErrorType DecodeWhole(const MainConcept::FramePlanes& frame,
                               const quonmediatypes::PixelFormat& format, int width, int height);
    CodecErrorType DecodePadded(const MainConcept::FramePlanes& frame,
                                const quonmediatypes::PixelFormat& format, int width, int height,
                                int decodedHeight, int rowsAbove);
    CodecErrorType DecodeInto(const MainConcept::FramePlanes& frame);

    const CodecType mType;
    int32_t mPoolKey = 0;
    int mWidth = 0;
    int mHeight = 0;
    int32_t mSPSTableIndex = -1;
    bool mDecodesToFullRange = false;
    bool mInterpretsAsLegalRange = false;
    std::shared_ptr<quoncore::allocator::RecycledMemory> mParameterSets;

    std::shared_ptr<MainConceptDecoder> mDecoder;
    MainConcept::OutputFormat mOutput; // that the decoder knows
    bool mHasNewSets = false;          // that the decoder doesn't
    bool mKnowsSequence = false;
};

} // namespace Wendrix
