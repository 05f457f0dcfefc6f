// What one encode is told: the host's settings in the card's terms.
#pragma once

#include "NvidiaCodec/NvidiaGeneration.h"
#include "Wendrix/EncodeSettings.h"

namespace Wendrix::NvidiaCodec {

struct EncodeRequest {
    NV_ENC_GUID codec;
    int preset = 5;                  // 1 is the fastest, 7 the best
    int32_t profile = 0;             // as EncodeSettings has it
    std::u16string outputFilePath{}; // empty between two encodes
    int32_t width = 0;
    int32_t height = 0;
    quonmediatypes::FrameRate frameRate{};
    quonmediatypes::PixelAspectRatio pixelAspectRatio{};
    bool is10Bit = false;
    int32_t bitrateMode = 0;    // as EncodeSettings has it
    int32_t averageBitrate = 0; // units of 1024 bit/s, as the next
    int32_t maximumBitrate = 0;
    int32_t keyFrameDistance = 0; // frames
    int32_t level = 0;            // in the codec's numbers: ten or thirty times the level
    bool isHighTier = false;
    krSEIColorCodesRec colors{1, 1, 1, 8, 0, 0, 0};
};

EncodeRequest ToRequest(const H264EncodeSettings& settings);
// The preset depends on the card, too: on its major compute capability, 0 when that isn't known.
EncodeRequest ToRequest(const HEVCEncodeSettings& settings, int computeCapability);

// The records that start a session. `preset` is the library's configuration of the request's
// preset.
NV_ENC_CONFIG ToConfig(const EncodeRequest& request, const NV_ENC_CONFIG& preset,
                       const NvidiaGeneration& generation);
// Without the configuration and the card's largest size.
NV_ENC_INITIALIZE_PARAMS ToParameters(const EncodeRequest& request,
                                      const NvidiaGeneration& generation);

NV_ENC_GUID PresetGuid(int preset);

} // namespace Wendrix::NvidiaCodec
