// What the card can encode, as its driver says.
#pragma once

#include "NvidiaCodec/EncodeRequest.h"

#include <optional>

namespace Wendrix::NvidiaCodec {

struct LargestSize {
    int width;
    int height;
};

// Empty when the card can't do what is asked, or doesn't answer.
std::optional<LargestSize> CheckCapability(const NV_ENCODE_API_FUNCTION_LIST& functions,
                                           void* encoder, const NvidiaGeneration& generation,
                                           const EncodeRequest& request);

} // namespace Wendrix::NvidiaCodec
