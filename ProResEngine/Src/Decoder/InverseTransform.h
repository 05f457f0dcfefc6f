// The inverse transforms, named after the block's width x height.
#pragma once

#include "ProResEngine/ProResDecoder.h"

namespace ProResDecoder {

struct InverseTransforms {
    InverseTransform* inverseTransform8x8;
    InverseTransform* inverseTransform8x4;
    InverseTransform* inverseTransform4x8;
    InverseTransform* inverseTransform4x4;
    InverseTransform* inverseTransform4x2;
    InverseTransform* inverseTransform2x4;
    InverseTransform* inverseTransform2x2;
};

// All forms give the same samples. Those with vectors take a multiple of four blocks, as every
// macroblock has them.
extern const InverseTransforms kInverseTransformsScalar;
extern const InverseTransforms kInverseTransformsSSE2;
extern const InverseTransforms kInverseTransformsAVX2;

// For Processor::HasFastAVX512(). Narrower blocks are too few for it.
InverseTransform InverseTransform8x8AVX512, InverseTransform8x4AVX512;

// Both vector forms share these.
InverseTransform InverseTransform4x2, InverseTransform2x4, InverseTransform2x2;

// One or two samples have no other form.
InverseTransform InverseTransform2x1, InverseTransform1x2, InverseTransform1x1;

} // namespace ProResDecoder
