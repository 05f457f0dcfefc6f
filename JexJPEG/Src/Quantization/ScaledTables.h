#pragma once

#include "Quantization/QuantSettings.h"

namespace JexJPEG::Impl {

// A built-in table times the caller's factor. Values that are coarser than the eye's limit for
// their frequency are brought nearer to it.
QuantSettings BuildScaledSettings(const ScaledTables& scaling, uint32_t componentCount);

} // namespace JexJPEG::Impl
