// An export's settings, as Intel's encoders hand them to their front.
#pragma once

#include "IntelVPL/Encoder/EncodeParams.h"

#include <KrSDK/KrSDK.h>

#include <cstdint>
#include <string>

namespace Wendrix::ISW {

enum IEError : int32_t {
    eIEError_None = 0,
    eIEError_PipelineInit = 1, // what the hardware can't do, too
    eIEError_InvalidParams = 2,
    eIEError_MemoryAllocation = 3, // or there is no pipeline
    eIEError_UnsupportedFormat = 4,
    eIEError_Generic = 5,
};

enum class InputFormat : int32_t {
    NV12 = 0,
    YV12 = 1,
    YUY2 = 2,
    RGB4 = 3,
    RendererRGB4 = 4,
    P8 = 5,
    P8Texture = 6,
    P010 = 7
};
enum class OutputCodec : int32_t { H264 = 0, MPEG2 = 1, VC1 = 2, HEVC = 3 };
enum class RateControl : int32_t { Constant = 1, Variable = 2 };
enum class BufferLimit : int32_t { None = 0, Large = 1, Small = 2, Rates = 3 };

struct EncodeRequest {
    InputFormat inputFormat = InputFormat::NV12;
    OutputCodec codec = OutputCodec::H264;
    int32_t profile = 0;  // by the codec's table, from 1; 0: as the encoder likes it
    int32_t level = 0;    // times ten: 41 is level 4.1
    int32_t highTier = 0; // HEVC: other than 0 for the high tier
    std::u16string outputPath;
    RateControl rateControl = RateControl::Constant;
    uint32_t width = 0;
    uint32_t height = 0;
    float bitrateMbps = 0;    // 0: what suits size and frame rate
    float maxBitrateMbps = 0; // 0: not given
    float frameRate = 0;      // frames per second; 0: not given
    int32_t picStruct = 0;    // as the runtime numbers them
    uint32_t parNumerator = 0;
    uint32_t parDenominator = 0;
    int32_t gopSize = 0; // below 1: a key picture each second
    int32_t gopRefDist = 0;
    int32_t memType = 0; // a Wendrix::MemType
    BufferLimit bufferLimitMode = BufferLimit::None;
    int32_t hevcQuality = 0; // from fast to good: 1, 7, 15, 23, 30
    krSEIColorCodesRec signalInfo{};
};

// Checked, with everything settled that the request leaves open. Traces each decision.
IEError MakeEncodeParams(const EncodeRequest& request, EncodeParams& params);

} // namespace Wendrix::ISW
