#include "Kernels.h"
#include "KernelSources.h"

namespace Dravik {

namespace {

struct Entry {
    std::string_view program;
    std::string_view name;
    Kernel::Function function;
    std::span<const uint8_t> argumentSizes;
};

const Entry kEntries[] = {
    {"Swizzle", "Monochrome32f", SwizzleMonochrome, kSwizzleArguments},
    {"Swizzle", "RGB32f", SwizzleRGB, kSwizzleArguments},
    {"SonyRaw", "SonyRaw_ConvertKernel", SonyRawConvert, kSonyRawArguments},
    {"SonyRaw", "SonyRaw_ConvertKernel_WithMatrix", SonyRawConvertWithMatrix,
     kSonyRawMatrixArguments},
    {"PixelFormatConvert_NV12", "CopyNV12_Kernel", CopyNV12, kCopyNV12Arguments},
    {"PixelFormatConvert_NV12", "NV12FillFail", FillNV12, kFillNV12Arguments},
};

} // namespace

Kernel FindKernelFunction(std::string_view program, std::string_view kernel) {
    for (const Entry& entry : kEntries)
        if (entry.program == program && entry.name == kernel)
            return {entry.function, entry.argumentSizes};
    return {};
}

} // namespace Dravik
