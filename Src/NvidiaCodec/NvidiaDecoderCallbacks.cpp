// What the parser tells the decoder, on the thread of the sample that it parses.
#include "NvidiaCodec/NvidiaDecoder.h"

#include <quoncore/tracerecorder.h>

#include <algorithm>

namespace Wendrix {

using namespace NvidiaCodec;
using namespace quoncore::debug::tracerecorder;

namespace {

BlockSink* const gPictureSink = RegisterBlockProvider("import.nvidiadecoder.handle-decode", {}, 60);

constexpr uint32_t kMappedSurfaces = 2;

// No exception may cross the driver's library.
template<typename Operation>
int AnswerParser(const Operation& operation) noexcept {
    try {
        return operation();
    } catch (...) {
        return 0;
    }
}

// Empty when no frame takes the stream's pictures as they are.
std::optional<cudaVideoSurfaceFormat> SurfaceFormatOf(const CUVIDEOFORMAT& format,
                                                      const NvidiaGeneration& generation) {
    if (format.chroma_format == cudaVideoChromaFormat_420)
        return format.bit_depth_luma_minus8 != 0 ? cudaVideoSurfaceFormat_P016
                                                 : cudaVideoSurfaceFormat_NV12;
    if (format.chroma_format == cudaVideoChromaFormat_422 && generation.decodes422 &&
        format.bit_depth_chroma_minus8 != 0)
        return cudaVideoSurfaceFormat_P216;
    return std::nullopt;
}

} // namespace

int NvidiaDecoder::HandleVideoSequenceCallback(void* decoder, CUVIDEOFORMAT* format) {
    auto& self = *static_cast<NvidiaDecoder*>(decoder);
    return AnswerParser([&] {
        const int surfaces = self.HandleVideoSequence(format);
        self.mRequest.isStreamRefused = surfaces == 0;
        return surfaces;
    });
}

int NvidiaDecoder::HandlePictureDecodeCallback(void* decoder, CUVIDPICPARAMS* picture) {
    return AnswerParser(
        [&] { return static_cast<NvidiaDecoder*>(decoder)->HandlePictureDecode(*picture); });
}

int NvidiaDecoder::HandleVideoSequence(const CUVIDEOFORMAT* sequence) {
    mCanDecode = false;
    if (!sequence) {
        Trace(5, "NvidiaDecoder not initialized or input video format is null");
        return 0;
    }
    const CUVIDEOFORMAT& format = *sequence;
    if (!IsDecodable(format))
        return 0;
    const std::optional<cudaVideoSurfaceFormat> surfaceFormat =
        SurfaceFormatOf(format, mGeneration);
    if (!surfaceFormat) {
        Trace(5, "No frames for chroma format ", int(format.chroma_format), " with ",
              format.bit_depth_chroma_minus8 + 8, " bits");
        return 0;
    }
    mSurfaceFormat = *surfaceFormat;
    mIsProgressive = format.progressive_sequence != 0;
    mMaxWidth = std::max(mMaxWidth, format.coded_width);
    mMaxHeight = std::max(mMaxHeight, format.coded_height);
    mCanDecode = CreateDecoder(format);
    return mCanDecode ? int(format.min_num_decode_surfaces) : 0;
}

bool NvidiaDecoder::IsDecodable(const CUVIDEOFORMAT& format) const {
    CUVIDDECODECAPS caps{.eCodecType = format.codec,
                         .eChromaFormat = format.chroma_format,
                         .nBitDepthMinus8 = format.bit_depth_luma_minus8};
    if (!AskCard(caps))
        return false;
    if (!caps.bIsSupported) {
        Trace(5, "Codec not supported on this GPU");
        return false;
    }
    if (format.coded_width > caps.nMaxWidth || format.coded_height > caps.nMaxHeight) {
        Trace(5, "Resolution          : ", format.coded_width, "x", format.coded_height,
              "Max Supported (wxh) : ", caps.nMaxWidth, "x", caps.nMaxHeight,
              "Resolution not supported on this GPU");
        return false;
    }
    const uint32_t macroblocks = (format.coded_width / 16) * (format.coded_height / 16);
    if (macroblocks > caps.nMaxMBCount) {
        Trace(5, "MBCount             : ", macroblocks, "Max Supported mbcnt : ", caps.nMaxMBCount,
              "MBCount not supported on this GPU");
        return false;
    }
    return true;
}

bool NvidiaDecoder::CreateDecoder(const CUVIDEOFORMAT& format) {
    const CUVIDEOFORMAT::Area& area = format.display_area;
    CUVIDDECODECREATEINFO info{
        .ulWidth = format.coded_width,
        .ulHeight = format.coded_height,
        .ulNumDecodeSurfaces = format.min_num_decode_surfaces,
        .CodecType = format.codec,
        .ChromaFormat = format.chroma_format,
        .ulCreationFlags = cudaVideoCreate_PreferCUVID,
        .bitDepthMinus8 = format.bit_depth_luma_minus8,
        .ulMaxWidth = mMaxWidth,
        .ulMaxHeight = mMaxHeight,
        .display_area = {int16_t(area.left), int16_t(area.top), int16_t(area.right),
                         int16_t(area.bottom)},
        .OutputFormat = mSurfaceFormat,
        .DeinterlaceMode =
            mIsProgressive ? cudaVideoDeinterlaceMode_Weave : cudaVideoDeinterlaceMode_Adaptive,
        .ulTargetWidth = uint32_t(mTargetWidth),
        .ulTargetHeight = uint32_t(mTargetHeight),
        .ulNumOutputSurfaces = kMappedSurfaces,
    };
    Trace(7, "Video Decoding Params:", "\tNum Surfaces : ", info.ulNumDecodeSurfaces,
          "\tCrop         : [", area.left, ", ", area.top, ", ", area.right, ", ", area.bottom, "]",
          "\tResize       : ", info.ulTargetWidth, "x", info.ulTargetHeight);

    ScopedContext current(*mContext);
    CUvideodecoder decoder = nullptr;
    if (!Check("Failed to Push CUDA Context", current.PushResult()) ||
        !Check("Failed to create Decoder", mLibrary->cuvidCreateDecoder(&decoder, &info)))
        return false;
    mDecoder = {decoder, mLibrary->cuvidDestroyDecoder}; // the former one goes
    return Check("Failed to Pop CUDA Context", current.Pop());
}

int NvidiaDecoder::HandlePictureDecode(CUVIDPICPARAMS& picture) {
    const ScopedBlock block(gPictureSink, "Nvidia Handle Decode: ", int(TraceIdentifier()));
    // Others that the same sample completes have no frame: a field from before, or more pictures.
    const bool isRequested = picture.timestamp == mRequest.number && !mRequest.result;
    std::optional<PictureResult> result;
    if (mCanDecode)
        result = DecodePicture(picture, isRequested ? mRequest.frame : nullptr);
    else if (isRequested && !mRequest.isStreamRefused)
        Trace(5, "No pictures of this stream since the last failure");
    mCanDecode = result.has_value();
    if (isRequested)
        mRequest.result = result.value_or(PictureResult{CodecErrorType::BackEndFailed});
    return result ? 1 : 0;
}

std::optional<NvidiaDecoder::PictureResult> NvidiaDecoder::DecodePicture(CUVIDPICPARAMS& picture,
                                                                         KPixHand frame) {
    const DecoderLibrary& library = *mLibrary;
    ScopedContext current(*mContext);
    if (!Check("Failed to Push CUDA Context", current.PushResult()))
        return std::nullopt;
    // A refused picture leaves its surface as it was, with an older picture and that one's status.
    if (!Check("Failed to Decode Frame", library.cuvidDecodePicture(mDecoder.get(), &picture))) {
        mHasRefusedPicture = true;
        return std::nullopt;
    }

    MappedSurface surface{.format = mSurfaceFormat, .width = mTargetWidth, .height = mTargetHeight};
    CUVIDPROCPARAMS parameters{.progressive_frame = mIsProgressive};
    if (!Check("Failed to Map Frame",
               library.cuvidMapVideoFrame64(mDecoder.get(), picture.CurrPicIdx, &surface.address,
                                            &surface.pitch, &parameters)))
        return std::nullopt;
    const std::optional<PictureResult> result = CopyPicture(picture.CurrPicIdx, surface, frame);
    if (!Check("Failed to UnMap Frame",
               library.cuvidUnmapVideoFrame64(mDecoder.get(), surface.address)) ||
        !Check("Failed to Pop CUDA Context", current.Pop()))
        return std::nullopt;
    return result;
}

std::optional<NvidiaDecoder::PictureResult>
NvidiaDecoder::CopyPicture(int picture, const MappedSurface& surface, KPixHand frame) const {
    CUVIDGETDECODESTATUS status{};
    if (!Check("Failed to get Decode Status",
               mLibrary->cuvidGetDecodeStatus(mDecoder.get(), picture, &status)))
        return std::nullopt;
    if (status.decodeStatus != cuvidDecodeStatus_Success) {
        if (frame)
            Trace(5, "Damaged picture, decode status ", int(status.decodeStatus));
        return PictureResult{CodecErrorType::BackEndFailed, true};
    }
    if (!frame)
        return PictureResult{CodecErrorType::None};
    if (!FitsFrame(surface, frame)) {
        Report("Failed to copy to Host Frame", CUDA_ERROR_UNKNOWN);
        return PictureResult{CodecErrorType::InvalidArgument};
    }
    if (!Check("Failed to copy memory to CUDA Device Frame",
               NvidiaDecoderCopyToHostFrame(mContext->Driver(), surface, frame)))
        return std::nullopt;
    return PictureResult{CodecErrorType::None};
}

} // namespace Wendrix
