#include "NvidiaCodec/NvidiaDecoder.h"

#include "Framework/Completions.h"
#include "Framework/FailureReport.h"

#include <quoncore/breadcrumbs.h>
#include <quoncore/tracerecorder.h>

#include <utility>

namespace Wendrix {

using namespace NvidiaCodec;
using namespace quoncore::debug::tracerecorder;
using quonmediatypes::PixelFormat;

namespace {

BlockSink* const gRunSink = RegisterBlockProvider("import.nvidiadecoder.decompress-frames", {}, 60);
BlockSink* const gSampleSink = RegisterBlockProvider("import.nvidiadecoder.decode-frame", {}, 60);

constexpr int kMostUHDDecoders = 8;
constexpr int kMostHDDecoders = 18;

constexpr std::string_view kNameOfStep[] = {"Failed to cuInit", "Failed to get cuDeviceCount",
                                            "Failed to get cuDeviceGet", "Failed in cuCtxCreate",
                                            "Failed to Pop CUDA Context"};

cudaVideoCodec CudaCodecOf(CodecType type) {
    return type == CodecType::HEVC || type == CodecType::HEVCIntra ? cudaVideoCodec_HEVC
                                                                   : cudaVideoCodec_H264;
}

void LeaveFailureTrail(size_t size, CodecErrorType result) {
    namespace drenna = quoncore::debug::drenna;
    quoncore::utility::Dictionary values;
    values.SetValue(drenna::kCheckpointLevel, drenna::kCheckpointLevel_Debug);
    values.SetValue(drenna::kCheckpointCategory, "NvidiaDecodeFailure");
    values.SetValue("Size", uint64_t(size));
    values.SetValue("Result", int32_t(result));
    drenna::LeaveTrail(std::move(values), {});
}

} // namespace

NvidiaDecoder::NvidiaDecoder(CodecType type, const NvidiaGeneration& generation)
    : mGeneration(generation), mCodecType(type), mCudaCodec(CudaCodecOf(type)) {}

NvidiaDecoder::~NvidiaDecoder() {
    NvidiaDecoder::EndDecompression();
}

void NvidiaDecoder::Report(std::string_view text, CUresult result, int line,
                           const char* function) const {
    constexpr int kLevel = 5;
    Framework::ReportFailure({mGeneration.decoderCategory, kLevel}, text,
                             {{"CUDAError ", uint64_t(result)}}, __FILE__, line, function);
}

bool NvidiaDecoder::Check(std::string_view text, CUresult result, int line,
                          const char* function) const {
    if (result != CUDA_SUCCESS)
        Report(text, result, line, function);
    return result == CUDA_SUCCESS;
}

bool NvidiaDecoder::Initialize() {
    SharedState& shared = *mGeneration.shared;
    const std::scoped_lock lock(shared.mutex);
    mLibrary = LoadNvidiaDecoderLibrary();
    if (!mLibrary) {
        Trace(5, "The driver has no decoder library, or an incomplete one");
        return false;
    }
    mContext = shared.decoderContext.lock();
    if (mContext)
        return true;
    CudaContext::Failure failure;
    mContext = CudaContext::Create(failure);
    if (!mContext)
        Report(kNameOfStep[size_t(failure.step)], failure.result);
    shared.decoderContext = mContext;
    return mContext != nullptr;
}

CodecErrorType NvidiaDecoder::GetSupportedOutputs(DecompressorOutputs&) {
    return CodecErrorType::None;
}

CodecErrorType NvidiaDecoder::GetSupportedPixelFormats(PixelFormats&) {
    return CodecErrorType::None;
}

CodecErrorType NvidiaDecoder::BeginDecompression(int width, int height, PixelFormat format,
                                                 const CodecParameters&,
                                                 const quoncore::proplist::PropList& properties) {
    EndDecompression();
    if (!mContext) {
        Trace(5, "CUDA Context or Decoder Library not initialized");
        return CodecErrorType::ModuleUnavailable;
    }
    if (!mGeneration.acceptsFormat(mCodecType, format)) {
        Trace(5, "Unsupported Format for Nvidia Decoder");
        return CodecErrorType::Failed;
    }
    mTargetWidth = width;
    mTargetHeight = height;
    properties.GetValue("DecodeWidth", mTargetWidth);
    properties.GetValue("DecodeHeight", mTargetHeight);
    if (width < 1 || height < 1 || mTargetWidth < 1 || mTargetHeight < 1) {
        Trace(5, "No pictures of ", width, "x", height, " decoded to ", mTargetWidth, "x",
              mTargetHeight);
        return CodecErrorType::Failed;
    }

    const bool isUHD = IsUHDResolution(width, height);
    std::optional<Hardware::HWDecoderSlot> slot = Hardware::HWDecoderSlot::TryTake(
        CodecVendor::NVIDIA, isUHD, isUHD ? kMostUHDDecoders : kMostHDDecoders);
    if (!slot) {
        Trace(5, "Max Decoder Instance Limit Reached");
        return CodecErrorType::Failed;
    }
    if (const CodecErrorType answer = CheckAbilities(width, height, format);
        answer != CodecErrorType::None)
        return answer;
    if (!CreateParser()) {
        Trace(5, "Failed to create Video Parser");
        return CodecErrorType::ModuleUnavailable;
    }
    mSlot = std::move(*slot);
    return CodecErrorType::None;
}

bool NvidiaDecoder::AskCard(CUVIDDECODECAPS& caps) const {
    ScopedContext current(*mContext);
    return Check("Failed to Push CUDA Context", current.PushResult()) &&
           Check("Failed to get Decoder Capablity", mLibrary->cuvidGetDecoderCaps(&caps)) &&
           Check("Failed to Pop CUDA Context", current.Pop());
}

CodecErrorType NvidiaDecoder::CheckAbilities(int width, int height,
                                             const PixelFormat& format) const {
    const bool is422 = format.Chroma() == quonmediatypes::ChromaSampling::Half422;
    const bool isDeep = is422 || format.Depth() == quonmediatypes::SampleDepth::Bits10;
    CUVIDDECODECAPS caps{.eCodecType = mCudaCodec,
                         .eChromaFormat =
                             is422 ? cudaVideoChromaFormat_422 : cudaVideoChromaFormat_420,
                         .nBitDepthMinus8 = isDeep ? 2u : 0u};
    if (!AskCard(caps))
        return CodecErrorType::ModuleUnavailable;
    if (!caps.bIsSupported) {
        Trace(5, "Codec not supported on this GPU. CUDAError : ", int(CUDA_ERROR_UNKNOWN));
        return CodecErrorType::Failed;
    }
    if (uint32_t(width) > caps.nMaxWidth || uint32_t(height) > caps.nMaxHeight) {
        Report("Resolution not supported on this GPU", CUDA_ERROR_UNKNOWN);
        return CodecErrorType::Failed;
    }
    return CodecErrorType::None;
}

bool NvidiaDecoder::CreateParser() {
    CUVIDPARSERPARAMS parameters{
        .CodecType = mCudaCodec,
        .ulMaxNumDecodeSurfaces = 1, // until the first sequence tells
        .ulErrorThreshold = 100,
        .ulMaxDisplayDelay = 0,
        .pUserData = this,
        .pfnSequenceCallback = HandleVideoSequenceCallback,
        .pfnDecodePicture = HandlePictureDecodeCallback,
    };
    CUvideoparser parser = nullptr;
    if (mLibrary->cuvidCreateVideoParser(&parser, &parameters) != CUDA_SUCCESS)
        return false;
    mParser = {parser, mLibrary->cuvidDestroyVideoParser};
    return true;
}

void NvidiaDecoder::EndDecompression() {
    ++mStream;
    mParser.reset();
    mFilter = {};
    mDecoder.reset();
    mSlot.Release();
    mCanDecode = false;
}

CodecErrorType NvidiaDecoder::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int, int, PixelFormat,
    const std::vector<KPixHand>& outputs, PerFrameSettings) {
    if (samples.empty() || samples.size() != outputs.size()) {
        Trace(5, "Invalid input parameters in DecompressPixelsMultipleSamplesAsync");
        return CodecErrorType::Failed;
    }
    const auto self = SharedAs<NvidiaDecoder>(); // a completion may drop the last other reference
    const ScopedBlock block(gRunSink, "Nvidia Decompress Frames: ", int(TraceIdentifier()));

    Run run{mWaiting, completion, mStream, samples.size()};
    for (size_t i = 0; i < samples.size(); ++i)
        mWaiting.push_back({samples[i], outputs[i], &run});
    while (run.left > 0)
        DecodeNext();
    if (run.skipped > 0)
        Trace(7, "Skipped Decoding for ", run.skipped, " frames out of ", outputs.size());
    return run.answer;
}

