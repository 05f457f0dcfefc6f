// What a host wants to have encoded, and the record that tells it to an encoder.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/EncodeSettings.h"

#include <filesystem>
#include <memory>

namespace exporter {

// Field types, levels, modes and so on are those of EncodeSettings; profiles are the host's:
// HEVC's count from 1.
struct EncodeRequest {
    quonmediatypes::FrameRate frameRate;
    int32_t width = 0;
    int32_t height = 0;
    quonmediatypes::PixelAspectRatio pixelAspectRatio;
    int32_t fieldType = 0;
    int32_t hwEncodeOption = 0;
    int32_t profile = 0;
    int32_t level = 0;
    int32_t tier = 0;
    int32_t bitrateMode = 0;
    double avgBitrate = 0; // Mbit/s
    double maxBitrate = 0;
    bool useKeyFrameDistance = false;
    int32_t keyFrameDistance = 0;
    int32_t bufferConstraint = 0;
    krSEIColorCodesRec colorCodes;
    int32_t quality = 0;
};

bool Is10Bit(Wendrix::HwAccCodecType codec, const EncodeRequest& request);

std::shared_ptr<Wendrix::EncodeSettings> MakeEncodeSettings(Wendrix::HwAccCodecType codec,
                                                            const EncodeRequest& request,
                                                            const std::filesystem::path& output);

} // namespace exporter
