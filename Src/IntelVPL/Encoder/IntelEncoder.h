// One encode of Intel's encoders: the settings' way into the pipeline, and its failures as codes.
#pragma once

#include "IntelVPL/Encoder/EncodeRequest.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <cstdint>
#include <memory>

namespace Wendrix {
class CEncodingPipeline;
}

namespace Wendrix::ISW {

enum class IntelEncoderMode : int32_t {
    None = 0,
    Hardware = 1, // the only one with which encoders are offered
    Other = 2,
};

// Initialize, any number of ProcessSample, EndEncoding; one call at a time. No exception of the
// pipeline comes out. Dropped without an end, it also drops the pictures that are on their way.
class IntelEncoder {
public:
    IntelEncoder();
    ~IntelEncoder();
    IntelEncoder(const IntelEncoder&) = delete;
    IntelEncoder& operator=(const IntelEncoder&) = delete;

    // Whether this machine has the hardware, and user and support allow it. Any thread may ask.
    // Throws where an application that has the preference has no preferences.
    static IntelEncoderMode GetPreferredIntelEncoderMode();

    IEError Initialize(const EncodeRequest& request);
    IEError StartEncoding(); // counts samples from here
    IEError ProcessSample(const EncodeFrameRef& frame);
    IEError EndEncoding(); // also without a pipeline

    static void LogException();

private:
    IEError StartPipeline(const EncodeParams& params);

    std::shared_ptr<CEncodingPipeline> mPipeline;
    uint64_t mProcessSampleCount = 0;
};

} // namespace Wendrix::ISW
