// H.264 and HEVC as an importer hands it to a decoder: for tests, fuzz seeds, sample host and
// benchmarks.
#pragma once

#include "TestFilms/MovingPicture.h"
#include <FFmpegBridge/VideoSettings.h>

#include <span>
#include <string>
#include <vector>

namespace TestFilms {

enum class UnitForm : uint8_t {
    StartCodes, // four bytes before every unit
    Lengths,    // 32 bits, the highest byte first
};

struct SampleForm {
    UnitForm units = UnitForm::StartCodes;
    bool setsInKeySamples = true; // beside the ones that stand apart
};

struct VideoSample {
    std::vector<uint8_t> data;
    int64_t displayNumber = 0; // of its picture: 0, 1, 2
    int64_t decodingNumber = 0;
    bool isKeyFrame = false;
};

struct VideoSamples {
    std::vector<uint8_t> parameterSets; // always with start codes
    std::vector<VideoSample> samples;   // in decoding order
    std::string fault;                  // why there are none; empty otherwise
};

// `settings.repeatHeaders` doesn't matter here.
VideoSamples MakeVideoSamples(const FFmpegBridge::VideoSettings& settings,
                              std::span<const FFmpegBridge::PictureView> pictures,
                              const SampleForm& form = {});

// So many pictures of the film in MovingPicture.h, in the settings' size, chroma, depth and fields.
VideoSamples MakeVideoSamples(const FFmpegBridge::VideoSettings& settings, int pictures,
                              const SampleForm& form = {}, int noise = 0);

} // namespace TestFilms
