// Which row converter serves an image and a colour type.
#pragma once

#include "Kernels/RowConversion.h"
#include "Syntax/Headers.h"
#include <Processor/InstructionSet.h>

namespace JexJPEG::Impl {

struct ConverterRequest {
    uint8_t componentCount = 0;
    uint32_t colorType = 0; // JexJPEGColorType, not eJexJPEGColorFromImage
    ColorTransform transform = ColorTransform::Unknown;
    bool vectorKernels = true;
};

// Null when the image can't be delivered in that colour type (eJexJPEGErrorInvalidArgument).
// The caller sets fillFirstPlane of the conversion for eJexJPEGColorARGB.
RowConverter
ChooseRowConverter(const ConverterRequest& request,
                   Processor::InstructionSet available = Processor::AvailableInstructionSet());

// How many planes the colour type writes.
uint32_t PlaneCount(uint32_t colorType, uint32_t componentCount);

} // namespace JexJPEG::Impl
