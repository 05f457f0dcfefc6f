/*
 * Encodes in software through FFmpegBridge::VideoEncoder behind the interface of a hardware
 * encoder. The calls go in order: PutSettings, StartEncode, PushSingleFrame for each picture,
 * FinishEncode; the settings stay for the next encode. Encoded pictures reach the output file
 * through callbacks during pushing and finishing. mIsEncoding tells the calls whether an encode is
 * open, and the faults are asked at each step, so that a test can make it fail.
 */
#include "FileEncoder.h"

#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <FFmpegBridge/VideoEncoder.h>
#include <quonmediatypes/MediaTypes.h>
#include <quonmediatypes/PixelFormat.h>
#include <Tarvel/KPix.h>

#include <filesystem>
#include <utility>

using namespace Wendrix;

namespace {

constexpr int32_t kFailed = -1;
constexpr auto kRefused = int32_t(0x80000000);

FFmpegBridge::VideoSettings ToVideoSettings(const EncodeSettings& settings, HwAccCodecType codec,
                                            bool is10Bit) {
    using namespace FFmpegBridge;
    // The settings count rates in units of 1024 bits: 2000 becomes 2,048,000.
    constexpr int64_t kBitsPerUnit = 1024;
    const auto rate = quonmediatypes::FrameRateToRatio(settings.mFrameRate);
    // Mode 0 means a constant rate and passes no maximum; the other modes are variable. A key
    // distance of 30 applies where the settings don't use their own.
    VideoSettings video{
        .codec = codec == HwAccCodecType::H264 ? VideoCodec::H264 : VideoCodec::HEVC,
        .width = settings.mWidth,
        .height = settings.mHeight,
        .frameRate = {int(rate.numerator), int(rate.denominator)},
        .pixelAspect = {settings.mPixelAspectRatio.GetNumerator(),
                        settings.mPixelAspectRatio.GetDenominator()},
        .bits = is10Bit ? 10 : 8,
        .fieldOrder = FieldOrder(settings.mFieldType),
        .level = settings.mLevel,
        .speed = EncoderSpeed::Veryfast,
        .lookAhead = 0,
        .rateControl =
            settings.mBitrateMode == 0 ? RateControl::ConstantRate : RateControl::VariableRate,
        .bitRate = settings.mAvgBitrate * kBitsPerUnit,
        .maximumRate = settings.mBitrateMode == 0 ? 0 : settings.mMaxBitrate * kBitsPerUnit,
        .keyDistance = settings.mUseKeyFrameDistance ? settings.mKeyFrameDistance : 30,
    };
    if (const auto* hevc = dynamic_cast<const HEVCEncodeSettings*>(&settings)) {
        video.highTier = hevc->mTier != 0;
        video.colors = {hevc->mSEIColorCodes.primaries, hevc->mSEIColorCodes.transfer,
                        hevc->mSEIColorCodes.matrix};
    }
    return video;
}

// Two planes, the second one behind the rows of the first.
FFmpegBridge::PictureView ViewPixels(const void* pixels, ptrdiff_t rowBytes, int32_t width,
                                     int32_t height, bool is10Bit) {
    FFmpegBridge::BasicPicture<const uint8_t> picture;
    picture.format = is10Bit ? FFmpegBridge::kP010 : FFmpegBridge::kNV12;
    picture.width = width;
    picture.height = height;
    picture.planes[0] = static_cast<const uint8_t*>(pixels);
    // Both planes have the same row length, so with 180 rows of 320 bytes the second starts at
    // byte 57,600.
    picture.planes[1] = picture.planes[0] + rowBytes * height;
    picture.rowSteps = {rowBytes, rowBytes};
    return picture;
}

bool HasTwoPlanes(KPixHand frame, bool is10Bit) {
    using enum quonmediatypes::SampleLayout;
    return GetSampleLayout(Tarvel::GetUnderlyingVideoFramePixelFormat(frame)) ==
           (is10Bit ? P010 : NV12);
}

// Empty when it fails.
Tarvel::KPixOwner CopyToTwoPlanes(KPixHand frame, bool is10Bit, bool hasFields) {
    using namespace quonmediatypes;
    const PixelFormat from = Tarvel::GetUnderlyingVideoFramePixelFormat(frame);
    const bool isBT601 = from.IsYCbCr() && from.Matrix() == YCbCrMatrix::BT601;
    // The 8-bit formats differ by matrix and fields, so the choice keeps both: BT.601 with fields
    // gives nvi3, another matrix without fields nv12. For 10 bits there is one format, whatever
    // the source.
    const PixelFormat eightBits = isBT601 ? (hasFields ? kPixelFormat_nvi3 : kPixelFormat_nv13)
                                          : (hasFields ? kPixelFormat_nvi2 : kPixelFormat_nv12);
    Rect bounds;
    kpixGetBounds(frame, &bounds);
    Tarvel::KPixOwner copy = Tarvel::CreateKPix(is10Bit ? kPixelFormat_p010 : eightBits,
                                                bounds.Width(), bounds.Height());
    const bool isCopied = copy && kpixCopy(frame, copy.get(), &bounds, &bounds, 0) >= 0;
    return isCopied ? std::move(copy) : nullptr;
}

} // namespace

