// Which row converter serves an image and a colour type.
#pragma once

#include "Kernels/InstructionSet.h"
#include "Kernels/Rows.h"
#include "Parsing/Headers.h"

namespace JexJPEG::Impl {

struct ConverterRequest {
    uint8_t componentCount = 0;
    uint32_t colorType = 0; // JexJPEGColorType, not eJexJPEGColorFromImage
    ColorTransform transform = ColorTransform::Unknown;
    bool vectorKernels = true;
    uint32_t columnStep = 1;
};

// Null when the image can't be delivered in that colour type (eJexJPEGErrorInvalidArgument).
// The caller sets fillFirstPlane of the conversion for eJexJPEGColorARGB.
RowConverter ChooseRowConverter(const ConverterRequest& request,
                                InstructionSet available = AvailableInstructionSet());

// How many planes the colour type writes.
uint32_t PlaneCount(uint32_t colorType, uint32_t componentCount);

} // namespace JexJPEG::Impl
