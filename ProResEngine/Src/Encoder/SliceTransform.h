// Turns the samples of a slice into its coefficients.
#pragma once

#include "Encoder/ForwardTransform.h"
#include "Encoder/SliceRecord.h"

#include <cstdint>

namespace ProResEncoder {

// `samples` holds the slice's macroblocks, each as Syntax/Macroblock.h says.
void TransformSlice(const BlockKernels& kernels, const ProResSliceRecord& slice,
                    const int16_t* samples);

} // namespace ProResEncoder
