// H.264 and HEVC decoded by the graphics card.
#pragma once

#include "Framework/Trace.h"
#include "Hardware/H264SampleFilter.h"
#include "Hardware/HWDecoderSlot.h"
#include "NvidiaCodec/CudaContext.h"
#include "NvidiaCodec/NvidiaGeneration.h"
#include "NvidiaCodec/Surfaces.h"
#include "Wendrix/DecompressorBase.h"

#include <deque>
#include <optional>

namespace Wendrix {

// Decodes runs of samples, each with the frame that its picture is to fill, or without one. The
// frames have the size that BeginDecompression was given, or its properties "DecodeWidth" and
// "DecodeHeight", and the layout of the stream: NV12, P010 or, with the later driver, P216.
//
// The completion hears of each frame once, on the calling thread, and may do anything with the
// decoder, also drop it or submit what comes next. That is decoded at once, behind the rest of the
// run, and completes when the completion has returned:
//   None             the frame holds the sample's picture
//   BackEndFailed    the sample gave none, or a damaged one
//   InvalidArgument  the picture doesn't fit the frame, or decompression hasn't begun
//   Failed           the driver refused the sample
// The run's answer is the last of these that isn't None. Damaged pictures don't count there, since
// decoding goes on behind them.
class NvidiaDecoder : public DecompressorBase {
public:
    NvidiaDecoder(CodecType type, const NvidiaCodec::NvidiaGeneration& generation);
    ~NvidiaDecoder() override;

    bool Initialize() override;
    CodecErrorType BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                                      const CodecParameters& parameters,
                                      const quoncore::proplist::PropList& properties) override;
    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;
    void EndDecompression() override;
    CodecVendor GetCodecVendor() override { return CodecVendor::NVIDIA; }

private:
    struct PictureResult {
        CodecErrorType answer;
        bool isDamaged = false; // by the stream: decoding goes on behind it
    };
    // One sample while it is being parsed.
    struct Request {
        int64_t number = 0;
        KPixHand frame = nullptr;
        std::optional<PictureResult> result{}; // of its first picture
        bool isStreamRefused = false;          // and the reason told
    };

    struct Run;
    struct WaitingSample {
        std::shared_ptr<quoncore::allocator::RecycledMemory> memory;
        KPixHand frame;
        Run* run;
    };
    // One call with its samples.
    struct Run {
        std::deque<WaitingSample>& waiting;
        const Completion& completion;
        uint64_t stream;
        size_t left; // to be decoded
        int skipped = 0;
        CodecErrorType answer = CodecErrorType::None;
        ~Run();
    };

    void DecodeNext(); // of the waiting samples
    PictureResult Parse(const void* data, size_t size, KPixHand frame);
    bool Feed(const void* data, size_t size); // the parser

    // The parser's callbacks, inside Parse. The first answers how many surfaces there are, both 0
    // for a failure.
    static int HandleVideoSequenceCallback(void* decoder, CUVIDEOFORMAT* format);
    static int HandlePictureDecodeCallback(void* decoder, CUVIDPICPARAMS* picture);
    int HandleVideoSequence(const CUVIDEOFORMAT* sequence);
    int HandlePictureDecode(CUVIDPICPARAMS& picture);

    bool IsDecodable(const CUVIDEOFORMAT& format) const;
    bool CreateDecoder(const CUVIDEOFORMAT& format);
    // Both are empty when the driver has failed.
    std::optional<PictureResult> DecodePicture(CUVIDPICPARAMS& picture, KPixHand frame);
    std::optional<PictureResult> CopyPicture(int picture, const NvidiaCodec::MappedSurface& surface,
                                             KPixHand frame) const;

    CodecErrorType CheckAbilities(int width, int height,
                                  const quonmediatypes::PixelFormat& format) const;
    // False after a report.
    bool AskCard(CUVIDDECODECAPS& caps) const;
    bool CreateParser();

    // Tells of a failed call of the driver, once; for checks, CUDA_ERROR_UNKNOWN.
    void Report(std::string_view text, CUresult result, int line = __builtin_LINE(),
                const char* function = __builtin_FUNCTION()) const;
    // Whether the call has succeeded.
    bool Check(std::string_view text, CUresult result, int line = __builtin_LINE(),
               const char* function = __builtin_FUNCTION()) const;
    template<typename... Parts>
    void Trace(int level, const Parts&... parts) const {
        Framework::TraceIn(mGeneration.decoderCategory, level, parts...);
    }

    const NvidiaCodec::NvidiaGeneration& mGeneration;
    const CodecType mCodecType;
    const cudaVideoCodec mCudaCodec;
    std::shared_ptr<const NvidiaCodec::DecoderLibrary> mLibrary;
    std::shared_ptr<NvidiaCodec::CudaContext> mContext; // null: not ready

    Hardware::HWDecoderSlot mSlot;
    int mTargetWidth = 0;
    int mTargetHeight = 0;
    std::unique_ptr<CUvideoparser_st, decltype(&::cuvidDestroyVideoParser)> mParser{nullptr,
                                                                                    nullptr};
    // In decoding order. Completions may submit more while a run still has some.
    std::deque<WaitingSample> mWaiting;
    uint64_t mStream = 0; // counts beginnings and ends
    int64_t mSampleNumber = 0;
    Request mRequest;
    Hardware::H264SampleFilter mFilter;

    // Of the current sequence. Without it pictures are refused: the card can't decode the stream,
    // or the driver has failed.
    bool mCanDecode = false;
    bool mHasRefusedPicture = false; // the card, of the current sample
    std::unique_ptr<CUvideodecoder_st, decltype(&::cuvidDestroyDecoder)> mDecoder{nullptr, nullptr};
    cudaVideoSurfaceFormat mSurfaceFormat = cudaVideoSurfaceFormat_NV12;
    bool mIsProgressive = true;
    uint32_t mMaxWidth = 0; // of all sequences
    uint32_t mMaxHeight = 0;
};

} // namespace Wendrix
