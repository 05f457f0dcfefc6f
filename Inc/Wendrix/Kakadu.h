// What callers of the JPEG 2000 codestream codec (CodecType::Kakadu) need besides the factory.
#pragma once

#include "Wendrix/CompressorBase.h"
#include "Wendrix/Export.h"

#include <cstdint>

namespace Wendrix {

// As the codec parameters hold them, byte for byte.
#pragma pack(push, 1)
struct KakaduCompressorParams {
    // Of the broadcast profile, which the codestream names: 1 to 11. Reversible coding has 7.
    uint32_t broadcastLevel = 1;
    bool isReversible = false;
    bool secondBroadcastFlag = false; // reversible coding sets it
    // Bits of a sample, 1 to 16. Only formats in floating point ask for it.
    uint32_t precision = 8;
    int32_t fieldType = 0; // not read: every frame becomes one progressive picture
    uint32_t byteBudget = 0;
    bool hasByteBudget =
        false; // the codestream is no longer than its budget, at the picture's cost
    uint8_t padding[3] = {};
};
#pragma pack(pop)
static_assert(sizeof(KakaduCompressorParams) == 22);

WENDRIX_API CodecParameters MakeKakaduCompressorParams(const KakaduCompressorParams& parameters);

} // namespace Wendrix
