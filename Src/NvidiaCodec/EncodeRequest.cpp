/*
 * Turns the host's encode settings into the records that start an NVENC session. ToRequest first
 * brings the settings of either codec into one EncodeRequest, with the preset, bit depth and level
 * worked out. ToConfig then lays the request over the library's configuration of that preset, and
 * ToParameters fills the record with sizes, aspect and frame rate. Both must be given the same
 * request, since the preset's configuration and the preset's GUID belong together.
 */
#include "NvidiaCodec/EncodeRequest.h"

#include "Hardware/HEVCLevel.h"
#include "NvidiaCodec/EncoderReports.h"

#include <algorithm>
#include <iterator>
#include <numeric>

namespace Wendrix::NvidiaCodec {

namespace {

// Given as the average bitrate, it makes SetRate leave the preset's rates alone, and SetH264 and
// SetHEVC the preset's level.
constexpr int32_t kRateNotGiven = 1'024'000; // a thousand Mbit/s

// A row is found by codec and number together, since the numbers repeat: 1 is Main for H.264 but
// Main 10 for HEVC.
struct Profile {
    NV_ENC_GUID codec;
    int32_t number; // as EncodeSettings has it
    NV_ENC_GUID guid;
    const char* name;
};

// All others leave the choice to the encoder.
constexpr Profile kProfiles[] = {
    {NV_ENC_CODEC_H264_GUID, 0, NV_ENC_H264_PROFILE_BASELINE_GUID, "H264_PROFILE_BASELINE"},
    {NV_ENC_CODEC_H264_GUID, 1, NV_ENC_H264_PROFILE_MAIN_GUID, "H264_PROFILE_MAIN"},
    {NV_ENC_CODEC_H264_GUID, 3, NV_ENC_H264_PROFILE_HIGH_GUID, "H264_PROFILE_HIGH"},
    {NV_ENC_CODEC_HEVC_GUID, 0, NV_ENC_HEVC_PROFILE_MAIN_GUID, "HEVC_PROFILE_MAIN"},
    {NV_ENC_CODEC_HEVC_GUID, 1, NV_ENC_HEVC_PROFILE_MAIN10_GUID, "HEVC_PROFILE_MAIN10"},
};

// Preset, bit depth, tier and colors keep their defaults here; ToRequest sets those that the codec
// needs. A key frame distance of 0 or less becomes 30.
EncodeRequest TakeCommon(const EncodeSettings& settings, const NV_ENC_GUID& codec) {
    constexpr int32_t kUsualKeyFrameDistance = 30;
    return {
        .codec = codec,
        .profile = settings.mProfile,
        .outputFilePath = settings.mOutputFilePath,
        .width = settings.mWidth,
        .height = settings.mHeight,
        .frameRate = settings.mFrameRate,
        .pixelAspectRatio = settings.mPixelAspectRatio,
        .bitrateMode = settings.mBitrateMode,
        .averageBitrate = settings.mAvgBitrate,
        .maximumBitrate = settings.mMaxBitrate,
        .keyFrameDistance =
            settings.mKeyFrameDistance > 0 ? settings.mKeyFrameDistance : kUsualKeyFrameDistance,
        .level = settings.mLevel,
    };
}

// Thirty times the level, from ten times.
int32_t ToHEVCLevel(int32_t level) {
    // 51 becomes 153; a level that FindHEVCLevel doesn't know counts as 52 and becomes 156.
    constexpr int32_t kOtherwise = 52;
    return 3 * Hardware::FindHEVCLevel(level).value_or(kOtherwise);
}

// Quality 23 gives preset 5 for 3840 x 2160 on a card of capability 7, but 6 for 1920 x 1080 or on
// a card of capability 6. An unknown capability is 0 and so counts as slow.
int ChoosePreset(int32_t quality, int computeCapability, int32_t shorterSide) {
    constexpr int32_t kUHDHeight = 2160;
    const bool isFast = computeCapability > 6; // else the fast presets look too bad
    switch (quality) {
    case 1:
        return isFast ? 1 : 4;
    case 7:
        return isFast ? 2 : 4;
    case 23:
        return isFast && shorterSide >= kUHDHeight ? 5 : 6;
    case 30:
        return 7;
    default:
        return 5;
    }
}

// What doesn't fit is more than any card takes, and must not turn into a small rate.
uint32_t ToBitsPerSecond(int32_t units) {
    // The product needs 64 bits: 4'194'303 units are 4'294'966'272 bit/s and just fit, while one
    // unit more is cut to 4'294'967'295. A negative number turns into a huge one first and ends at
    // the same limit.
    return uint32_t(std::min<uint64_t>(uint64_t(uint32_t(units)) * 1024, UINT32_MAX));
}

void SetRate(NV_ENC_RC_PARAMS& rate, const EncodeRequest& request,
             const NvidiaGeneration& generation) {
    const bool isConstant = request.bitrateMode == 0;
    rate.rateControlMode = isConstant ? NV_ENC_PARAMS_RC_CBR : NV_ENC_PARAMS_RC_VBR;
    if (request.averageBitrate == kRateNotGiven)
        return;
    rate.averageBitRate = ToBitsPerSecond(request.averageBitrate);
    Trace(generation, 6, "Target BitRate ", request.averageBitrate, " kbps");
    // For a constant rate the maximum isn't written, so the preset's stays.
    if (isConstant)
        return;
    rate.maxBitRate = ToBitsPerSecond(request.maximumBitrate);
    Trace(generation, 6, "Maximum BitRate", request.maximumBitrate, " kbps");
}

void SetH264(NV_ENC_CONFIG_H264& config, const EncodeRequest& request) {
    config.chromaFormatIDC = 1;
    if (request.averageBitrate != kRateNotGiven)
        config.level = uint32_t(request.level);
    // The same distance as gopLength in ToConfig, so each group of pictures begins with an IDR
    // picture.
    config.idrPeriod = uint32_t(request.keyFrameDistance);
    config.outputAUD = true;
    config.repeatSPSPPS = true;
}

void SetHEVC(NV_ENC_CONFIG_HEVC& config, const EncodeRequest& request,
             const NvidiaGeneration& generation) {
    constexpr uint32_t kUnspecifiedFormat = 5;
    // The generations store this differently: 10 bits become 2 in version 12, and 10 in each of
    // two members in version 13.
    generation.encode.setHEVCBitDepth(config, request.is10Bit ? 10 : 8);
    if (request.averageBitrate != kRateNotGiven)
        config.level = uint32_t(request.level);
    config.tier = request.isHighTier;
    config.chromaFormatIDC = 1;
    config.idrPeriod = uint32_t(request.keyFrameDistance);
    config.outputAUD = true;
    config.repeatSPSPPS = true;
    config.hevcVUIParameters = {
        .videoSignalTypePresentFlag = true,
        .videoFormat = kUnspecifiedFormat,
        .videoFullRangeFlag = false,
        .colourDescriptionPresentFlag = true,
        .colourPrimaries = uint32_t(request.colors.primaries),
        .transferCharacteristics = uint32_t(request.colors.transfer),
        .colourMatrix = uint32_t(request.colors.matrix),
    };
}

// The records have 32 bits. Halving both numbers until they fit loses less than a millionth.
quonmediatypes::Ratio ToSmallRatio(quonmediatypes::Ratio ratio) {
    // 6'000'000'000 / 200'200'000 takes two rounds and ends as 1'500'000'000 / 50'050'000.
    while (std::max(ratio.numerator, ratio.denominator) > INT32_MAX) {
        ratio.numerator /= 2;
        ratio.denominator /= 2;
    }
    return ratio;
}

// Of the picture as it is shown: a size in whole pixels wouldn't give the pixels' own ratio back.
quonmediatypes::Ratio ShownAspect(const EncodeRequest& request) {
    int64_t pixelWidth = request.pixelAspectRatio.GetNumerator();
    int64_t pixelHeight = request.pixelAspectRatio.GetDenominator();
    // A ratio without two positive numbers counts as square pixels.
    if (pixelWidth < 1 || pixelHeight < 1)
        pixelWidth = pixelHeight = 1;
    // 1440 x 1080 with pixels of 4:3 gives 5760 x 3240, and divided by 360 that is 16:9.
    const int64_t width = request.width * pixelWidth, height = request.height * pixelHeight;
    const int64_t common = std::gcd(width, height);
    return ToSmallRatio({width / common, height / common});
}

} // namespace

EncodeRequest ToRequest(const H264EncodeSettings& settings) {
    constexpr int32_t kHigh10 = 4;
    EncodeRequest request = TakeCommon(settings, NV_ENC_CODEC_H264_GUID);
    request.preset = 3;
    request.is10Bit = settings.mProfile == kHigh10;
    return request;
}

EncodeRequest ToRequest(const HEVCEncodeSettings& settings, int computeCapability) {
    constexpr int32_t kMain10 = 1;
    EncodeRequest request = TakeCommon(settings, NV_ENC_CODEC_HEVC_GUID);
    // Taking the shorter side makes an upright 2160 x 3840 picture count as UHD, too.
    request.preset = ChoosePreset(settings.mQuality, computeCapability,
                                  std::min(settings.mWidth, settings.mHeight));
    request.is10Bit = settings.mProfile == kMain10;
    request.level = ToHEVCLevel(settings.mLevel);
    request.isHighTier = settings.mTier != 0;
    request.colors = settings.mSEIColorCodes;
    return request;
}

NV_ENC_GUID PresetGuid(int preset) {
    constexpr NV_ENC_GUID kPresets[] = {
        NV_ENC_PRESET_P1_GUID, NV_ENC_PRESET_P2_GUID, NV_ENC_PRESET_P3_GUID, NV_ENC_PRESET_P4_GUID,
        NV_ENC_PRESET_P5_GUID, NV_ENC_PRESET_P6_GUID, NV_ENC_PRESET_P7_GUID};
    // Presets run from 1 to 7; anything else would read outside the table.
    return kPresets[preset - 1];
}

NV_ENC_CONFIG ToConfig(const EncodeRequest& request, const NV_ENC_CONFIG& preset,
                       const NvidiaGeneration& generation) {
    // Whatever isn't written below keeps the preset's value, the profile too when no row fits.
    NV_ENC_CONFIG config = preset;
    config.version = generation.encode.versions.config;
    // A distance of 1 between P pictures means no B pictures, so pictures are coded in the order
    // in which they are shown.
    config.frameIntervalP = 1;
    config.gopLength = uint32_t(request.keyFrameDistance);
    config.frameFieldMode = NV_ENC_PARAMS_FRAME_FIELD_MODE_FRAME;
    const auto* const profile = std::ranges::find_if(kProfiles, [&](const Profile& row) {
        return row.codec == request.codec && row.number == request.profile;
    });
    if (profile != std::end(kProfiles)) {
        config.profileGUID = profile->guid;
        Trace(generation, 7, profile->name);
    }
    SetRate(config.rcParams, request, generation);
    // The codecs' configurations share one union, so writing the wrong one would spoil the other's
    // values.
    if (request.codec == NV_ENC_CODEC_H264_GUID)
        SetH264(config.encodeCodecConfig.h264Config, request);
    else
        SetHEVC(config.encodeCodecConfig.hevcConfig, request, generation);
    return config;
}

NV_ENC_INITIALIZE_PARAMS ToParameters(const EncodeRequest& request,
                                      const NvidiaGeneration& generation) {
    const auto shown = ShownAspect(request);
    // More than 32 bits where a host has rounded the frames' duration to whole ticks.
    const auto rate = ToSmallRatio(quonmediatypes::FrameRateToRatio(request.frameRate));
    Trace(generation, 7, "Preset: NV_ENC_PRESET_P", request.preset, "_GUID");
    // With enablePTD the library itself chooses the picture types, from the distances in the
    // configuration; with enableEncodeAsync it signals finished pictures through events.
    return {
        .version = generation.encode.versions.initialize,
        .encodeGUID = request.codec,
        .presetGUID = PresetGuid(request.preset),
        .encodeWidth = uint32_t(request.width),
        .encodeHeight = uint32_t(request.height),
        .darWidth = uint32_t(shown.numerator),
        .darHeight = uint32_t(shown.denominator),
        .frameRateNum = uint32_t(rate.numerator),
        .frameRateDen = uint32_t(rate.denominator),
        .enableEncodeAsync = true,
        .enablePTD = true,
        .tuningInfo = NV_ENC_TUNING_INFO_HIGH_QUALITY,
    };
}

} // namespace Wendrix::NvidiaCodec
