#include "NvidiaCodec/NvidiaDecoder.h"

#include "Framework/FailureReport.h"
#include "Hardware/H264Frames.h"

#include <quoncore/breadcrumbs.h>
#include <quoncore/tracerecorder.h>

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

void NvidiaDecoder::ParserDestroyer::operator()(CUvideoparser parser) const {
    GetDecoderLibrary().cuvidDestroyVideoParser(parser);
}

void NvidiaDecoder::DecoderDestroyer::operator()(CUvideodecoder decoder) const {
    GetDecoderLibrary().cuvidDestroyDecoder(decoder);
}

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
    SharedState& shared = mGeneration.shared;
    const std::scoped_lock lock(shared.mutex);
    mContext = shared.decoderContext.lock();
    if (mContext || !LoadNvidiaDecoderLibrary())
        return mContext != nullptr;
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
        Trace(6, "Unsupported Format for Nvidia Decoder");
        return CodecErrorType::Failed;
    }
    mTargetWidth = width;
    mTargetHeight = height;
    properties.GetValue("DecodeWidth", mTargetWidth);
    properties.GetValue("DecodeHeight", mTargetHeight);
    if (width < 1 || height < 1 || mTargetWidth < 1 || mTargetHeight < 1) {
        Trace(6, "No pictures of ", width, "x", height, " decoded to ", mTargetWidth, "x",
              mTargetHeight);
        return CodecErrorType::Failed;
    }

    const bool isUHD = IsUHDResolution(width, height);
    std::optional<Hardware::HWDecoderSlot> slot = Hardware::HWDecoderSlot::TryTake(
        CodecVendor::NVIDIA, isUHD, isUHD ? kMostUHDDecoders : kMostHDDecoders);
    if (!slot) {
        Trace(6, "Max Decoder Instance Limit Reached");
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
           Check("Failed to get Decoder Capablity",
                 GetDecoderLibrary().cuvidGetDecoderCaps(&caps)) &&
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
        Trace(6, "Codec not supported on this GPU. CUDAError : ", int(CUDA_ERROR_UNKNOWN));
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
    if (GetDecoderLibrary().cuvidCreateVideoParser(&parser, &parameters) != CUDA_SUCCESS)
        return false;
    mParser.reset(parser);
    return true;
}

void NvidiaDecoder::EndDecompression() {
    mParser.reset();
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

    CodecErrorType answer = CodecErrorType::None;
    int skipped = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const void* const data = samples[i] ? samples[i]->Data() : nullptr;
        const size_t size = data ? samples[i]->Size() : 0;
        if (!outputs[i] && mCudaCodec == cudaVideoCodec_H264 &&
            IsNonReferenceH264Frame(data, int(size))) {
            ++skipped;
            continue;
        }
        const CodecErrorType result = DecodeFrame(data, size, outputs[i], completion);
        if (result == CodecErrorType::None)
            continue;
        LeaveFailureTrail(size, result);
        answer = result;
    }
    if (skipped > 0)
        Trace(7, "Skipped Decoding for ", skipped, " frames out of ", outputs.size());
    return answer;
}

CodecErrorType NvidiaDecoder::DecodeFrame(const void* data, size_t size, KPixHand frame,
                                          const Completion& completion) {
    const PictureResult result = Parse(data, size, frame);
    if (frame && completion)
        completion(result.answer, frame);
    return result.isDamaged ? CodecErrorType::None : result.answer;
}

NvidiaDecoder::PictureResult NvidiaDecoder::Parse(const void* data, size_t size, KPixHand frame) {
    if (!mParser) {
        Trace(5, "Parser not initialized.");
        return {CodecErrorType::InvalidArgument};
    }
    const ScopedBlock block(gSampleSink, "Nvidia Decode Frame: ", int(TraceIdentifier()));
    mRequest = {++mSampleNumber, frame};
    CUVIDSOURCEDATAPACKET packet{
        .flags = CUVID_PKT_ENDOFPICTURE | (size == 0 ? CUVID_PKT_ENDOFSTREAM : 0),
        .payload_size = uint32_t(size),
        .payload = static_cast<const uint8_t*>(data),
        .timestamp = mSampleNumber,
    };
    if (!Check("Failed to Parse Video Frame",
               GetDecoderLibrary().cuvidParseVideoData(mParser.get(), &packet)))
        return {CodecErrorType::Failed};
    return mRequest.result.value_or(PictureResult{CodecErrorType::BackEndFailed});
}

} // namespace Wendrix
