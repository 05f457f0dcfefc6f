#include "EncoderSettings.h"

#include <FFmpegBridge/LevelLimits.h>

#include <algorithm>
#include <cmath>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

constexpr int kUsualKeyDistance = 250;

// Rates are whole, or a thousandth less than whole.
Ratio RateFrom(double rate) {
    if (!(rate > 0 && rate < 1e5))
        return {0, 1};
    constexpr double kTolerance = 1e-3;
    const double whole = std::round(rate), video = std::round(rate * 1.001);
    if (std::abs(rate - whole) < kTolerance)
        return {int(whole), 1};
    if (std::abs(rate - video / 1.001) < kTolerance)
        return {int(video) * 1000, 1001};
    return {int(std::lround(rate * 1000)), 1000};
}

std::optional<MasteringDisplay> ReadMastering(const mc_mastering_display& display) {
    // Hosts also hand on records that nobody has filled.
    if (display.minimumLuminance >= display.maximumLuminance)
        return std::nullopt;
    const auto point = [](const mc_mastering_display::point& from) {
        constexpr uint32_t kOutside = UINT16_MAX;
        return MasteringDisplay::Point{uint16_t(std::min(from.x, kOutside)),
                                       uint16_t(std::min(from.y, kOutside))};
    };
    return MasteringDisplay{point(display.green),     point(display.blue),
                            point(display.red),       point(display.white),
                            display.maximumLuminance, display.minimumLuminance};
}

void ReadColors(const mc_color_description& color, VideoSettings& settings) {
    constexpr int kUnspecified = 2;
    const auto code = [](int32_t value) { return value ? value : kUnspecified; };
    settings.colors = {code(color.primaries), code(color.transfer), code(color.matrix)};
    const DisplaySettings display = ReadDisplay(color);
    settings.masteringDisplay = display.mastering;
    settings.contentLight = display.light;
}

void ReadRates(int32_t mode, int64_t rate, int64_t maximum, int64_t bufferBits,
               VideoSettings& settings) {
    settings.rateControl =
        mode == kConstantBitRate ? RateControl::ConstantRate : RateControl::VariableRate;
    settings.bitRate = rate;
    if (settings.rateControl == RateControl::VariableRate)
        settings.maximumRate = std::max(rate, maximum);
    constexpr int64_t kLargestBuffer = 2'000'000'000;
    settings.bufferSize = std::clamp<int64_t>(bufferBits, 0, kLargestBuffer);
}

void FitLevel(VideoSettings& settings) {
    if (settings.level == 0)
        return;
    if (const auto limits =
            FindLevelLimits(settings.codec, settings.level, settings.profile, settings.highTier))
        settings.bufferSize = std::min(settings.bufferSize, limits->bufferSize);
    VideoSettings anyPass = settings; // nobody has named the statistics file yet
    anyPass.pass = EncoderPass::Single;
    if (!FindFault(anyPass).empty())
        settings.level = 0;
}

VideoProfile H264Profile(const h264_v_settings& record) {
    switch (record.profile) {
    case 0: // has no fields
        return record.interlaced ? VideoProfile::Main : VideoProfile::Baseline;
    case 1:
        return VideoProfile::Main;
    case 3:
        return VideoProfile::High;
    case 4:
        return VideoProfile::High10;
    }
    return VideoProfile::Automatic;
}

VideoProfile HEVCProfile(int32_t profile) {
    return profile == 1   ? VideoProfile::Main
           : profile == 2 ? VideoProfile::Main10
                          : VideoProfile::Automatic;
}

// From 1 to 30; 0 where nobody has chosen.
EncoderSpeed SpeedOf(int32_t quality) {
    constexpr struct {
        int32_t quality;
        EncoderSpeed speed;
    } kSpeeds[] = {{0, EncoderSpeed::Medium},
                   {3, EncoderSpeed::Superfast},
                   {10, EncoderSpeed::Faster},
                   {18, EncoderSpeed::Medium},
                   {26, EncoderSpeed::Slow}};
    for (const auto& row : kSpeeds)
        if (quality <= row.quality)
            return row.speed;
    return EncoderSpeed::Slower;
}

// The format's number is thirty for each level; those that lie between its levels count as the one
// below.
int HEVCLevel(int32_t number, VideoProfile profile) {
    constexpr int kLowest = 10, kHighest = 62;
    for (int level = std::min(number / 3, kHighest); level >= kLowest; --level)
        if (FindLevelLimits(VideoCodec::HEVC, level, profile, false))
            return level;
    return 0;
}

} // namespace

DisplaySettings ReadDisplay(const mc_color_description& color) {
    if (!color.masteringIsSet)
        return {};
    DisplaySettings display{ReadMastering(color.mastering), {}};
    if (const auto& light = color.mastering; light.maximumContentLight)
        display.light =
            ContentLight{uint16_t(std::min<uint32_t>(light.maximumContentLight, UINT16_MAX)),
                         uint16_t(std::min<uint32_t>(light.maximumPictureAverage, UINT16_MAX))};
    return display;
}

VideoSettings ReadSettings(const h264_v_settings& record) {
    constexpr int kAutomaticLevel = 100;
    VideoSettings settings;
    settings.codec = VideoCodec::H264;
    if (record.interlaced)
        settings.fieldOrder =
            record.bottomFieldFirst ? FieldOrder::BottomFirst : FieldOrder::TopFirst;
    settings.width = record.width / 2 * 2;
    settings.height = record.interlaced ? record.height / 4 * 4 : record.height / 2 * 2;
    settings.frameRate = record.frameRateNumerator > 0
                             ? Ratio{record.frameRateNumerator, record.frameRateDenominator}
                             : RateFrom(record.frameRate);
    settings.pixelAspect = {record.pixelAspectNumerator, record.pixelAspectDenominator};
    settings.profile = H264Profile(record);
    settings.bits = settings.profile == VideoProfile::High10 ? 10 : 8;
    settings.level = record.level == kAutomaticLevel ? 0 : record.level;
    settings.keyDistance = record.keyFrameInterval;
    settings.pass = EncoderPass(std::clamp(record.pass, 0, 2));
    const int64_t bufferBytes = record.bufferSize, kMostBytes = INT64_MAX / 8;
    ReadRates(record.bitRateMode, record.bitRate, record.maximumBitRate,
              std::clamp(bufferBytes, int64_t(0), kMostBytes) * 8, settings);
    ReadColors(record.color, settings);
    FitLevel(settings);
    return settings;
}

VideoSettings ReadSettings(const hevc_v_settings& record) {
    VideoSettings settings;
    settings.codec = VideoCodec::HEVC;
    settings.width = record.width / 2 * 2;
    settings.height = record.height / 2 * 2;
    settings.frameRate = {record.timeScale, record.unitsPerFrame};
    settings.pixelAspect = {record.pixelAspectNumerator, record.pixelAspectDenominator};
    settings.profile = HEVCProfile(record.profile);
    settings.bits = settings.profile == VideoProfile::Main10 ? 10 : 8;
    settings.level = HEVCLevel(record.level, settings.profile);
    settings.highTier = record.tier != 0;
    settings.speed = SpeedOf(record.speed);
    settings.keyDistance =
        record.keyFrameInterval > 0 ? record.keyFrameInterval : kUsualKeyDistance;
    ReadRates(record.bitRateMode, record.bitRate, record.maximumBitRate, record.bufferSize,
              settings);
    ReadColors(record.color, settings);
    FitLevel(settings);
    return settings;
}

} // namespace MainConceptSDK
