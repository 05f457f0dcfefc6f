// Block kernels of the sources that hold Y'CbCr. Those that make 4:2:2 of 4:4:4 keep the chroma of
// the even pixels; the rows have been filtered before.
#pragma once

#include "Sources/BlockKernel.h"

namespace ProResEncoder {

BlockKernel Convert2vuyBlock422, ConvertYuvsBlock422, ConvertV216Block422;
BlockKernel ConvertV408Block422, ConvertV408Block444;
BlockKernel ConvertY408Block422, ConvertY408Block444;
BlockKernel ConvertR408Block422, ConvertR408Block444;
BlockKernel ConvertY416Block422, ConvertY416Block444;
BlockKernel ConvertR4flBlock422, ConvertR4flBlock444;

// The forms behind the kernel that most 4:2:2 sources end with.
BlockKernel ConvertV216Block422SSE2;
BlockKernel ConvertV216Block422AVX512; // for Processor::HasFastAVX512()

} // namespace ProResEncoder
