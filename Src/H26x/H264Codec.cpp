#include "Wendrix/H264Codec.h"

#include "Framework/Trace.h"
#include "H26x/Answers.h"
#include "H26x/H264Settings.h"
#include "H26x/PassOptions.h"
#include "H26x/PixelFormatChoice.h"
#include "H26x/Stopwatch.h"
#include "H26x/StreamSettings.h"
#include "Wendrix/HwAccEncCodecManager.h"

#include <boost/rational.hpp>
#include <MainConceptSDK/H264Encoder.h>
#include <Pelmora/Pelmora.h>
#include <Selkor/Selkor.h>
#include <Vintrel/MainConceptCallbacks.h>

namespace Wendrix {

using namespace H26x;

H264Codec::H264Codec() = default;

H264Codec::~H264Codec() {
    H264Codec::CleanUpVideoEncoder();
}

bool H264Codec::TestVideoSettingsChange(const H26xSettings& settings) {
    try {
        h264_v_settings encoder = MakeH264Settings(settings, {});
        return CheckChangesFrames(settings, 2, encoder);
    } catch (const boost::bad_rational&) {
        return true; // an export with this pixel aspect ratio fails
    }
}

bool H264Codec::TestVideoSettingsChange(
    const quonmediatypes::FrameRate& frameRate, int32_t width, int32_t height,
    const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
    int32_t hwEncodeOption, int32_t profile, int32_t level, bool rec2020, bool hdr,
    bool writeHDRMetadata, const colorimetry_t& colorimetry, int32_t bitrateMode, double avgBitrate,
    double maxBitrate, bool useKeyFrameDistance, int32_t keyFrameDistance,
    const krSEIColorCodesRec& seiColorCodes, bool hostColorCodes) {
    return TestVideoSettingsChange({.mFrameRate = frameRate,
                                    .mWidth = width,
                                    .mHeight = height,
                                    .mPixelAspectRatio = pixelAspectRatio,
                                    .mFieldType = fieldType,
                                    .mHWEncodeOption = hwEncodeOption,
                                    .mProfile = profile,
                                    .mLevel = level,
                                    .mWriteHDRMetadata = writeHDRMetadata,
                                    .mColorimetry = colorimetry,
                                    .mBitrateMode = bitrateMode,
                                    .mAvgBitrate = avgBitrate,
                                    .mMaxBitrate = maxBitrate,
                                    .mUseKeyFrameDistance = useKeyFrameDistance,
                                    .mKeyFrameDistance = keyFrameDistance,
                                    .mRec2020 = rec2020,
                                    .mHDR = hdr,
                                    .mSEIColorCodes = seiColorCodes,
                                    .mHostColorCodes = hostColorCodes});
}

void H264Codec::GetAvailableHWEncoders(HWEncoders& encoders) {
    exporter::HwAccEncCodecManager().GetAvailableEncoders(HwAccCodecType::H264, encoders);
}

void H264Codec::SetPixelFormat() {
    const SoftwareFormats formats{.large = quonmediatypes::kPixelFormat_vux7,
                                  .small = quonmediatypes::kPixelFormat_vuyx,
                                  .is10Bit = mProfile == 4};
    mPixelFormat = WithFieldChroma(
        *this, ChoosePixelFormat(*this, formats, mBiplanarSoftware, mUseHWEncoding));
}

void H264Codec::SetHWPreferredPixelFormat() {
    mHWCodecHelper->GetDefaultPixelFormat(&mPixelFormat);
    mPixelFormat = WithFieldChroma(*this, mPixelFormat);
}

int32_t H264Codec::CreateSoftwareVideoEncoder() {
    if (!mSoftwareEncodeAllowed)
        return Fail(kExport_SoftwareNotAllowed, "no hardware encoder, and software isn't allowed");
    WENDRIX_TRACE(6, "H264Codec", "No H/W Codec found for H.264");

    const auto frames = Pelmora::SDKToMorlundPixelFormat(mPixelFormat);
    h264_v_settings settings = MakeH264Settings(*this, frames);
    // H.264 stores the rows of interlaced pictures in fours.
    const int32_t rowGroup = settings.interlaced ? 4 : 2;
    if (CheckChangesFrames(*this, rowGroup, settings)) {
        // An export keeps its frames; the level gives way.
        H26xSettings automatic = *this;
        automatic.mLevel = kAutomaticLevel;
        settings = MakeH264Settings(automatic, frames);
        if (CheckChangesFrames(*this, rowGroup, settings))
            return Fail(kExport_Failed, "no level holds such frames");
    }
    settings.pass = mVideoPasses == 2 ? 1 : 0;
    mH264Settings = std::make_unique<h264_v_settings>(settings);
    if (!MakeEncoder())
        return Fail(kExport_Failed, "the encoder refuses frames of ", mWidth, " x ", mHeight,
                    " or their settings");
    if (mEncodeAudio && !mAudioEncoder)
        return Fail(kExport_Failed, "no audio encoder");
    return kExport_Success;
}

bool H264Codec::MakeEncoder() {
    H264Codec::CleanUpVideoEncoder();
    mH264Encoder = h264OutVideoNew(GetMCCallbacks(0), mH264Settings.get(), 0, -1, 0, 0);
    return mH264Encoder;
}

int32_t H264Codec::InitializeVideoEncoder(int32_t pass, bufstream* output) {
    if (!mH264Encoder)
        return kExport_Failed;
    if (mVideoPasses == 2) {
        mH264Settings->pass = pass + 1;
        if (!MakeEncoder())
            return kExport_Failed;
    }
    const PassOptions options(mMultipassBufstream.get());
    return h264OutVideoInit(mH264Encoder, output, options.List());
}

int32_t H264Codec::PushVideoFrame(const char* pixels, int32_t rowBytes, int32_t width,
                                  int32_t height) {
    const auto alive = weak_from_this().lock();
    const Stopwatch time(mVideoEncodeMilliseconds);
    return H26xCodec::PushVideoFrame(pixels, rowBytes, width, height);
}

int32_t H264Codec::PushVideoFrameKPix(KPixHand frame) {
    return PushPixelBuffer(frame, 1);
}

int32_t H264Codec::PutSoftwareFrame(const void* pixels, int32_t rowBytes, uint32_t format) {
    const int32_t result =
        h264OutVideoPutFrame(mH264Encoder, pixels, rowBytes, mWidth, mHeight, format, 0);
    return result == 0 ? kExport_Success : kExport_FrameRefused;
}

bool H264Codec::EndSwVideoEncode(bool abort) {
    constexpr int32_t kAlwaysWholeApplication = 16;
    const bool drops = abort && Selkor::GetApplicationType() != kAlwaysWholeApplication;
    return h264OutVideoDone(mH264Encoder, drops) == 0;
}

void H264Codec::CleanUpVideoEncoder() {
    if (mH264Encoder)
        h264OutVideoFree(mH264Encoder);
    mH264Encoder = nullptr;
}

int32_t H264Codec::GetParameterSets(uint8_t* buffer, int32_t& size) {
    if (!mH264Settings)
        return Fail(kExport_Failed, "no software encoder, and no parameter sets");
    return h264OutVideoGetParSets(GetMCCallbacks(0), mH264Settings.get(), buffer, &size);
}

void H264Codec::GetVideoStreamSettings(mp4mux_stream_settings& settings,
                                       mc_video_format& format) const {
    const auto frames = Pelmora::SDKToMorlundPixelFormat(mPixelFormat);
    DescribeVideo(*this, kStreamH264, ColorsOf(*this, frames, 5), settings, format);
}

} // namespace Wendrix
