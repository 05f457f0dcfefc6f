/*
 * Looks up what a level of H.264 or HEVC permits and returns it in plain samples, samples per
 * second and bits. FindLevelLimits picks the table by codec, searches it for the exact level
 * number and scales the row it finds. H.264 rows count macroblocks, and their rates grow with the
 * profile; HEVC rows already count samples, and the tier chooses the column. A level that isn't in
 * the table gives an empty result.
 */
#include "FFmpegBridge/LevelLimits.h"

#include <cmath>
#include <span>

namespace FFmpegBridge {

namespace {

constexpr int64_t kMacroblock = 256; // samples

struct H264Level {
    int32_t level;
    // Divided by a picture's macroblocks, this gives the highest picture rate: 1920x1088 has 8160
    // of them, so level 40 allows 245760 / 8160, about 30 pictures per second.
    int64_t macroblocksPerSecond;
    int64_t macroblocks;
    int64_t bitRate; // both in units of 1000 bits, or more for higher profiles
    int64_t bufferSize;
};

constexpr H264Level kH264Levels[] = {
    {10, 1485, 99, 64, 175},
    {11, 3000, 396, 192, 500},
    {12, 6000, 396, 384, 1000},
    {13, 11880, 396, 768, 2000},
    {20, 11880, 396, 2000, 2000},
    {21, 19800, 792, 4000, 4000},
    {22, 20250, 1620, 4000, 4000},
    {30, 40500, 1620, 10000, 10000},
    {31, 108000, 3600, 14000, 14000},
    {32, 216000, 5120, 20000, 20000},
    {40, 245760, 8192, 20000, 25000},
    {41, 245760, 8192, 50000, 62500},
    {42, 522240, 8704, 50000, 62500},
    {50, 589824, 22080, 135000, 135000},
    {51, 983040, 36864, 240000, 240000},
    {52, 2073600, 36864, 240000, 240000},
    {60, 4177920, 139264, 240000, 240000},
    {61, 8355840, 139264, 480000, 480000},
    {62, 16711680, 139264, 800000, 800000},
};

// Rate and buffer have the same limit but in the lowest level, whose buffer is larger.
struct HEVCLevel {
    int32_t level;
    int64_t samplesPerSecond;
    int64_t samples;
    int64_t mainRate; // in units of 1000 bits
    int64_t highRate; // 0: the level has no such tier
    int64_t mainBuffer;
    int64_t highBuffer;
};

constexpr HEVCLevel kHEVCLevels[] = {
    {10, 552960, 36864, 128, 0, 350, 0},
    {20, 3686400, 122880, 1500, 0, 1500, 0},
    {21, 7372800, 245760, 3000, 0, 3000, 0},
    {30, 16588800, 552960, 6000, 0, 6000, 0},
    {31, 33177600, 983040, 10000, 0, 10000, 0},
    {40, 66846720, 2228224, 12000, 30000, 12000, 30000},
    {41, 133693440, 2228224, 20000, 50000, 20000, 50000},
    {50, 267386880, 8912896, 25000, 100000, 25000, 100000},
    {51, 534773760, 8912896, 40000, 160000, 40000, 160000},
    {52, 1069547520, 8912896, 60000, 240000, 60000, 240000},
    {60, 1069547520, 35651584, 60000, 240000, 60000, 240000},
    {61, 2139095040, 35651584, 120000, 480000, 120000, 480000},
    {62, 4278190080, 35651584, 240000, 800000, 240000, 800000},
};

// Scales rate and buffer alike: level 41 has 50000 units, which make 50,000,000 bits per second
// for Main and 62,500,000 for High. Profiles without a case, Automatic among them, get the
// smallest factor.
int64_t BitsPerUnit(VideoProfile profile) {
    switch (profile) {
    case VideoProfile::High:
        return 1250;
    case VideoProfile::High10:
        return 3000;
    case VideoProfile::High422:
        return 4000;
    default:
        return 1000;
    }
}

// Both formats let a side have the root of eight times the picture's samples.
int64_t LongestSide(int64_t samples, int64_t unit) {
    // The root is cut to whole units before it is multiplied. Level 10 has 99 macroblocks: the
    // root of 792 is 28.1, so a side may have 28 * 16 = 448 samples, not 450.
    return int64_t(std::sqrt(double(8 * samples))) * unit;
}

// Callers name Level themselves, because it can't be deduced from an array passed as a span. The
// result points into a constant table and stays valid.
template<class Level>
const Level* Find(std::span<const Level> levels, int32_t wanted) {
    for (const Level& level : levels)
        if (level.level == wanted)
            return &level;
    return nullptr;
}

} // namespace

std::optional<LevelLimits> FindLevelLimits(VideoCodec codec, int32_t wanted, VideoProfile profile,
                                           bool highTier) {
    if (codec == VideoCodec::H264) {
        const auto* const level = Find<H264Level>(kH264Levels, wanted);
        if (!level)
            return {};
        const int64_t unit = BitsPerUnit(profile);
        return LevelLimits{
            level->macroblocks * kMacroblock, level->macroblocksPerSecond * kMacroblock,
            LongestSide(level->macroblocks, 16), level->bitRate * unit, level->bufferSize * unit};
    }
    const auto* const level = Find<HEVCLevel>(kHEVCLevels, wanted);
    // A zero in the high tier's column means that there is no such tier, so level 31 with highTier
    // gives nothing rather than a limit of 0 bits.
    if (!level || (highTier && level->highRate == 0))
        return {};
    return LevelLimits{level->samples, level->samplesPerSecond, LongestSide(level->samples, 1),
                       (highTier ? level->highRate : level->mainRate) * 1000,
                       (highTier ? level->highBuffer : level->mainBuffer) * 1000};
}

} // namespace FFmpegBridge
