#include "Decoding/RowConverters.h"

namespace JexJPEG::Impl {

namespace {

RowConverter ForGrey(uint32_t colorType, const RowConverterTable& table) {
    switch (colorType) {
    case eJexJPEGColorGrey:
        return table.firstComponent;
    case eJexJPEGColorRGB:
    case eJexJPEGColorARGB:
        return table.greyToRGB;
    case eJexJPEGColorYCbCr:
        return table.greyToYCbCr;
    default:
        return nullptr;
    }
}

RowConverter ForThreeComponents(uint32_t colorType, bool isRGB, const RowConverterTable& table) {
    switch (colorType) {
    case eJexJPEGColorGrey:
        return table.firstComponent;
    case eJexJPEGColorThreeComponents:
        return table.native;
    case eJexJPEGColorRGB:
    case eJexJPEGColorARGB:
        return isRGB ? table.native : table.yCbCrToRGB;
    case eJexJPEGColorYCbCr:
        return isRGB ? table.rgbToYCbCr : table.native;
    default:
        return nullptr;
    }
}

RowConverter ForFourComponents(uint32_t colorType, bool isYCCK, const RowConverterTable& table) {
    switch (colorType) {
    case eJexJPEGColorRGB:
    case eJexJPEGColorARGB:
        return isYCCK ? table.ycckToRGB : table.cmykToRGB;
    case eJexJPEGColorFourComponents:
        return isYCCK ? table.ycckToCMYK : table.native;
    case eJexJPEGColorYCbCr:
        return isYCCK ? table.ycckToYCbCr : table.cmykToYCbCr;
    default:
        return nullptr;
    }
}

const RowConverterTable& ChooseTable(bool vectorKernels, Processor::InstructionSet available) {
    if (!vectorKernels)
        return kRowConvertersScalar;
    if (available != Processor::InstructionSet::AVX2)
        return kRowConvertersSSE2;
    return Processor::HasFastAVX512() ? kRowConvertersAVX512 : kRowConvertersAVX2;
}

} // namespace

RowConverter ChooseRowConverter(const ConverterRequest& request,
                                Processor::InstructionSet available) {
    const RowConverterTable& table = ChooseTable(request.vectorKernels, available);
    if (request.colorType == eJexJPEGColorNative)
        return table.native;
    switch (request.componentCount) {
    case 1:
        return ForGrey(request.colorType, table);
    case 3:
        return ForThreeComponents(request.colorType,
                                  request.transform == ColorTransform::NotConverted, table);
    case 4:
        return ForFourComponents(request.colorType, request.transform == ColorTransform::Converted,
                                 table);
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
    case eJexJPEGColorYCbCr:
        return 3;
    case eJexJPEGColorNative:
        return componentCount;
    default:
        return 4;
    }
}

} // namespace JexJPEG::Impl
