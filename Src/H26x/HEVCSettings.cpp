#include "H26x/HEVCSettings.h"

#include "Framework/DebugSwitches.h"
#include "H26x/StreamSettings.h"

#include <quoncore/utility.h>
#include <Vintrel/MainConceptCallbacks.h>

namespace Wendrix::H26x {

namespace {

// Table A.8 of ITU-T H.265, in units of 1000 bits.
struct LevelLimits {
    int32_t level;
    int32_t mainTier;
    int32_t highTier;
};
constexpr LevelLimits kLevels[] = {
    {10, 350, 0},         {20, 1500, 0},       {21, 3000, 0},       {30, 6000, 0},
    {31, 10000, 0},       {40, 12000, 30000},  {41, 20000, 50000},  {50, 25000, 100000},
    {51, 40000, 160000},  {52, 60000, 240000}, {60, 60000, 240000}, {61, 120000, 480000},
    {62, 240000, 800000},
};

// H.264 has levels 3.2 and 4.2, HEVC hasn't.
int32_t HEVCLevel(int32_t level) {
    return level == 32 || level == 42 ? level - 1 : level;
}

void SetRate(const H26xSettings& settings, hevc_v_settings& encoder) {
    const bool isConstant = settings.mBitrateMode == 0 || settings.mBitrateMode == 1;
    encoder.bitRateMode = isConstant ? kConstantBitRate : kVariableBitRate;
    encoder.reserved068C = isConstant;
    const auto [target, maximum] = RateLimitsOf(settings, isConstant);
    encoder.bitRate = target;
    encoder.maximumBitRate = maximum;
    encoder.bufferSize = HEVCBufferSize(HEVCLevel(settings.mLevel), settings.mTier);
}

void SetFrameRate(const quonmediatypes::FrameRate& rate, hevc_v_settings& encoder) {
    if (const auto exact = ExactFrameRate(rate)) {
        encoder.timeScale = exact->numerator;
        encoder.unitsPerFrame = exact->denominator;
    } else if (rate.HasRate()) { // near enough, and within 32 bits
        constexpr int64_t kTicksPerUnit = 65536;
        encoder.timeScale = int32_t(quonmediatypes::kTicksPerSecond / kTicksPerUnit);
        encoder.unitsPerFrame = int32_t(rate.GetFrameDuration() / kTicksPerUnit);
    }
}

int32_t Parallelism(const H26xSettings& settings) {
    if (const int32_t wanted =
            GetDebugIntValue(quoncore::debug::DebugDatabase::Instance(), "HEVC.Parallelism", 0))
        return wanted;
    return int64_t{settings.mWidth} * settings.mHeight > 4096 * 2160;
}

} // namespace

int64_t HEVCBufferSize(int32_t level, int32_t tier) {
    for (const LevelLimits& limits : kLevels)
        if (limits.level == level)
            return int64_t{1000} * (tier == 0 ? limits.mainTier : limits.highTier);
    return 0;
}

std::unique_ptr<hevc_v_settings> MakeHEVCSettings(const Fennick::HEVCModuleLoader& module,
                                                  const H26xSettings& settings,
                                                  const quonmediatypes::PixelFormat& frames) {
    auto encoder = std::make_unique<hevc_v_settings>();
    const bool isKnown = settings.mProfile == 1 || settings.mProfile == 2;
    const int32_t preset = isKnown ? settings.mProfile - 1 : settings.mProfile;
    module.hevcOutVideoDefaults(GetMCCallbacks(0), encoder.get(), preset, 0);
    module.hevcOutVideoPerformance(GetMCCallbacks(0), encoder.get(), 0, settings.mQuality, 0);

    encoder->withoutSSE41 = !quoncore::utility::ProcessorSupportsSSE4_1();
    encoder->profile = settings.mProfile;
    encoder->preset = preset;
    encoder->level = HEVCLevel(settings.mLevel) * 3;
    encoder->tier = settings.mTier;
    encoder->reserved0248 = 1;
    if (settings.mUseKeyFrameDistance)
        encoder->keyFrameInterval = encoder->shortestKeyFrameInterval = settings.mKeyFrameDistance;
    SetFrameRate(settings.mFrameRate, *encoder);
    const PixelAspect aspect = ReducedPixelAspect(settings.mPixelAspectRatio);
    encoder->pixelAspectNumerator = aspect.numerator;
    encoder->pixelAspectDenominator = aspect.denominator;
    encoder->width = settings.mWidth & ~1;
    encoder->height = settings.mHeight & ~1;
    SetRate(settings, *encoder);
    WriteColors(settings, ColorsOf(settings, frames, 6), encoder->color);
    encoder->secondColor = encoder->color;
    encoder->parallelism = Parallelism(settings);
    return encoder;
}

} // namespace Wendrix::H26x
