#include "Wendrix/H26xCodec.h"

#include "Exporter/HardwareSelection.h"
#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "H26x/Answers.h"
#include "H26x/AudioPipe.h"
#include "H26x/Bufstreams.h"
#include "H26x/InlineMux.h"
#include "H26x/MuxSettings.h"
#include "H26x/StreamSettings.h"
#include "Wendrix/FeatureSwitches.h"

#include <Hessar/AudioEncoder.h>
#include <Kep/File.h>
#include <Kep/PathUtils.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/string.h>
#include <Selkor/Selkor.h>
#include <Vintrel/MainConceptEncoderHelper.h>

#include <filesystem>

namespace Wendrix {

using namespace H26x;

namespace {

std::u16string VideoPath(const std::u16string& output) {
    using namespace Kep::PathUtils;
    return GetDrivePart(output) + GetDirectoryPart(output) + GetFilePart(output) + u".m4v";
}

// Whether a file of the export can't get its name, which is too long, or that of a folder or a
// device: only the end of the export would notice it.
bool IsNameRefused(const H26xSettings& settings) {
    const auto isRefused = [](const std::u16string& path) {
        std::error_code error;
        const std::filesystem::file_status status = std::filesystem::status(path, error);
        return error == std::errc::filename_too_long ||
               (exists(status) && !is_regular_file(status));
    };
    const std::u16string& output = settings.mOutputPath;
    const bool isDisc = settings.mBurnType != BurnType::None;
    if (isDisc && settings.mEncodeVideo && isRefused(output + u".session"))
        return true;
    // A disc's single stream gets no container.
    const bool isBoth = settings.mEncodeVideo && settings.mEncodeAudio;
    if (settings.mMuxType != MuxType::None && (isBoth || !isDisc))
        return isRefused(output);
    return (settings.mEncodeVideo && isRefused(VideoPath(output))) ||
           (settings.mEncodeAudio && settings.mAudioEncoder &&
            isRefused(settings.mAudioEncoder->GetAudioPath(output)));
}

} // namespace

void BufstreamCloser::operator()(bufstream* stream) const {
    stream->done(true);
    stream->free();
}

H26xCodec::H26xCodec() = default;
H26xCodec::~H26xCodec() = default;

bool H26xCodec::Init(const H26xSettings& settings) {
    if (mSessionHelper || mResult) {
        Fail(kExport_Failed, "a session exports once");
        return false;
    }
    H26xSettings::operator=(settings);
    const int32_t result = AnswerExceptions([&] { return StartEncoders(); });
    if (result != kExport_Success)
        Finish(1);
    return result == kExport_Success;
}

bool H26xCodec::Init(
    bool encodeVideo, bool encodeAudio, const quonmediatypes::FrameRate& frameRate, int32_t width,
    int32_t height, const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
    int32_t hwEncodeOption, int32_t profile, int32_t level, int32_t tier, bool writeHDRMetadata,
    const colorimetry_t& colorimetry, int32_t bitrateMode, double avgBitrate, double maxBitrate,
    bool useKeyFrameDistance, int32_t keyFrameDistance, std::shared_ptr<AudioEncoder> audioEncoder,
    MuxType muxType, MuxSubType muxSubType, int32_t mpeg2MuxValue,
    const std::u16string& sessionText1, const std::u16string& sessionText2,
    const std::u16string& sessionText3, const std::u16string& outputPath, int32_t quality,
    bool softwareEncodeAllowed, bool hwEncodeWanted, bool rec2020, bool hdr,
    const krSEIColorCodesRec& seiColorCodes, bool hostColorCodes, int64_t audioStartFrames,
    uint64_t audioSamplesPerBuffer, quonmediatypes::TickTime startTime,
    quonmediatypes::TickTime endTime, const KrSDKKPixCreatorSuite* pixCreatorSuite,
    quonmediatypes::FrameRate timelineFrameRate, BurnType burnType, bool writeToFile) {
    return Init(H26xSettings{encodeVideo,
                             encodeAudio,
                             frameRate,
                             width,
                             height,
                             pixelAspectRatio,
                             fieldType,
                             hwEncodeOption,
                             profile,
                             level,
                             tier,
                             writeHDRMetadata,
                             colorimetry,
                             bitrateMode,
                             avgBitrate,
                             maxBitrate,
                             useKeyFrameDistance,
                             keyFrameDistance,
                             std::move(audioEncoder),
                             muxType,
                             muxSubType,
                             mpeg2MuxValue,
                             {sessionText1, sessionText2, sessionText3},
                             outputPath,
                             quality,
                             softwareEncodeAllowed,
                             hwEncodeWanted,
                             rec2020,
                             hdr,
                             seiColorCodes,
                             hostColorCodes,
                             audioStartFrames,
                             audioSamplesPerBuffer,
                             startTime,
                             endTime,
                             pixCreatorSuite,
                             timelineFrameRate,
                             burnType,
                             writeToFile});
}

bool H26xCodec::EncodingVideo() const {
    return HasSoftwareVideoEncoder() || mHWCodecHelper;
}

int32_t H26xCodec::StartEncoders() {
    mBiplanarSoftware = Pelmora::IsGPUAccelerationAvailable() && ShouldUseBiplanarForSWEncoding();
    mVideoPasses = mBitrateMode == 3 ? 2 : 1;
    mWriteSeparateFiles = mWriteToFile && !mOutputSink.function;
    if (mWriteSeparateFiles && mOutputPath.empty())
        return Fail(kExport_OutputNotOpened, "no path for the output");
    if (mWriteSeparateFiles && IsNameRefused(*this))
        return Fail(kExport_OutputNotOpened,
                    "the output's name is too long, or that of a folder or a device");
    if (mWriteSeparateFiles && mEncodeAudio && mAudioEncoder && !HoldsSound(*this))
        return Fail(kExport_MultiplexerFailed, "iPod, PSP and 3GPP files don't hold MPEG layer 2");
    mUseHWEncoding = CanUseHWEnc(mHWEncodeWanted);
    SetPixelFormat();
    mSessionHelper = std::make_unique<MainConceptEncoderHelper>();
    mSessionHelper->AddSessionFileMeta(mSessionTexts[0], mSessionTexts[1], mSessionTexts[2], 1);

    if (mEncodeVideo)
        if (const int32_t result = StartVideo())
            return result;
    mMuxesMeanwhile = CanEncodeAndMuxTogether();
    const int32_t result = mEncodeAudio && mAudioEncoder ? StartAudio() : kExport_Success;
    return result == kExport_Success
               ? result
               : Fail(ExportResult(result), "the audio encoder doesn't start: ", result);
}

int32_t H26xCodec::StartVideo() {
    if (mWidth < 1 || mHeight < 1 || !mFrameRate.HasRate())
        return Fail(kExport_Failed, "no frames of ", mWidth, " x ", mHeight, " at ",
                    mFrameRate.ToDouble(), " a second");
    if (mUseHWEncoding)
        ChooseHWEncoder();
    const bool isSoftwareBlocked =
        IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                             "Pellock.Feature.Block_MainConcept_Encode", false);
    if (mHWCodecHelper || isSoftwareBlocked)
        return kExport_Success;
    mUseHWEncoding = false;
    if (mWriteSeparateFiles)
        MakeVideoFile();
    SetPixelFormat();
    return CreateSoftwareVideoEncoder();
}

