// Writes frames for the decoder beside, in this project's own coding. The decoder refuses those of
// a real recorder.
#pragma once

#include "HDEDecoder/HDEDecoder.h"

#include <RawCamera/Mosaic.h>

#include <cstdint>
#include <vector>

namespace HDEDecoder {

// The mosaic has as many bits as the type says.
HDE_API std::vector<uint8_t> EncodeFrame(const RawCamera::Mosaic& mosaic,
                                         codex_hde_native_type type);

} // namespace HDEDecoder
