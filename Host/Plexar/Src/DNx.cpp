#include "EngineConversion.h"
#include "Plexar/Convert.h"

using namespace Plexar;
using namespace quonmediatypes;

namespace {

const EngineFormat& GetRGB16() {
    static const EngineFormat format{EngineRows::kBGRA16, GetLevels(kPixelFormat_BgrA)};
    return format;
}

// Video range, as 'y417' has it.
const EngineFormat& GetYUVA16() {
    static const EngineFormat format{EngineRows::kUYAVYA16, GetLevels(kPixelFormat_y417)};
    return format;
}

const EngineFormat& GetYUVA8() {
    static const EngineFormat format{EngineRows::kUYAVYA8, RawLevels(255)};
    return format;
}

} // namespace

int32_t Plexar_Convert_RGB_444_10u_To_DNxHD16u(const void* from, int32_t fromRowBytes, void* to,
                                               int32_t width, int32_t height) {
    return ConvertRows(from, fromRowBytes, HostFormat(kPixelFormat_RGB1), to, width * 8, GetRGB16(),
                       width, height, false);
}

int32_t Plexar_Convert_DNxHD16u_To_RGB_444_10u(const void* from, void* to, int32_t toRowBytes,
                                               int32_t width, int32_t height) {
    return ConvertRows(from, width * 8, GetRGB16(), to, toRowBytes, HostFormat(kPixelFormat_RGB1),
                       width, height, false);
}

int32_t Plexar_Convert_YUVA_4444_8u_To_DNx8u(const void* from, int32_t fromRowBytes, void* to,
                                             int32_t toRowBytes, int32_t width, int32_t height) {
    return ConvertRows(from, fromRowBytes, RawHostFormat(kPixelFormat_VUYA, 255), to, toRowBytes,
                       GetYUVA8(), width, height, true);
}

int32_t Plexar_Convert_YUVA_4444_32f_To_DNx16u(const void* from, int32_t fromRowBytes, void* to,
                                               int32_t toRowBytes, int32_t width, int32_t height) {
    return ConvertRows(from, fromRowBytes, HostFormat(kPixelFormat_vUYa), to, toRowBytes,
                       GetYUVA16(), width, height, true);
}

int32_t Plexar_DNX_Convert_DNxHR_To_VUYA_4444(const void* from, int32_t fromRowBytes, void* to,
                                              int32_t toRowBytes, int32_t width, int32_t height,
                                              int32_t bytesPerSample) {
    if (bytesPerSample == 1)
        return ConvertRows(from, fromRowBytes, GetYUVA8(), to, toRowBytes,
                           RawHostFormat(kPixelFormat_VUYA, 255), width, height, true);
    if (bytesPerSample == 2)
        return ConvertRows(from, fromRowBytes, GetYUVA16(), to, toRowBytes,
                           HostFormat(kPixelFormat_vUYa), width, height, true);
    return kPlexar_Failed;
}
