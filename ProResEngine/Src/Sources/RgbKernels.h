// Kernels of the RGB sources, which turn them into Y'CbCr.
#pragma once

#include "Sources/BlockKernel.h"
#include "Sources/RowConverter.h"

namespace ProResEncoder {

BlockKernel ConvertArgb8Block444, ConvertB64aBlock444, ConvertB64vBlock444;
BlockKernel ConvertR10kBlock444, ConvertR210Block444, ConvertN302Block444;

// These keep the chroma of the even pixels, unfiltered. Pictures are prepared as "v216" instead.
BlockKernel ConvertArgb8Block422, ConvertB64aBlock422, ConvertB64vBlock422;

// Write "v216" with filtered chroma in whole pairs of pixels, 8 bytes for every two or one left
// over.
RowConverter ConvertArgb8BandToV216, ConvertR10kBandToV216, ConvertR210BandToV216;
RowConverter ConvertB64aBandToV216, ConvertB64vBandToV216;

// The forms behind them.
struct RgbLayoutKernels {
    BlockKernel* block444;
    RowConverter* bandToV216; // null: this layout is only coded 4:4:4
};
struct RgbKernels {
    RgbLayoutKernels argb8, r10k, r210, n302, b64a, b64v;
};
extern const RgbKernels kRgbKernelsSSE2;
extern const RgbKernels kRgbKernelsAVX2;

// Those for this processor, asked once.
const RgbKernels& GetRgbKernels();

} // namespace ProResEncoder
