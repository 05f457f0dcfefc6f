#include "Decoding/RowConverters.h"

namespace JexJPEG::Impl {

namespace {

RowConverter ForGrey(const ConverterRequest& request) {
    switch (request.colorType) {
    case eJexJPEGColorGrey:
        return ConvertRowsFirstComponent;
    case eJexJPEGColorRGB:
    case eJexJPEGColorARGB:
        return request.vectorKernels && request.columnStep == 1 ? ConvertRowsGreyToRGBVectorPlanar
                                                                : ConvertRowsGreyToRGB;
    default:
        return nullptr;
    }
}

RowConverter ForThreeComponents(const ConverterRequest& request, InstructionSet available) {
    switch (request.colorType) {
    case eJexJPEGColorGrey:
        return ConvertRowsFirstComponent;
    case eJexJPEGColorThreeComponents:
        return ConvertRowsCopy3;
    case eJexJPEGColorRGB:
    case eJexJPEGColorARGB:
        if (request.transform == ColorTransform::NotConverted)
            return request.vectorKernels ? ConvertRowsNativeVector : ConvertRowsNative;
        if (!request.vectorKernels)
            return ConvertRowsYCbCrToRGB;
        if (available == InstructionSet::AVX2)
            return request.columnStep == 1 ? ConvertRowsYCbCrToRGBVectorPlanarAVX2
                                           : ConvertRowsYCbCrToRGBVectorAVX2;
        return request.columnStep == 1 ? ConvertRowsYCbCrToRGBVectorPlanar
                                       : ConvertRowsYCbCrToRGBVector;
    default:
        return nullptr;
    }
}

RowConverter ForFourComponents(const ConverterRequest& request) {
    const bool converted = request.transform == ColorTransform::Converted;
    switch (request.colorType) {
    case eJexJPEGColorRGB:
        return converted ? ConvertRowsYCCKToRGB : ConvertRowsCMYKToRGB;
    case eJexJPEGColorARGB:
        return converted ? ConvertRowsYCCKToFillRGB : ConvertRowsCMYKToFillRGB;
    case eJexJPEGColorFourComponents:
        if (!converted)
            return ConvertRowsCMYKToCMYK;
        if (!request.vectorKernels)
            return ConvertRowsYCCKToCMYK;
        return request.columnStep == 1 ? ConvertRowsYCCKToCMYKVectorPlanar
                                       : ConvertRowsYCCKToCMYKVector;
    default:
        return nullptr;
    }
}

} // namespace

RowConverter ChooseRowConverter(const ConverterRequest& request, InstructionSet available) {
    if (request.colorType == eJexJPEGColorNative)
        return request.vectorKernels ? ConvertRowsNativeVector : ConvertRowsNative;
    switch (request.componentCount) {
    case 1:
        return ForGrey(request);
    case 3:
        return ForThreeComponents(request, available);
    case 4:
        return ForFourComponents(request);
    default:
        return nullptr;
    }
}

uint32_t PlaneCount(uint32_t colorType, uint32_t componentCount) {
    switch (colorType) {
    case eJexJPEGColorGrey:
        return 1;
    case eJexJPEGColorRGB:
    case eJexJPEGColorThreeComponents:
        return 3;
    case eJexJPEGColorNative:
        return componentCount;
    default:
        return 4;
    }
}

} // namespace JexJPEG::Impl
