#include "MainConcept/MainConceptGOPDecompressor.h"

#include "Framework/Failure.h"
#include "Framework/PixelFormats.h"

#include <quoncore/codeprofiler.h>

#include <mutex>

namespace Wendrix {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;
using namespace MainConcept;

namespace {

constexpr char kTraceCategory[] = "MainConceptGOPDecompressor";

// The decoder's buffer for one request, whose memory it must not touch afterwards.
class RequestBuffer {
public:
    RequestBuffer(MainConceptDecoder& decoder, const CompressedSamples& samples)
        : mDecoder(decoder), mBuffer(0) {
        mBuffer.AppendChunks(samples);
        mDecoder.SetCompressedBuffer(&mBuffer);
    }
    ~RequestBuffer() { mDecoder.SetCompressedBuffer(static_cast<SegmentedMemoryBuffer*>(nullptr)); }
    RequestBuffer(const RequestBuffer&) = delete;
    RequestBuffer& operator=(const RequestBuffer&) = delete;

private:
    MainConceptDecoder& mDecoder;
    SegmentedMemoryBuffer mBuffer;
};

} // namespace

int MainConcept::CountSliceNALUnits(const RecycledMemory& sample) {
    constexpr int kSlice = 1, kIDRSlice = 5;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(sample.Data());
    int count = 0;
    for (size_t i = 0; bytes && i + 4 < sample.Size(); ++i) {
        const int type = bytes[i + 3] & 0x1F;
        if (bytes[i] == 0 && bytes[i + 1] == 0 && bytes[i + 2] == 1 &&
            (type == kSlice || type == kIDRSlice))
            ++count;
    }
    return count;
}

MainConceptGOPDecompressor::MainConceptGOPDecompressor(CodecType type)
    : MainConceptIntraDecompressor(type), mCompletions(quoncore::threads::CreateSubExecutor(
                                              quoncore::threads::CreateCPUBoundExecutor(), 1)) {}

MainConceptGOPDecompressor::~MainConceptGOPDecompressor() {
    mCompletions->Terminate();
    mCompletions->Flush();
}

CodecErrorType MainConceptGOPDecompressor::BeginDecompression(
    int width, int height, PixelFormat, const CodecParameters&,
    const quoncore::proplist::PropList& decoderParameters) {
    const std::scoped_lock lock(mLock);
    const std::scoped_lock sizeLock(mSizeLock);
    int32_t importer = PoolKey();
    decoderParameters.GetValue("ImporterID", importer);
    SetPoolKey(importer);
    TakeRun(width, height, decoderParameters);
    if (HasDecoder())
        Decoder().FlushCache(); // samples may come from elsewhere now
    mIsCancelled = false;
    mSlot = Hardware::HWDecoderSlot::Take(CodecVendor::MainConcept, IsUHDResolution(width, height));
    return CodecErrorType::None;
}

CodecErrorType MainConceptGOPDecompressor::GetSupportedOutputs(DecompressorOutputs& outputs) {
    const std::scoped_lock lock(mSizeLock);
    return MainConceptIntraDecompressor::GetSupportedOutputs(outputs);
}

void MainConceptGOPDecompressor::EndDecompression() {
    mCompletions->Terminate();
    mCompletions->Flush();
    const std::scoped_lock lock(mLock);
    mSlot.Release();
}

bool MainConceptGOPDecompressor::RequestCancel() {
    mIsCancelled = true;
    return true;
}

CodecErrorType MainConceptGOPDecompressor::PrepareDecoder(const CompressedSamples& samples,
                                                          const PixelFormat& format) {
    StreamKind kind{AcquireH264Decoder, true, false, 0};
    if (Type() == CodecType::HEVC) {
        if (!HasDecoder() && !HasHEVCModule<MainConceptGOPDecompressor>())
            return Fail(kTraceCategory, CodecErrorType::ModuleUnavailable,
                        "the HEVC decoder isn't installed");
        kind.acquire = AcquireHEVCDecoder;
    } else if (Type() != CodecType::H264) {
        return Fail(kTraceCategory, CodecErrorType::ModuleUnavailable, "no decoder for codec type ",
                    uint32_t(Type()));
    }
    if (!HasDecoder() && samples.front())
        kind.sliceCount = CountSliceNALUnits(*samples.front());
    const OutputFormat output{Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                              ChooseChromaFormat(format), GetPixelFormatBitDepth(format)};
    return MainConceptIntraDecompressor::PrepareDecoder(kind, output)
               ? CodecErrorType::None
               : Fail(kTraceCategory, CodecErrorType::Failed, "no decoder could be had");
}

CodecErrorType MainConceptGOPDecompressor::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int width, int height,
    PixelFormat format, const std::vector<KPixHand>& outputs, PerFrameSettings) {
    if (samples.empty())
        return Fail(kTraceCategory, CodecErrorType::Failed, "no samples");
    // A completion may drop the last other reference while the next picture is decoded.
    const auto self = SharedAs<MainConceptGOPDecompressor>();
    const std::scoped_lock lock(mLock);
    if (completion && mCompletions->IsStopping())
        return Fail(kTraceCategory, CodecErrorType::Failed, "the run has ended");
    if (const CodecErrorType answer = PrepareDecoder(samples, format);
        answer != CodecErrorType::None)
        return answer;

    const RequestBuffer buffer(Decoder(), samples);
    if (!KnowsSequence())
        return Fail(kTraceCategory, CodecErrorType::Failed, "no parameter sets in ", samples.size(),
                    " samples, and none given");
    Decoder().RewindBuffer();
    return DecodePictures(completion, width, height, format, outputs);
}

