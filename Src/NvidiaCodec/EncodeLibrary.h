// The encoder library of the installed driver, as far as a generation speaks with it.
#pragma once

#include "NvidiaCodec/NvidiaGeneration.h"
#include "NvidiaCodec/NvidiaLibraries.h"

namespace Wendrix::NvidiaCodec {

struct EncodeLibrary {
    ModuleOwner module;
    NV_ENCODE_API_FUNCTION_LIST functions{};

    // 0; 0xa0430005 without the library, 0xa0430006 when it doesn't speak this generation's
    // language. Then nothing stays loaded.
    int32_t Load(const NvidiaGeneration& generation);
};

} // namespace Wendrix::NvidiaCodec
