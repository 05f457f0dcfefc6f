#include "Kernels/InverseDCT.h"

namespace JexJPEG::Impl {

IDCTEntry SelectIDCTEntry(bool vectorKernels, bool fastTransform, InstructionSet available) {
    if (!vectorKernels)
        return IDCTDispatchScalar;
    if (fastTransform)
        return IDCTDispatchFast16;
    return available == InstructionSet::AVX2 ? IDCTDispatchVectorAVX2 : IDCTDispatchVector;
}

} // namespace JexJPEG::Impl
