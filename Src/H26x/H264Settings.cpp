#include "H26x/H264Settings.h"

#include "H26x/StreamSettings.h"

#include <MainConceptSDK/H264Encoder.h>
#include <Selkor/Selkor.h>
#include <Vintrel/MainConceptCallbacks.h>

#include <algorithm>
#include <cmath>

namespace Wendrix::H26x {

namespace {

constexpr int32_t kProfile_High = 3, kProfile_High10 = 4;
constexpr int32_t kPreset_High = 5, kPreset_SmallDisc = 8, kPreset_LargeDisc = 9;

int32_t PresetOf(const H26xSettings& settings) {
    if (settings.mLevel == kAutomaticLevel)
        return kPreset_High;
    if (settings.mBurnType != BurnType::None)
        return settings.mHeight > 576 ? kPreset_LargeDisc : kPreset_SmallDisc;
    switch (settings.mProfile) {
    case 0:
        return 0;
    case 1:
        return 2;
    case kProfile_High:
    case kProfile_High10:
        return kPreset_High;
    default:
        return settings.mProfile;
    }
}

// Bytes.
int64_t LargestBuffer(const H26xSettings& settings) {
    int64_t largest = INT64_MAX;
    constexpr int32_t kSmallBufferApplication = 4;
    if (settings.mBurnType == BurnType::BluRay)
        largest = Selkor::GetApplicationType() == kSmallBufferApplication ? 2625000 : 3750000;
    else if (settings.mBurnType == BurnType::AVCHD)
        largest = 1750000;
    if (settings.mLevel >= 52)
        largest =
            std::min<int64_t>(largest, settings.mProfile == kProfile_High ? 45000000 : 36000000);
    return largest;
}

void SetRate(const H26xSettings& settings, h264_v_settings& encoder) {
    if (settings.mBitrateMode == 0 || settings.mBitrateMode == 1) {
        encoder.bitRateMode = kConstantBitRate;
        encoder.reserved0C4 = 1;
    } else if (settings.mBitrateMode == 2 || settings.mBitrateMode == 3) {
        encoder.bitRateMode = kVariableBitRate;
    }
    const auto [target, maximum] = RateLimitsOf(settings, encoder.bitRateMode == kConstantBitRate);
    encoder.bitRate = target;
    encoder.maximumBitRate = maximum;
    encoder.bufferSize =
        std::min(std::max(maximum / 8, (target + target / 2) / 8), LargestBuffer(settings));
}

void SetFrames(const H26xSettings& settings, h264_v_settings& encoder) {
    encoder.width = settings.mWidth;
    encoder.height = settings.mHeight;
    encoder.frameRate = settings.mFrameRate.ToDouble();
    if (const auto exact = ExactFrameRate(settings.mFrameRate)) {
        encoder.frameRateNumerator = exact->numerator;
        encoder.frameRateDenominator = exact->denominator;
    }
    encoder.keyFrameInterval =
        settings.mUseKeyFrameDistance ? settings.mKeyFrameDistance : int32_t(encoder.frameRate);
    encoder.interlaced = HasFields(settings);
    if (encoder.interlaced)
        encoder.bottomFieldFirst = settings.mFieldType != 1;
}

void SetPixelAspect(const H26xSettings& settings, h264_v_settings& encoder) {
    const PixelAspect aspect = ReducedPixelAspect(settings.mPixelAspectRatio);
    encoder.pixelAspectNumerator = aspect.numerator;
    encoder.pixelAspectDenominator = aspect.denominator;
    if (settings.mBurnType == BurnType::None || !aspect.IsSquare())
        encoder.pixelAspectIsWritten = 1;
    encoder.reservedA40 |= aspect.IsSquare() ? 0x59 : 0x5B;
}

// The encoder wants them so; what they mean isn't known.
void SetReservedFields(const H26xSettings& settings, h264_v_settings& encoder) {
    if (settings.mHeight > 576)
        encoder.reserved078 = 5;
    encoder.reserved0E0 = 1;
    encoder.reservedCB0 = encoder.reservedC94;
    encoder.reserved02C = 144;
    encoder.reservedC74 = 1;
    encoder.reservedC78 = 1;
    if (settings.mBurnType != BurnType::None)
        encoder.reservedA40 |= 0xC2;
}

} // namespace

h264_v_settings MakeH264Settings(const H26xSettings& settings,
                                 const quonmediatypes::PixelFormat& frames) {
    h264_v_settings encoder{};
    int64_t reserved = 0;
    if (h264OutVideoDefaultSettings(PresetOf(settings), settings.mWidth, settings.mHeight,
                                    settings.mFrameRate.ToDouble(), settings.mFieldType != 0,
                                    GetMCCallbacks(0), &encoder, &reserved) == 1)
        return encoder;
    encoder.profile = settings.mProfile;
    encoder.level = settings.mLevel;
    if (settings.mLevel == kAutomaticLevel)
        encoder.reservedC8C = 0;
    SetFrames(settings, encoder);
    SetPixelAspect(settings, encoder);
    SetRate(settings, encoder);
    SetReservedFields(settings, encoder);
    WriteColors(settings, ColorsOf(settings, frames, 5), encoder.color);
    encoder.secondColor = encoder.color;
    if (settings.mProfile == kProfile_High10)
        encoder.lumaBits = encoder.chromaBits = 10;
    return encoder;
}

bool CheckChangesFrames(const H26xSettings& settings, int32_t rowGroup, h264_v_settings& encoder) {
    h264OutVideoChkSettings(GetMCCallbacks(1), &encoder, 1, nullptr);
    return std::abs(settings.mFrameRate.ToDouble() - encoder.frameRate) >= 1.0 ||
           encoder.width != (settings.mWidth & ~1) ||
           encoder.height != settings.mHeight / rowGroup * rowGroup;
}

} // namespace Wendrix::H26x
