// What a program asks of the encoder, in the terms of the one behind it.
#pragma once

#include <FFmpegBridge/VideoSettings.h>
#include <vpl/mfxstructures.h>

#include <optional>

namespace VPLRuntime {

struct EncodingPlan {
    FFmpegBridge::VideoSettings settings;
    mfxFrameInfo frames{}; // as they come in, the picture at CropX and CropY
};

// Empty for what the hardware can't do. `threads` is the encoder's.
std::optional<EncodingPlan> PlanEncoding(const mfxVideoParam& parameters, int threads);

// The largest picture that the stream's buffer lets through, in units of 1000 bytes.
mfxU32 LargestPicture(const EncodingPlan& plan);

// Rates and sizes as they are used.
void DescribeEncoding(const EncodingPlan& plan, mfxInfoMFX& description);

} // namespace VPLRuntime
