/*
 * Encodes H.264 behind C-style functions and an opaque handle. A settings record is filled from a
 * preset, optionally fitted to its level, and checked; h264OutVideoNew turns it into a handle,
 * which then takes Init, pictures and Done in that order before Free. The handle keeps the
 * converted settings until Init passes them to the stream encoder together with the output.
 * Parameter sets can be had without a handle, through an encoder opened just for them.
 */
#include "MainConceptSDK/H264Encoder.h"

#include "EncoderSettings.h"
#include "Entry.h"
#include "StatisticsStream.h"
#include "StreamEncoder.h"

#include <FFmpegBridge/LevelLimits.h>

#include <algorithm>
#include <cmath>
#include <cstring>

using namespace MainConceptSDK;

// Members are destroyed from the last to the first, so the stream goes before the settings and the
// alive mark.
struct h264_encoder {
    Calls::Alive alive{"H.264 encoder"};
    FFmpegBridge::VideoSettings settings;
    StreamEncoder stream;
};

namespace {

// Numbers have gaps and 5, 8 and 9 share a profile, so presets are searched by number and never
// used as an index.
struct Preset {
    int32_t number;
    int32_t profile;
};
constexpr Preset kPresets[] = {{0, 0}, {2, 1}, {5, 3}, {8, 3}, {9, 3}};

constexpr double kUsualBitsPerSample = 0.1; // until the caller writes a rate of its own

// For checks and parameter sets, which have no statistics at hand: those only arrive with
// h264OutVideoInit.
FFmpegBridge::VideoSettings SinglePass(const h264_v_settings& record) {
    FFmpegBridge::VideoSettings settings = ReadSettings(record);
    settings.pass = FFmpegBridge::EncoderPass::Single;
    return settings;
}

// Shrinks both sides by one factor until area and longer side fit the level. A size that fits
// already stays as it is, even if it's no multiple of 16.
void FitSize(h264_v_settings& settings, const FFmpegBridge::LevelLimits& limits) {
    constexpr int kMacroblock = 16;
    const auto roundUp = [](int32_t side) {
        return (int64_t(side) + kMacroblock - 1) / kMacroblock * kMacroblock;
    };
    // The area counts whole macroblocks: 1080 rows count as 1088. The 64-bit sides keep the
    // product from overflowing.
    const int64_t samples = roundUp(settings.width) * roundUp(settings.height);
    const double factor =
        std::min({1.0, std::sqrt(double(limits.pictureSamples) / double(samples)),
                  double(limits.longestSide) / double(std::max(settings.width, settings.height))});
    if (factor == 1)
        return;
    // Rounds down, so that the result doesn't climb over the limit again, but leaves at least one
    // macroblock. With a factor of 0.5, 1920x1080 becomes 960x528, as 540 holds 33 whole
    // macroblocks.
    const auto reduce = [&](int32_t side) {
        return std::max(int32_t(side * factor) / kMacroblock, 1) * kMacroblock;
    };
    settings.width = reduce(settings.width);
    settings.height = reduce(settings.height);
}

void FitRate(h264_v_settings& settings, const FFmpegBridge::LevelLimits& limits) {
    const double highest =
        double(limits.samplesPerSecond) / (double(settings.width) * settings.height);
    if (settings.frameRate <= highest)
        return;
    // The numerator belonged to the old rate, so it's cleared along with it.
    settings.frameRate = highest;
    settings.frameRateNumerator = 0;
}

// Changes the caller's record. Sides are cut to whole pairs, and to pairs in each field if
// interlaced: 1082 rows become 1080. An unknown level or a side that was cut to 0 ends the work
// here and is left to the check that follows.
void Adjust(h264_v_settings& settings) {
    const int32_t rows = settings.interlaced ? 4 : 2;
    settings.width = settings.width / 2 * 2;
    settings.height = settings.height / rows * rows;
    const auto limits =
        FFmpegBridge::FindLevelLimits(FFmpegBridge::VideoCodec::H264, settings.level, {}, false);
    if (!limits || settings.width < 1 || settings.height < 1)
        return;
    FitSize(settings, *limits);
    // Needs the final size, because a smaller picture allows a higher rate.
    FitRate(settings, *limits);
}

} // namespace