// An empty file for the video's elementary stream: no attempt finds the bytes of the one before.
void H26xCodec::MakeVideoFile() {
    mVideoSafeSave = std::make_shared<quoncore::filesupport::SafeSave>(VideoPath(mOutputPath));
}

void H26xCodec::ChooseHWEncoder() {
    UpdateColorSpace();
    WENDRIX_TRACE(5, "Pellock", "Looking for H/W codecs for H.26x");
    HWEncoders helpers;
    GetAvailableHWEncoders(helpers);
    for (const auto& helper : helpers)
        if (helper && TryHWEncoder(helper))
            return;
}

// Two exports never start hardware encoders at the same time.
bool H26xCodec::TryHWEncoder(const std::shared_ptr<exporter::IHwAccEncVideoCodecHelper>& helper) {
    const std::scoped_lock lock(exporter::HardwareSelectionMutex());
    if (mWriteSeparateFiles) {
        MakeVideoFile();
        mVideoSafeSave->GetTempFile(); // throws without a place for it: no encoder is to blame
        helper->SetOutputFile(false, mVideoSafeSave);
    }
    const bool hasFields = helper->GetCodecType() == HwAccCodecType::H264 && HasFields(*this);
    if (!helper->BeginEncode(mFrameRate, mWidth, mHeight, mPixelAspectRatio,
                             hasFields ? mFieldType : 0, mHWEncodeOption, mProfile, mLevel, mTier,
                             mBitrateMode, mAvgBitrate, mMaxBitrate, mUseKeyFrameDistance,
                             mKeyFrameDistance, 0, &mSEIColorCodes, mQuality, mUseHWEncoding)) {
        helper->EndEncode();
        return false;
    }
    mHWCodecHelper = helper;
    WENDRIX_TRACE(5, "H26xCodec",
                  "Found H/W codec for H.264 - "
                      << quoncore::string::UTF16ToUTF8(helper->GetName()));
    SetHWPreferredPixelFormat();
    SetHWFrameCompletionCallback(mStartTime, mEndTime, mPixCreatorSuite);
    return true;
}

bool H26xCodec::CanEncodeAndMuxTogether() const {
    constexpr int32_t kApplicationWithFinishedStreams = 16;
    return Selkor::GetApplicationType() != kApplicationWithFinishedStreams && mEncodeAudio &&
           mEncodeVideo && mWriteToFile && mBurnType == BurnType::None &&
           mMuxType == MuxType::MP4 && mMuxSubType == MuxSubType::Standard && mAudioEncoder &&
           mAudioEncoder->CanBeMuxedMeanwhile() && !mHWCodecHelper && mVideoPasses < 2;
}

int32_t H26xCodec::StartAudio() {
    if (!mMuxesMeanwhile && mWriteSeparateFiles) {
        mAudioSafeSave = std::make_shared<quoncore::filesupport::SafeSave>(
            mAudioEncoder->GetAudioPath(mOutputPath));
        return mAudioEncoder->Start(mAudioSafeSave->GetTempFile().FullPath().u16string(), false);
    }
    mAudioPipe = AudioPipe::Create(*this);
    if (mAudioPipe)
        mAudioEncoder->AttachOutput(&mAudioPipe->Stream());
    return mAudioEncoder->Start({}, true);
}

} // namespace Wendrix
