#include "Framework/PixelFormats.h"

namespace Wendrix {

uint32_t GetBytesPerPixel(quonmediatypes::PixelFormat format) {
    return quonmediatypes::GetBytesPerPixel(format);
}

int GetPixelFormatBitDepth(quonmediatypes::PixelFormat format) {
    constexpr int kBits[8] = {8, 10, 16, 16, 24, 32, 0, 0};
    return format.IsDescribed() ? kBits[uint32_t(format.Depth())] : 0;
}

} // namespace Wendrix