int32_t h264OutVideoDefaultSettings(int32_t preset, int32_t width, int32_t height, double frameRate,
                                    int32_t interlaced, const mc_callbacks*,
                                    h264_v_settings* settings, int64_t*) {
    return Enter("h264OutVideoDefaultSettings", [&] {
        const auto* const found = std::ranges::find(kPresets, preset, &Preset::number);
        constexpr int32_t kLargestSide = 65535; // more than any level holds
        // Everything is checked before the record is cleared, so a refused call leaves it
        // untouched.
        if (!settings || found == std::end(kPresets) || width < 1 || height < 1 ||
            width > kLargestSide || height > kLargestSide)
            return false;
        *settings = {};
        settings->profile = found->profile;
        settings->level = 100;
        // About one key frame per second: 29.97 gives 29, and rates below 1 give 1.
        settings->keyFrameInterval = std::max(int32_t(std::clamp(frameRate, 0.0, 1000.0)), 1);
        settings->interlaced = interlaced != 0;
        settings->width = width;
        settings->height = height;
        settings->frameRate = frameRate;
        settings->bitRateMode = kVariableBitRate;
        // The interval stands in for the frame rate. 1920x1080 at 25 gives 5,184,000, then a
        // maximum of 7,776,000 and a buffer of 972,000.
        settings->bitRate =
            int64_t(double(width) * height * settings->keyFrameInterval * kUsualBitsPerSample);
        settings->maximumBitRate = settings->bitRate * 3 / 2;
        settings->bufferSize = settings->maximumBitRate / 8;
        settings->pixelAspectNumerator = settings->pixelAspectDenominator = 1;
        return true;
    });
}

int32_t h264OutVideoChkSettings(const mc_callbacks*, h264_v_settings* settings, uint32_t adjust,
                                void*) {
    return Enter("h264OutVideoChkSettings", [&] {
        if (!settings)
            return false;
        // Comes before the check, so the answer is about the adjusted record.
        if (adjust)
            Adjust(*settings);
        return FFmpegBridge::FindFault(SinglePass(*settings)).empty();
    });
}

h264_encoder* h264OutVideoNew(const mc_callbacks*, const h264_v_settings* settings, uint32_t,
                              int32_t, uint32_t, uint32_t) {
    h264_encoder* encoder = nullptr;
    Enter("h264OutVideoNew", [&] {
        // Checked as a single pass, but stored with the pass that the caller asked for.
        if (settings && FFmpegBridge::FindFault(SinglePass(*settings)).empty())
            encoder = new h264_encoder{.settings = ReadSettings(*settings)};
        return encoder != nullptr;
    });
    return encoder;
}

int32_t h264OutVideoInit(h264_encoder* encoder, bufstream* output, const mc_option* options) {
    return Enter("h264OutVideoInit", [&] {
        if (!encoder || !output)
            return false;
        // Has to happen before Begin, which is given these settings.
        if (const StatisticsStream* const statistics = FindStatistics(options))
            encoder->settings.statisticsFile = statistics->File();
        return encoder->stream.Begin(encoder->settings, *output);
    });
}

int32_t h264OutVideoPutFrame(h264_encoder* encoder, const void* pixels, int32_t rowBytes,
                             int32_t width, int32_t height, uint32_t format, uint32_t) {
    return Enter("h264OutVideoPutFrame", [&] {
        return encoder && encoder->stream.Put({pixels, rowBytes, width, height, format});
    });
}

int32_t h264OutVideoDone(h264_encoder* encoder, int32_t abort) {
    return Enter("h264OutVideoDone", [&] { return encoder && encoder->stream.End(abort != 0); });
}

void h264OutVideoFree(h264_encoder* encoder) {
    delete encoder;
}

int32_t h264OutVideoGetParSets(const mc_callbacks*, const h264_v_settings* settings,
                               uint8_t* buffer, int32_t* size) {
    return Enter("h264OutVideoGetParSets", [&] {
        if (!settings || !size)
            return false;
        std::string reason;
        const auto encoder = FFmpegBridge::VideoEncoder::Open(SinglePass(*settings), reason);
        if (!encoder)
            return false;
        const std::span<const uint8_t> sets = encoder->ParameterSets();
        // Read before the size is overwritten. The caller learns the needed size even if the
        // buffer is null or too small: with room for 32 bytes and sets of 40, `size` becomes 40,
        // the call fails and the buffer stays untouched.
        const int32_t room = *size;
        *size = int32_t(sets.size());
        if (!buffer)
            return true;
        if (room < *size)
            return false;
        std::memcpy(buffer, sets.data(), sets.size());
        return true;
    });
}