FileEncoder::FileEncoder(CodecVendor vendor, HwAccCodecType codec)
    : mVendor(vendor), mCodec(codec) {}

FileEncoder::~FileEncoder() = default;

bool FileEncoder::Is10Bit() const {
    constexpr int32_t kH264High10 = 4, kHEVCMain10 = 1;
    // The same number means different things to the two codecs: profile 1 has 10 bits for HEVC but
    // not for H.264. Call it after PutSettings has accepted something.
    return mSettings->mProfile == (mCodec == HwAccCodecType::H264 ? kH264High10 : kHEVCMain10);
}

int32_t FileEncoder::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    // The type of the settings has to match the codec. Null is refused as well, because the cast
    // of null is null. A refusal keeps the settings accepted before.
    const bool fits = mCodec == HwAccCodecType::H264
                          ? dynamic_cast<H264EncodeSettings*>(settings.get()) != nullptr
                          : dynamic_cast<HEVCEncodeSettings*>(settings.get()) != nullptr;
    if (!fits || faults.refusesSettings)
        return kRefused;
    mSettings = std::move(settings);
    return 0;
}

int32_t FileEncoder::StartEncode() {
    const bool isTwoPass =
        mSettings && (mSettings->mBitrateMode == 1 || mSettings->mBitrateMode == 3);
    if (!mSettings || mIsEncoding || isTwoPass || faults.failsStart)
        return kFailed;
    const std::filesystem::path path(mSettings->mOutputFilePath);
    // The caller creates the file; the stream is then appended to what it holds.
    if (!std::filesystem::exists(path))
        return kFailed;
    mFile = std::ofstream(path, std::ios::binary | std::ios::app);
    std::string reason;
    mEncoder =
        FFmpegBridge::VideoEncoder::Open(ToVideoSettings(*mSettings, mCodec, Is10Bit()), reason);
    if (!mFile || !mEncoder)
        return kFailed;
    mFramesPushed = 0;
    ++mEncodesStarted;
    mIsEncoding = true;
    return 0;
}

int32_t FileEncoder::PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                                     int32_t height) {
    // Counts first and compares then: with failsPush at 2 the first push compares 1 and goes on,
    // the second fails. 0 matches none, because the count is at least 1 here. A failed push
    // doesn't end the encode.
    if (!mIsEncoding || ++mFramesPushed == faults.failsPush)
        return kFailed;

    // Declared outside the block below, because pixels may point into it until Encode has
    // returned.
    Tarvel::KPixOwner copy;
    if (mVendor == CodecVendor::Intel) {
        // For Intel the argument isn't pixels but an EncodeFrameRef, and the row length comes from
        // its frame.
        KPixHand frame = static_cast<const EncodeFrameRef*>(pixels)->frame;
        if (!HasTwoPlanes(frame, Is10Bit())) { // Intel's encoders take every layout of the host
            copy = CopyToTwoPlanes(frame, Is10Bit(), mSettings->mFieldType != 0);
            if (!copy)
                return kFailed;
            frame = copy.get();
        }
        pixels = kpixGetPixels(frame);
        rowBytes = kpixGetRowbytes(frame);
    }
    const auto write = [this](const FFmpegBridge::EncodedPicture& picture) {
        mFile.write(reinterpret_cast<const char*>(picture.data.data()),
                    std::streamsize(picture.data.size()));
    };
    const bool works =
        mEncoder->Encode(ViewPixels(pixels, rowBytes, width, height, Is10Bit()), write);
    return works && mFile ? 0 : kFailed;
}

int32_t FileEncoder::FinishEncode() {
    // Ending what hasn't begun is a success, so a caller may finish after a failed start.
    if (!mIsEncoding)
        return 0;
    const bool works = mEncoder->Finish([this](const FFmpegBridge::EncodedPicture& picture) {
        mFile.write(reinterpret_cast<const char*>(picture.data.data()),
                    std::streamsize(picture.data.size()));
    });
    mEncoder.reset();
    mFile.close();
    mIsEncoding = false;
    // failsFinish changes just the answer: by now the encoder is finished, the file closed and
    // IsAvailable no longer held back by this encode. Checked after closing, the file also shows a
    // last write that failed.
    return works && mFile && !faults.failsFinish ? 0 : kFailed;
}