// It has samples left when a completion has thrown.
NvidiaDecoder::Run::~Run() {
    std::erase_if(waiting, [this](const WaitingSample& sample) { return sample.run == this; });
}

void NvidiaDecoder::DecodeNext() {
    const WaitingSample sample = std::move(mWaiting.front());
    mWaiting.pop_front();
    Run& run = *sample.run;
    --run.left;
    const void* const data = sample.memory ? sample.memory->Data() : nullptr;
    const size_t size = data ? sample.memory->Size() : 0;
    PictureResult result{CodecErrorType::InvalidArgument};
    if (!mParser || run.stream != mStream) {
        Trace(5, "Parser not initialized.");
    } else {
        const bool isDroppable =
            mCudaCodec == cudaVideoCodec_H264 && mFilter.IsDroppable(data, size);
        if (!sample.frame && isDroppable) {
            ++run.skipped;
            return;
        }
        result = Parse(data, size, sample.frame);
    }
    if (result.answer != CodecErrorType::None && !result.isDamaged) {
        LeaveFailureTrail(size, result.answer);
        run.answer = result.answer;
    }
    if (sample.frame && run.completion)
        Framework::Complete(*this, run.completion, result.answer, sample.frame);
}

NvidiaDecoder::PictureResult NvidiaDecoder::Parse(const void* data, size_t size, KPixHand frame) {
    const ScopedBlock block(gSampleSink, "Nvidia Decode Frame: ", int(TraceIdentifier()));
    mRequest = {++mSampleNumber, frame};
    const bool isTaken = Feed(data, size);
    const std::optional<PictureResult> result = mRequest.result;
    if (std::exchange(mHasRefusedPicture, false)) {
        // Others refer to it, and would come as good ones: the stream begins anew, with a key
        // picture.
        mRequest = {};
        Feed(nullptr, 0);
    }
    if (!isTaken)
        return {CodecErrorType::Failed};
    if (result)
        return *result;
    if (!frame && mFilter.IsSingleField())
        return {CodecErrorType::None}; // its frame is complete with the next sample
    Trace(5, "No picture in a sample of ", size, " bytes");
    return {CodecErrorType::BackEndFailed};
}

bool NvidiaDecoder::Feed(const void* data, size_t size) {
    CUVIDSOURCEDATAPACKET packet{
        .flags = CUVID_PKT_ENDOFPICTURE | (size == 0 ? CUVID_PKT_ENDOFSTREAM : 0),
        .payload_size = uint32_t(size),
        .payload = static_cast<const uint8_t*>(data),
        .timestamp = mSampleNumber,
    };
    return Check("Failed to Parse Video Frame",
                 mLibrary->cuvidParseVideoData(mParser.get(), &packet));
}

} // namespace Wendrix
