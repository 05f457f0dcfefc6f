#include "Exporter/HwCodecHelper.h"

#include "Exporter/HardwareSelection.h"
#include "Wendrix/EncoderManager.h"

#include <quonmediatypes/PixelFormat.h>

#include <cstdlib>
#include <exception>
#include <filesystem>
#include <mutex>
#include <utility>

namespace exporter {

using Wendrix::EncoderManager;
using Wendrix::HwAccCodecType;

namespace {

krSEIColorCodesRec ReadColorCodes(const krSEIColorCodesRec* colorCodes) {
    return colorCodes ? *colorCodes : krSEIColorCodesRec();
}

} // namespace

HwCodecHelper::HwCodecHelper(const Identity& identity)
    : mIdentity(identity),
      mEncoder(EncoderManager::Instance()->GetEncoder(identity.vendor, identity.codec)),
      mSupportChecker(mEncoder) {}

HwCodecHelper::~HwCodecHelper() {
    if (mEncodeStarted)
        mEncoder->FinishEncode();
}

bool HwCodecHelper::IsEncodeSettingsSupported(
    const void*, const quonmediatypes::FrameRate& frameRate, int32_t width, int32_t height,
    const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
    int32_t hwEncodeOption, int32_t profile, int32_t level, int32_t tier, int32_t bitrateMode,
    double avgBitrate, double maxBitrate, bool useKeyFrameDistance, int32_t keyFrameDistance,
    int32_t bufferConstraint, const krSEIColorCodesRec* colorCodes) {
    const EncodeRequest request{frameRate,
                                width,
                                height,
                                pixelAspectRatio,
                                fieldType,
                                hwEncodeOption,
                                profile,
                                level,
                                tier,
                                bitrateMode,
                                avgBitrate,
                                maxBitrate,
                                useKeyFrameDistance,
                                keyFrameDistance,
                                bufferConstraint,
                                ReadColorCodes(colorCodes)};
    return CanFollow(request) && mSupportChecker.IsSupported(request);
}

bool HwCodecHelper::IsAvailable() {
    return mEncoder && mEncoder->IsAvailable();
}

bool HwCodecHelper::BeginEncode(const quonmediatypes::FrameRate& frameRate, int32_t width,
                                int32_t height,
                                const quonmediatypes::PixelAspectRatio& pixelAspectRatio,
                                int32_t fieldType, int32_t hwEncodeOption, int32_t profile,
                                int32_t level, int32_t tier, int32_t bitrateMode, double avgBitrate,
                                double maxBitrate, bool useKeyFrameDistance,
                                int32_t keyFrameDistance, int32_t bufferConstraint,
                                const krSEIColorCodesRec* colorCodes, int32_t quality, bool) {
    if (mEncodeStarted)
        EndEncode();
    mRequest = {frameRate,
                width,
                height,
                pixelAspectRatio,
                fieldType,
                hwEncodeOption,
                profile,
                level,
                tier,
                bitrateMode,
                avgBitrate,
                maxBitrate,
                useKeyFrameDistance,
                keyFrameDistance,
                bufferConstraint,
                ReadColorCodes(colorCodes),
                quality};
    OnBegin(*mRequest);
    mEncodeStarted = CanFollow(*mRequest) && Start();
    return mEncodeStarted;
}

bool HwCodecHelper::Start() {
    const std::scoped_lock lock(HardwareSelectionMutex());
    // Somebody else may have taken the encoder since this helper was made. Without a file the
    // stream would be lost.
    if (!mEncoder || !mEncoder->IsAvailable() || !mOutputSafeSave)
        return false;
    try {
        const std::filesystem::path output = mOutputSafeSave->GetTempFile().FullPath();
        std::filesystem::resize_file(output, 0); // an encoder that failed may have written there
        return StartEncoder(*mEncoder, MakeEncodeSettings(mIdentity.codec, *mRequest, output));
    } catch (const std::filesystem::filesystem_error&) {
        return false;
    }
}

bool HwCodecHelper::EndEncode() {
    return std::exchange(mEncodeStarted, false) && mEncoder->FinishEncode() >= 0;
}

bool HwCodecHelper::HasSizeOfEncode(int32_t width, int32_t height) const {
    return mEncodeStarted && width == mRequest->width && height == mRequest->height;
}

bool HwCodecHelper::Push(const void* pixels, int32_t rowBytes, int32_t width, int32_t height) {
    return mEncoder->PushSingleFrame(pixels, rowBytes, width, height) == 0;
}

bool HwCodecHelper::EncodeFrameBuffer(const void* pixels, int32_t rowBytes, int32_t width,
                                      int32_t height) {
    if (!pixels || !HasSizeOfEncode(width, height))
        return false;
    const int64_t sampleBytes = Is10Bit(mIdentity.codec, *mRequest) ? 2 : 1;
    return rowBytes >= width * sampleBytes && Push(pixels, rowBytes, width, height);
}

bool HwCodecHelper::SetOutputFile(bool flag,
                                  const std::shared_ptr<quoncore::filesupport::SafeSave>& file) {
    if (!flag)
        mOutputSafeSave = file;
    return false;
}

bool HwCodecHelper::GetPixelFormatFor(KrPixelFormat* format, bool is10Bit, bool isRec2020,
                                      bool isPQ, bool hasHostColorCodes) {
    using namespace quonmediatypes;
    if (mIdentity.codec != HwAccCodecType::HEVC)
        return false;
    if (!is10Bit)
        GetDefaultPixelFormat(format);
    else if (isRec2020 && !hasHostColorCodes)
        *format = isPQ ? kPixelFormat_PO10.code : kPixelFormat_P010.code;
    else
        *format = kPixelFormat_p010.code;
    return true;
}

} // namespace exporter
