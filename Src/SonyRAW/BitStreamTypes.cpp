#include "SonyRAW/BitStreamTypes.h"

#include <algorithm>
#include <iterator>

namespace Wendrix::SonyRaw {

namespace {

struct Recording {
    uint32_t cameraType;
    uint32_t width, height;
    uint32_t bitStreamType;
};

constexpr Recording kRecordings[] = {
    {6, 6054, 3272, 209}, {6, 6054, 3192, 177}, {6, 6048, 4032, 241}, {6, 6048, 2534, 161},
    {6, 5674, 3192, 193}, {6, 4096, 3432, 145}, {6, 4096, 3024, 129}, {6, 4096, 2160, 113},
    {6, 4096, 1716, 117}, {6, 3840, 2160, 97},

    {7, 5434, 3056, 257}, {7, 5792, 3056, 273}, {7, 5792, 4854, 289}, {7, 5792, 4276, 353},
    {7, 7680, 4320, 305}, {7, 8192, 4320, 321}, {7, 8192, 3432, 369}, {7, 8640, 5760, 337},
    {7, 8640, 4556, 417}, {7, 5480, 2296, 385}, {7, 8100, 4556, 401},

    {8, 4096, 2160, 593}, {8, 5760, 3036, 545}, {8, 5760, 3240, 513}, {8, 6052, 3192, 577},
    {8, 6052, 3404, 609}, {8, 8632, 4552, 561}, {8, 8632, 4856, 529}, {8, 3840, 2160, 626},
    {8, 4256, 3192, 625}, {8, 5828, 4856, 627}, {8, 1920, 1080, 628},
};

struct TypeWidth {
    uint32_t bitStreamType;
    int32_t width;
};

constexpr TypeWidth kNativeWidths[] = {
    {0, 4096},   {1, 4096},   {16, 4096},  {32, 4096},  {48, 4096},  {64, 4096},
    {80, 4096},  {112, 4096}, {113, 4096}, {129, 4096}, {145, 4096}, {17, 2048},
    {33, 2048},  {49, 2048},  {65, 2048},  {81, 2048},  {96, 3840},  {97, 3840},
    {161, 6048}, {241, 6048}, {177, 6054}, {209, 6054}, {193, 5674},
};

} // namespace

bool HasTypesBySize(uint32_t cameraType) {
    return cameraType >= 6 && cameraType <= 8;
}

std::optional<uint32_t> FindBitStreamType(uint32_t cameraType, uint32_t width, uint32_t height) {
    for (const Recording& recording : kRecordings)
        if (recording.cameraType == cameraType && recording.width == width &&
            recording.height == height)
            return recording.bitStreamType;
    return std::nullopt;
}

int32_t NativeWidthOf(uint32_t bitStreamType) {
    const auto* const found =
        std::ranges::find(kNativeWidths, bitStreamType, &TypeWidth::bitStreamType);
    return found == std::end(kNativeWidths) ? 0 : found->width;
}

int32_t FamilyWidthOf(uint32_t bitStreamType) {
    switch (bitStreamType) {
    case 64:
    case 80:
        return 4096;
    case 96:
    case 97:
        return 3840;
    case 65:
    case 81:
        return 2048;
    default:
        return bitStreamType >= 112 ? 4096 : 0;
    }
}

} // namespace Wendrix::SonyRaw
