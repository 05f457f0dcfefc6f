// Which row converter serves an image and a colour type.
#pragma once

#include "Kernels/InstructionSet.h"
#include "Kernels/Rows.h"

namespace JexJPEG::Impl {

// What the stream's colour-transform segment says.
enum class ColorTransform : uint32_t {
    Converted = 0,    // segment with a transform: Y'CbCr or YCCK
    NotConverted = 1, // segment without one: RGB or CMYK as stored
    Unknown = 2,      // no segment: three components are Y'CbCr, four are CMYK
};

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

} // namespace JexJPEG::Impl
