// What an encode takes where its settings say nothing, and values in the runtime's terms.
#pragma once

#include <vpl/mfxvideo.h>

#include <cstdint>
#include <string>

namespace Wendrix {

// In kbit/s; 0 without a picture or a frame rate. Of all codecs but H.264, HEVC's.
uint32_t CalculateDefaultBitrate(uint32_t codec, uint32_t targetUsage, int32_t width,
                                 int32_t height, double frameRate);

// 29.97 becomes 30000 / 1001. A null address is MFX_ERR_NULL_PTR, a rate that isn't above 0 or has
// no ratio in 32 bits MFX_ERR_UNSUPPORTED.
mfxStatus ConvertFrameRate(double frameRate, uint32_t* numerator, uint32_t* denominator);

uint16_t FourCCToChromaFormat(uint32_t fourCC); // MFX_CHROMAFORMAT_

// What an encode needs from the runtime beyond the first version.
struct ApiFeatures {
    bool multiView = false;
    bool viewOutput = false; // a file for each view
    bool jpegEncoding = false;
    bool lookAhead = false;
};
mfxVersion GetMinimalApiVersion(const ApiFeatures& features);

std::wstring FourCCToWideString(uint32_t fourCC);
const wchar_t* TargetUsageToString(uint16_t targetUsage);

} // namespace Wendrix
