#include "StreamSettings.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <numeric>

namespace NvidiaVideoSDK {

using namespace FFmpegBridge;

namespace {

struct Preset {
    NV_ENC_GUID guid;
    EncoderSpeed speed;
    uint32_t lookAhead;
};

constexpr Preset kPresets[] = {
    {NV_ENC_PRESET_P1_GUID, EncoderSpeed::Ultrafast, 0},
    {NV_ENC_PRESET_P2_GUID, EncoderSpeed::Superfast, 0},
    {NV_ENC_PRESET_P3_GUID, EncoderSpeed::Veryfast, 0},
    {NV_ENC_PRESET_P4_GUID, EncoderSpeed::Faster, 0},
    {NV_ENC_PRESET_P5_GUID, EncoderSpeed::Fast, 0},
    {NV_ENC_PRESET_P6_GUID, EncoderSpeed::Medium, 0},
    {NV_ENC_PRESET_P7_GUID, EncoderSpeed::Slow, 8},
};

struct Profile {
    VideoCodec codec;
    NV_ENC_GUID guid;
    VideoProfile profile;
};

constexpr NV_ENC_GUID kChosenByEncoder;
constexpr Profile kProfiles[] = {
    {VideoCodec::H264, kChosenByEncoder, VideoProfile::Automatic},
    {VideoCodec::H264, NV_ENC_H264_PROFILE_BASELINE_GUID, VideoProfile::Baseline},
    {VideoCodec::H264, NV_ENC_H264_PROFILE_MAIN_GUID, VideoProfile::Main},
    {VideoCodec::H264, NV_ENC_H264_PROFILE_HIGH_GUID, VideoProfile::High},
    {VideoCodec::HEVC, kChosenByEncoder, VideoProfile::Automatic},
    {VideoCodec::HEVC, NV_ENC_HEVC_PROFILE_MAIN_GUID, VideoProfile::Main},
    {VideoCodec::HEVC, NV_ENC_HEVC_PROFILE_MAIN10_GUID, VideoProfile::Main10},
};

const Preset* FindPreset(const NV_ENC_GUID& guid) {
    const auto* const found = std::ranges::find(kPresets, guid, &Preset::guid);
    return found != std::end(kPresets) ? found : nullptr;
}

const Profile* FindProfile(VideoCodec codec, const NV_ENC_GUID& guid) {
    const auto* const found = std::ranges::find_if(
        kProfiles, [&](const Profile& row) { return row.codec == codec && row.guid == guid; });
    return found != std::end(kProfiles) ? found : nullptr;
}

// Of a pixel, from the shape of the whole picture.
Ratio PixelAspect(const NV_ENC_INITIALIZE_PARAMS& parameters) {
    const uint64_t width = uint64_t(parameters.darWidth) * parameters.encodeHeight;
    const uint64_t height = uint64_t(parameters.darHeight) * parameters.encodeWidth;
    const uint64_t common = std::max<uint64_t>(std::gcd(width, height), 1);
    const auto ToInt = [common](uint64_t side) {
        return int(std::min<uint64_t>(side / common, INT32_MAX));
    };
    return {ToInt(width), ToInt(height)};
}

void SetRate(VideoSettings& settings, const NV_ENC_RC_PARAMS& rate) {
    if (rate.averageBitRate == 0)
        return;
    settings.bitRate = rate.averageBitRate;
    if (rate.rateControlMode == NV_ENC_PARAMS_RC_CBR) {
        settings.rateControl = RateControl::ConstantRate;
    } else {
        settings.rateControl = RateControl::VariableRate;
        settings.maximumRate = rate.maxBitRate;
    }
}

bool SetH264(VideoSettings& settings, const NV_ENC_CONFIG_H264& config, uint32_t gopLength) {
    settings.level = int(config.level);
    settings.delimiters = config.outputAUD;
    settings.repeatHeaders = config.repeatSPSPPS;
    return config.chromaFormatIDC == 1 && config.idrPeriod == gopLength;
}

bool SetHEVC(VideoSettings& settings, const NV_ENC_CONFIG_HEVC& config, uint32_t gopLength,
             bool isGeneration12) {
    constexpr uint32_t kLevelSteps = 3; // thirty times the level here, ten times there
    settings.level = int(config.level / kLevelSteps);
    settings.highTier = config.tier != 0;
    settings.delimiters = config.outputAUD;
    settings.repeatHeaders = config.repeatSPSPPS;
    settings.bits = int(isGeneration12 ? config.pixelBitDepthMinus8 + 8 : config.outputBitDepth);
    const auto& colors = config.hevcVUIParameters;
    if (colors.videoSignalTypePresentFlag) {
        settings.colors.isFullRange = colors.videoFullRangeFlag;
        if (colors.colourDescriptionPresentFlag) {
            settings.colors.primaries = int(colors.colourPrimaries);
            settings.colors.transfer = int(colors.transferCharacteristics);
            settings.colors.matrix = int(colors.colourMatrix);
        }
    }
    return config.level % kLevelSteps == 0 && config.chromaFormatIDC == 1 &&
           config.idrPeriod == gopLength &&
           (isGeneration12 || config.inputBitDepth == config.outputBitDepth);
}

} // namespace

std::optional<VideoCodec> FindCodec(const NV_ENC_GUID& codec) {
    if (codec == NV_ENC_CODEC_H264_GUID)
        return VideoCodec::H264;
    if (codec == NV_ENC_CODEC_HEVC_GUID)
        return VideoCodec::HEVC;
    return {};
}

std::optional<NV_ENC_CONFIG> MakePreset(const NV_ENC_GUID& preset) {
    const Preset* const found = FindPreset(preset);
    if (!found)
        return {};
    NV_ENC_CONFIG config{};
    config.gopLength = 250;
    config.frameIntervalP = 1;
    config.frameFieldMode = NV_ENC_PARAMS_FRAME_FIELD_MODE_FRAME;
    config.rcParams = {.rateControlMode = NV_ENC_PARAMS_RC_VBR, .lookaheadDepth = found->lookAhead};
    config.encodeCodecConfig.h264Config = {.idrPeriod = config.gopLength, .chromaFormatIDC = 1};
    config.encodeCodecConfig.hevcConfig = {.idrPeriod = config.gopLength,
                                           .chromaFormatIDC = 1,
                                           .inputBitDepth = 8,
                                           .outputBitDepth = 8};
    return config;
}

std::optional<VideoSettings> ToVideoSettings(const NV_ENC_INITIALIZE_PARAMS& parameters,
                                             const NV_ENC_VERSIONS& versions) {
    const NV_ENC_CONFIG& config = *parameters.encodeConfig;
    const auto codec = FindCodec(parameters.encodeGUID);
    const Preset* const preset = FindPreset(parameters.presetGUID);
    const Profile* const profile = codec ? FindProfile(*codec, config.profileGUID) : nullptr;
    if (!preset || !profile || !parameters.enableEncodeAsync || !parameters.enablePTD ||
        config.frameIntervalP != 1 || config.frameFieldMode != NV_ENC_PARAMS_FRAME_FIELD_MODE_FRAME)
        return {};

    VideoSettings settings{
        .codec = *codec,
        .width = int(parameters.encodeWidth),
        .height = int(parameters.encodeHeight),
        .frameRate = {int(parameters.frameRateNum), int(parameters.frameRateDen)},
        .pixelAspect = PixelAspect(parameters),
        .profile = profile->profile,
        .speed = preset->speed,
        .lookAhead = int(config.rcParams.lookaheadDepth),
        .keyDistance = int(config.gopLength),
        .bPictures = 0,
    };
    SetRate(settings, config.rcParams);
    const bool isSound =
        *codec == VideoCodec::H264
            ? SetH264(settings, config.encodeCodecConfig.h264Config, config.gopLength)
            : SetHEVC(settings, config.encodeCodecConfig.hevcConfig, config.gopLength,
                      versions.api == NV_ENC_VERSIONS_12.api);
    if (!isSound || !FindFault(settings).empty())
        return {};
    return settings;
}

} // namespace NvidiaVideoSDK