CodecErrorType MainConceptGOPDecompressor::DecodePictures(const Completion& completion, int width,
                                                          int height, const PixelFormat& format,
                                                          const std::vector<KPixHand>& outputs) {
    CodecErrorType result = CodecErrorType::None;
    for (const KPixHand output : outputs) {
        if (mIsCancelled) {
            Decoder().FlushCache();
            Complete(completion, CodecErrorType::Cancelled, output);
            return CodecErrorType::Cancelled;
        }
        const CodecErrorType answer = DecodeMPEGFrameIntoKPix(width, height, format, output)
                                          ? CodecErrorType::None
                                          : CodecErrorType::BackEndFailed;
        if (!Complete(completion, answer, output)) {
            Decoder().FlushCache();
            return Fail(kTraceCategory, CodecErrorType::Cancelled, "the run has ended meanwhile");
        }
        if (answer != CodecErrorType::None)
            result = answer;
    }
    return result;
}

bool MainConceptGOPDecompressor::Complete(const Completion& completion, CodecErrorType answer,
                                          KPixHand output) {
    return !completion || mCompletions->CallAsync([=] { completion(answer, output); });
}

bool MainConceptGOPDecompressor::DecodeMPEGFrameIntoKPix(int width, int height,
                                                         const PixelFormat& format,
                                                         KPixHand output) {
    static quoncore::debug::ProfileDataLog& log =
        quoncore::debug::CodeProfilerManager::Instance().CreateNewProfileDataLog(
            "MainConceptGOPDecompressor::DecodeMPEGFrameIntoKPix", 6);
    const quoncore::debug::CodeProfiler profiler(log);

    // A picture without a place to go is dropped, so that the next one finds its own.
    const auto frame = FindPlanes(output, format, width, height);
    const FramePlanes planes = frame.value_or(FramePlanes());
    Decoder().SetDestinationBuffer(planes.planes.data(), planes.rowBytes.data());
    Decoder().SetDestinationWidthHeight(width, height);
    int unused = 0;
    const bool isDecoded = Decoder().GetNextPicture(unused, unused);
    if (!isDecoded)
        WENDRIX_TRACE(6, kTraceCategory, "GetNextPicture failed");
    if (output && !frame)
        WENDRIX_TRACE(6, kTraceCategory,
                      "No room in the pixel buffer for " << width << " x " << height
                                                         << " pixels of " << format);
    if (isDecoded && frame)
        PutBottomRowFirst(*frame, format, width, height);
    return isDecoded && (frame || !output);
}

CodecErrorType MainConceptGOPDecompressor::DecompressPixels(const void* data, size_t size,
                                                            int width, int height,
                                                            PixelFormat format, KPixHand& output,
                                                            PerFrameSettings) {
    if (!data || size == 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no frame");
    const auto sample = RecycledMemory::Create(0);
    sample->AttachToExternalBuffer(const_cast<void*>(data), size, nullptr);
    std::vector<KPixHand> outputs;
    if (output)
        outputs.push_back(output);
    return DecompressPixelsMultipleSamplesAsync({}, {sample}, width, height, format, outputs, {});
}

} // namespace Wendrix
