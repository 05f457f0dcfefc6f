#include "Wendrix/HEVCCodec.h"

#include "Framework/Trace.h"
#include "H26x/Answers.h"
#include "H26x/HEVCSettings.h"
#include "H26x/PassOptions.h"
#include "H26x/PixelFormatChoice.h"
#include "H26x/StreamSettings.h"
#include "Wendrix/FeatureSwitches.h"
#include "Wendrix/HwAccEncCodecManager.h"

#include <Hessar/AudioEncoder.h>
#include <Pelmora/Pelmora.h>
#include <Vintrel/MainConceptCallbacks.h>

namespace Wendrix {

using namespace H26x;

namespace {

constexpr int32_t kProfile_Main10 = 2;
constexpr int64_t kDurationAt25 = quonmediatypes::kTicksPerSecond / 25;

} // namespace

HEVCCodec::HEVCCodec() = default;

HEVCCodec::~HEVCCodec() {
    HEVCCodec::CleanUpVideoEncoder();
}

bool HEVCCodec::TestVideoSettingsChange(const quonmediatypes::FrameRate&, int32_t, int32_t,
                                        const quonmediatypes::PixelAspectRatio&, int32_t, int32_t,
                                        int32_t, int32_t, double, double, bool, int32_t, int32_t) {
    return false;
}

void HEVCCodec::GetAvailableHWEncoders(HWEncoders& encoders) {
    exporter::HwAccEncCodecManager().GetAvailableEncoders(HwAccCodecType::HEVC, encoders);
}

void HEVCCodec::SetPixelFormat() {
    const SoftwareFormats formats{.large = quonmediatypes::kPixelFormat_vup7,
                                  .small = quonmediatypes::kPixelFormat_vuyp,
                                  .is10Bit = mProfile == kProfile_Main10};
    mPixelFormat = ChoosePixelFormat(*this, formats, mBiplanarSoftware, mUseHWEncoding);
}

void HEVCCodec::SetHWPreferredPixelFormat() {
    if (!mHWCodecHelper->GetPixelFormatFor(&mPixelFormat, mProfile == kProfile_Main10, mRec2020,
                                           mHDR, mHostColorCodes))
        mHWCodecHelper->GetDefaultPixelFormat(&mPixelFormat);
}

void HEVCCodec::UpdateColorSpace() {
    if (mHostColorCodes)
        return;
    krSEIColorCodesRec& codes = mSEIColorCodes;
    const bool is10Bit = mProfile == kProfile_Main10;
    if (is10Bit)
        mPixelFormat = quonmediatypes::kPixelFormat_VUp7.code;
    if (mRec2020) { // frames of 8 bits are converted, too
        codes.primaries = codes.matrix = 9;
        codes.transfer = mHDR ? 16 : 14;
    } else if (is10Bit || mHeight > 576) {
        codes.primaries = codes.transfer = codes.matrix = 1;
    } else {
        codes.primaries = codes.matrix = mFrameRate.GetFrameDuration() == kDurationAt25 ? 5 : 6;
        codes.transfer = 6;
    }
}

int32_t HEVCCodec::CreateSoftwareVideoEncoder() {
    if (!mSoftwareEncodeAllowed)
        return Fail(kExport_SoftwareNotAllowed, "no hardware encoder, and software isn't allowed");
    WENDRIX_TRACE(1, "HEVCCodec", "No Native Codec found for HEVC, Using MainConcept SW Encoding");

    mModule = std::make_unique<Fennick::HEVCModuleLoader>();
    const auto settings =
        MakeHEVCSettings(*mModule, *this, Pelmora::SDKToMorlundPixelFormat(mPixelFormat));
    mModule->hevcOutVideoChkSettings(GetMCCallbacks(1), settings.get(), 0);
    mHEVCEncoder = mModule->hevcOutVideoNew(GetMCCallbacks(0), settings.get(), 0, -1, 0, 0);
    if (!mHEVCEncoder)
        return Fail(kExport_Failed, "the module mc_enc_hevc.dll is missing, or refuses");
    if (mEncodeAudio && !mAudioEncoder)
        return Fail(kExport_Failed, "no audio encoder");
    return kExport_Success;
}

int32_t HEVCCodec::InitializeVideoEncoder(int32_t, bufstream* output) {
    if (!mHEVCEncoder)
        return kExport_Failed;
    const PassOptions options(mMultipassBufstream.get());
    return mModule->hevcOutVideoInit(mHEVCEncoder, output, options.List());
}

int32_t HEVCCodec::PushVideoFrameKPixWithRepeatCount(KPixHand frame, int32_t repeatCount) {
    return PushPixelBuffer(frame, repeatCount);
}

int32_t HEVCCodec::PutSoftwareFrame(const void* pixels, int32_t rowBytes, uint32_t format) {
    return mModule->hevcOutVideoPutFrame(mHEVCEncoder, pixels, rowBytes, mWidth, mHeight, format,
                                         0);
}

bool HEVCCodec::EndSwVideoEncode(bool abort) {
    return mModule->hevcOutVideoDone(mHEVCEncoder, abort) == 0;
}

void HEVCCodec::CleanUpVideoEncoder() {
    if (mHEVCEncoder)
        mModule->hevcOutVideoFree(mHEVCEncoder);
    mHEVCEncoder = nullptr;
}

bool HEVCCodec::CanEncodeAndMuxTogether() const {
    return mEncodeAudio && mEncodeVideo && mMuxType == MuxType::MP4 && mAudioEncoder &&
           mAudioEncoder->CanBeMuxedMeanwhile() && EnableHEVCInlineMuxingOnMac() &&
           mVideoPasses < 2;
}

void HEVCCodec::GetVideoStreamSettings(mp4mux_stream_settings& settings,
                                       mc_video_format& format) const {
    const auto frames = Pelmora::SDKToMorlundPixelFormat(mPixelFormat);
    DescribeVideo(*this, kStreamHEVC, ColorsOf(*this, frames, 6), settings, format);
}

} // namespace Wendrix
