/*
 * Translates the settings of an encode into the parameter blocks that the VPL runtime reads, one
 * for the encoder and one for the processing that scales frames before it. InitMfxEncParams comes
 * first, because InitMfxVppParams copies the encoder's frame description. AllocAndInitMVCSeqDesc
 * may come last, since the blocks already point at the view description that it fills. The
 * extension buffers are members, and two vectors list the ones that the runtime gets to see. The
 * blocks hold raw pointers into this object, so it has to outlive their use.
 */
#include "IntelVPL/Encoder/EncodingParameters.h"

#include "Framework/Trace.h"
#include "IntelVPL/Encoder/EncodeDefaults.h"
#include "IntelVPL/Encoder/FrameLoading.h"
#include "IntelVPL/Encoder/PipelineTrace.h"
#include "IntelVPL/IntelPlatform.h"

#include <quoncore/utility.h>

#include <algorithm>

namespace Wendrix::IntelVPL {

namespace {

constexpr char kCategory[] = "IntelEncoder";

// Filters that a GPU would switch on by itself.
constexpr mfxU32 kUnwantedFilters[] = {MFX_MAKEFOURCC('D', 'N', 'I', 'S'),
                                       MFX_EXTBUFF_VPP_SCENE_ANALYSIS, MFX_EXTBUFF_VPP_DETAIL,
                                       MFX_EXTBUFF_VPP_PROCAMP};

// The runtime tells extension buffers apart by the id and size in their header, so a buffer needs
// this before it is attached.
template<class Buffer>
void SetHeader(Buffer& buffer, mfxU32 id) {
    buffer.Header = {id, sizeof(Buffer)};
}

// With a unit of 16, 1080 becomes 1095 / 16 * 16 = 1088, while 720 stays as it is. With 32, 720
// becomes 736.
mfxU16 RoundUp(int size, int unit) {
    return mfxU16((size + unit - 1) / unit * unit);
}

// Whole macroblocks, in each field.
void SetSize(mfxFrameInfo& frames, uint16_t width, uint16_t height) {
    frames.Width = RoundUp(width, 16);
    // PicStruct has to be set before this is called. Each field of an interlaced picture has half
    // the lines, so whole macroblocks in both need a multiple of 32. The crop keeps the true size,
    // and the padding isn't shown.
    frames.Height = RoundUp(height, frames.PicStruct == MFX_PICSTRUCT_PROGRESSIVE ? 16 : 32);
    frames.CropW = width;
    frames.CropH = height;
}

// Takes the address of the vector's storage. A later push_back could move that storage and
// wouldn't change the count, so call this when the list is complete.
void PointTo(mfxVideoParam& parameters, std::vector<mfxExtBuffer*>& buffers) {
    parameters.ExtParam = buffers.data();
    parameters.NumExtParam = mfxU16(buffers.size());
}

} // namespace

// All headers are filled here, also those of buffers that are never attached. Whether the runtime
// sees a buffer depends on the vectors alone.
EncodingParameters::EncodingParameters() {
    SetHeader(mDoNotUse, MFX_EXTBUFF_VPP_DONOTUSE);
    SetHeader(mViews, MFX_EXTBUFF_MVC_SEQ_DESC);
    SetHeader(mOption, MFX_EXTBUFF_CODING_OPTION);
    SetHeader(mOption2, MFX_EXTBUFF_CODING_OPTION2);
    SetHeader(mColors, MFX_EXTBUFF_VIDEO_SIGNAL_INFO);
}

// CodecId is set first, as the groups of pictures and the trace of the fixed functions read it
// back from the block. Any status but MFX_ERR_NONE ends the function before the extension buffers
// are attached.
mfxStatus EncodingParameters::InitMfxEncParams(const EncodeParams& params,
                                               const mfxVersion& runtime, uint16_t platform) {
    TracePipelineEncode("InitMfxEncParams: Start");
    TracePipelineEncode("Total Time spent convert in PixelFormat: " +
                        quoncore::utility::ConvertFloatToBufferT(g_TotalConvertTime, 17));
    mfxInfoMFX& mfx = encoder.mfx;
    mfx.CodecId = params.CodecId;
    mfx.CodecProfile = params.MvcFlags & EncodeParams::kMultiView
                           ? mfxU16(MFX_PROFILE_AVC_STEREO_HIGH)
                           : params.CodecProfile;
    mfx.CodecLevel = params.CodecLevel;
    mfx.TargetUsage = params.TargetUsage;
    encoder.IOPattern = MFX_IOPATTERN_IN_VIDEO_MEMORY;
    if (const mfxStatus status = SetFrames(params))
        return status;
    SetRates(params);
    SetGroupsOfPictures(params);
    SetFixedFunctions(params.UseFixedFunctionEncode, platform);

    if (params.MvcFlags & EncodeParams::kMultiView)
        mEncoderBuffers.push_back(&mViews.Header);
    if (params.MvcFlags & EncodeParams::kFileForEachView) {
        mOption.ViewOutput = MFX_CODINGOPTION_ON;
        mEncoderBuffers.push_back(&mOption.Header);
    }
    if (params.LookAheadDepth) {
        mOption2.LookAheadDepth = params.LookAheadDepth;
        mEncoderBuffers.push_back(&mOption2.Header);
    }
    if (const mfxStatus status = AddColors(params, runtime))
        return status;
    // After the last push_back to this list, AddColors included.
    PointTo(encoder, mEncoderBuffers);

    // The JPEG fields share a union with the target usage, the groups of pictures and the rates
    // written above. This has to stay behind them, or they would overwrite the quality. Clearing
    // reserved5 removes what the rates left there.
    if (mfx.CodecId == MFX_CODEC_JPEG) { // where the others have their groups of pictures
        mfx.Interleaved = MFX_SCANTYPE_INTERLEAVED;
        mfx.Quality = params.JpegQuality;
        mfx.RestartInterval = 0;
        std::ranges::fill(mfx.reserved5, mfxU16(0));
    }
    TracePipelineEncode("InitMfxEncParams: End");
    return MFX_ERR_NONE;
}

mfxStatus EncodingParameters::SetFrames(const EncodeParams& params) {
    mfxFrameInfo& frames = encoder.mfx.FrameInfo;
    frames.FourCC = params.InputFourCC;
    frames.ChromaFormat = FourCCToChromaFormat(params.InputFourCC);
    frames.PicStruct = params.PicStruct;
    frames.AspectRatioW = params.ParNumerator;
    frames.AspectRatioH = params.ParDenominator;
    // Reads the PicStruct set above to choose the rounding of the height.
    SetSize(frames, params.DstWidth, params.DstHeight);
    return ConvertFrameRate(params.FrameRate, &frames.FrameRateExtN, &frames.FrameRateExtD);
}

// The fields have 16 bits each, and one multiplier for all that don't fit.
void EncodingParameters::SetRates(const EncodeParams& params) {
    constexpr uint32_t kLargest = UINT16_MAX;
    // Without a maximum the target serves as one. A target above the maximum is lowered to it.
    const uint32_t highest = params.MaxBitRate ? params.MaxBitRate : params.BitRate;
    const uint32_t target = std::min(highest, params.BitRate);
    const uint32_t largest = std::max(highest, params.BufferSizeKB);
    // Division rounded up, to find the smallest multiplier that makes the largest value fit. For
    // 100000 it is 99999 / 65535 + 1 = 2, and 50000 is stored. For 131070 it is still 2, for
    // 131071 it is 3.
    const uint32_t unit = largest > kLargest ? (largest - 1) / kLargest + 1 : 1;
    mfxInfoMFX& mfx = encoder.mfx;
    // Look-ahead of either kind replaces the method that the caller asked for.
    mfx.RateControlMethod = params.LookAheadBrc || params.LookAheadDepth
                                ? mfxU16(MFX_RATECONTROL_LA)
                                : params.RateControlMethod;
    // The runtime takes 0 as a multiplier of 1. It applies to all three values below, so they have
    // to be divided by the same unit. The divisions drop the remainder: 100001 with a unit of 2 is
    // encoded as 100000.
    mfx.BRCParamMultiplier = unit > 1 ? mfxU16(unit) : 0;
    mfx.MaxKbps = mfxU16(highest / unit);
    mfx.TargetKbps = mfxU16(target / unit);
    mfx.BufferSizeInKB = mfxU16(params.BufferSizeKB / unit);
    WENDRIX_TRACE(6, kCategory,
                  "Bitrate Params: MaxKbps = "
                      << mfx.MaxKbps << ", TargetKbps = " << mfx.TargetKbps << ", BufferSizeInKB = "
                      << mfx.BufferSizeInKB << ", BRCParamMultiplier = " << mfx.BRCParamMultiplier);
}

void EncodingParameters::SetGroupsOfPictures(const EncodeParams& params) {
    mfxInfoMFX& mfx = encoder.mfx;
    mfx.GopPicSize = params.GopPicSize;
    mfx.GopRefDist = params.GopRefDist;
    if (mfx.CodecId == MFX_CODEC_MPEG2) {
        mfx.GopOptFlag = MFX_GOP_CLOSED;
        mfx.IdrInterval = 1;
    }
    if (mfx.CodecId == MFX_CODEC_HEVC) {
        mfx.IdrInterval = 1; // every key picture; for H.264 that is 0
        WENDRIX_TRACE(6, kCategory,
                      "HEVC GOP Size = " << mfx.GopPicSize << ", IdrInterval = " << mfx.IdrInterval
                                         << ", GopRefDist = " << mfx.GopRefDist
                                         << ", NumRefFrame = " << mfx.NumRefFrame
                                         << ", GPB Enabled = true");
    }
}

// They draw less power than the programmable units. From Tiger Lake on they do all that is needed.
void EncodingParameters::SetFixedFunctions(int32_t mode, uint16_t platform) {
    // Any mode other than these two leaves the choice to the platform. On the early return
    // LowPower keeps its zero, and the runtime decides.
    constexpr int32_t kNever = 0, kAlways = 1;
    if (mode == kAlways)
        WENDRIX_TRACE(6, kCategory, "Fixed-function encode (VDENC) set to ALWAYS_ENABLE");
    else if (mode == kNever || platform < kTigerLake)
        return;
    else
        WENDRIX_TRACE(6, kCategory,
                      "Enabling Fixed-function encode (VDENC) for platform "
                          << PlatformCodeNameToString(platform) << " using codec "
                          << CodecIdToString(encoder));
    encoder.mfx.LowPower = MFX_CODINGOPTION_ON;
}

// An old runtime can't write them. Players then assume BT.709, which few streams of 10 bits are.
mfxStatus EncodingParameters::AddColors(const EncodeParams& params, const mfxVersion& runtime) {
    // Only HEVC streams that come with colour information get the buffer. For the others it isn't
    // an error to have none.
    if (params.CodecId != MFX_CODEC_HEVC || !params.VideoSignalInfoPresent)
        return MFX_ERR_NONE;
    // The buffer needs API 1.27. A runtime of 1.26 fails the test, and one of 2.0 passes by its
    // major number alone.
    const bool isWritten = runtime.Major > 1 || (runtime.Major == 1 && runtime.Minor >= 27);
    // With 8-bit input the colours are left out and the encode goes on. With P010 it ends below.
    if (!isWritten && params.InputFourCC != MFX_FOURCC_P010)
        return MFX_ERR_NONE;
    if (!isWritten) {
        WENDRIX_TRACE(5, kCategory,
                      "Need to write mfxExtVideoSignalInfo, but unsupported VPL API version - "
                      "aborting HW encode...");
        return MFX_ERR_UNSUPPORTED;
    }
    constexpr mfxU16 kUnspecifiedFormat = 5;
    mColors.VideoFormat = kUnspecifiedFormat;
    mColors.ColourDescriptionPresent = params.VideoSignalInfoPresent;
    mColors.ColourPrimaries = params.ColourPrimaries;
    mColors.TransferCharacteristics = params.TransferCharacteristics;
    mColors.MatrixCoefficients = params.MatrixCoefficients;
    WENDRIX_TRACE(6, kCategory,
                  "Writing mfxExtVideoSignalInfo in m_EncExtParams["
                      << mEncoderBuffers.size() << "]: " << mColors.VideoFullRange << ", "
                      << mColors.ColourDescriptionPresent << ", " << mColors.ColourPrimaries << ", "
                      << mColors.TransferCharacteristics << ", " << mColors.MatrixCoefficients);
    mEncoderBuffers.push_back(&mColors.Header);
    return MFX_ERR_NONE;
}

// Needs the finished frame description of InitMfxEncParams. Both sides start as copies of it, so
// format, frame rate and field structure agree, and only the size of the input differs. For
// 1920x1080 scaled to 1280x720, In gets 1920x1088 with a crop of 1080 lines, and Out stays at
// 1280x720.
void EncodingParameters::InitMfxVppParams(const EncodeParams& params) {
    TracePipelineEncode("InitMfxVppParams: Start");
    processing.IOPattern = MFX_IOPATTERN_IN_VIDEO_MEMORY | MFX_IOPATTERN_OUT_VIDEO_MEMORY;
    processing.vpp.Out = encoder.mfx.FrameInfo;
    processing.vpp.In = encoder.mfx.FrameInfo;
    SetSize(processing.vpp.In, params.Width, params.Height);

    mDoNotUse.NumAlg = mfxU32(std::size(kUnwantedFilters));
    // The list is a constant with static lifetime, so the pointer stays good for as long as the
    // runtime may read it.
    mDoNotUse.AlgList = const_cast<mfxU32*>(kUnwantedFilters); // only read
    mProcessingBuffers.push_back(&mDoNotUse.Header);
    if (params.MvcFlags & EncodeParams::kMultiView)
        mProcessingBuffers.push_back(&mViews.Header);
    PointTo(processing, mProcessingBuffers);
    TracePipelineEncode("InitMfxVppParams: End");
}

mfxStatus EncodingParameters::AllocAndInitMVCSeqDesc(uint32_t viewCount) {
    TracePipelineEncode("AllocAndInitMVCSeqDesc(): Start");
    constexpr uint32_t kMostViews = 1024;
    // The code below writes to the entry at index 1, so fewer than two views can't go on. The
    // upper bound also keeps the 16-bit loop counter from wrapping.
    if (viewCount < 2 || viewCount > kMostViews)
        return MFX_ERR_UNSUPPORTED;
    mViewDependencies.assign(viewCount, {});
    mViewIds.resize(viewCount);
    for (mfxU16 view = 0; view < viewCount; ++view)
        mViewDependencies[view].ViewId = mViewIds[view] = view;
    // The reference list itself was zeroed by assign, so its first entry already names view 0.
    // Views after the second get an id but no reference to another view.
    mViewDependencies[1].NumAnchorRefsL0 = 1; // view 0
    mViewDependencies[1].NumNonAnchorRefsL0 = 1;

    mOperationPoint.NumViews = mOperationPoint.NumTargetViews = mfxU16(viewCount);
    mOperationPoint.TargetViewId = mViewIds.data();

    // The description borrows the storage of the vectors, so they must not change their size after
    // this.
    mViews.NumView = mViews.NumViewAlloc = viewCount;
    mViews.View = mViewDependencies.data();
    mViews.NumViewId = mViews.NumViewIdAlloc = viewCount;
    mViews.ViewId = mViewIds.data();
    mViews.NumOP = mViews.NumOPAlloc = 1;
    mViews.OP = &mOperationPoint;
    TracePipelineEncode("AllocAndInitMVCSeqDesc(): End");
    return MFX_ERR_NONE;
}

} // namespace Wendrix::IntelVPL
