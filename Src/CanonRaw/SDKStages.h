// The SDK's two stages, as one frame goes through them.
#pragma once

#include "CanonRaw/DebayerBuffer.h"
#include "CanonRaw/HeaderPack.h"

#include <span>

namespace Wendrix::CanonRaw {

struct RecordedFrame {
    std::span<const uint8_t> data; // less than 4 GiB
    const HeaderPack& pack;
    ImageScale image;
};

using Memory = std::shared_ptr<quoncore::allocator::RecycledMemory>;

// The sensor's samples, for the second stage. Waits for a free place among the decodes.
CodecErrorType DecodeSamples(CanonSDKRuntime& runtime, const RecordedFrame& frame, Memory& samples);

CodecErrorType Debayer(CanonSDKRuntime& runtime, const RecordedFrame& frame, const Memory& samples,
                       const SDKPixels& pixels, const CrmDevelopSettings& colors,
                       DebayerBuffer& output);

} // namespace Wendrix::CanonRaw
