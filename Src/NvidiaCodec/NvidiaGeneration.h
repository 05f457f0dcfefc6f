// The vendor's SDK comes in two generations, and the installed driver decides which one works. The
// codecs are the same for both; all that differs stands in these two records.
#pragma once

#include "NvidiaCodec/EncodeInterface.h"
#include "Wendrix/CodecTypes.h"

#include <quoncore/neverdestroyed.h>
#include <quonmediatypes/PixelFormat.h>

#include <memory>
#include <mutex>
#include <string_view>

namespace Wendrix {

class EncoderNvidia;

// Whether the installed driver is new enough for the later generation. Any thread may ask.
bool IsNvidiaSdkV13Usable();
bool IsNvidiaSdkV12Required(); // the opposite

namespace NvidiaCodec {

class CudaContext;

// What all codecs of a generation share.
struct SharedState {
    std::mutex mutex;
    std::weak_ptr<CudaContext> decoderContext; // each decoder holds a share
    std::weak_ptr<EncoderNvidia> encoders[2];  // no more at a time
};

struct NvidiaGeneration {
    std::string_view decoderCategory; // of traces and log records
    std::string_view encoderCategory;
    bool (*acceptsFormat)(CodecType type, const quonmediatypes::PixelFormat& format);
    bool decodes422;
    EncodeInterface encode;
    quoncore::NeverDestroyed<SharedState>& shared;
    bool isV13;
};

extern const NvidiaGeneration kNvidiaSdkV12;
extern const NvidiaGeneration kNvidiaSdkV13;

} // namespace NvidiaCodec

} // namespace Wendrix
