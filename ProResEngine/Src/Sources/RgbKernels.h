// Block kernels of the RGB sources. The 4:2:2 ones keep the chroma of the even pixels, unfiltered.
#pragma once

#include "Sources/BlockKernel.h"

namespace ProResEncoder {

BlockKernel ConvertArgb8Block422, ConvertArgb8Block444;
BlockKernel ConvertB64aBlock422, ConvertB64aBlock444;
BlockKernel ConvertB64vBlock422, ConvertB64vBlock444;
BlockKernel ConvertR10kBlock444, ConvertR210Block444, ConvertN302Block444;

} // namespace ProResEncoder
