#include "Kakadu/KakaduFormats.h"

#include <algorithm>

namespace Wendrix::Kakadu {

const FrameFormat* FindFrameFormat(const quonmediatypes::PixelFormat& format) {
    const auto found = std::ranges::find(kFrameFormats, format, &FrameFormat::format);
    return found == std::end(kFrameFormats) ? nullptr : found;
}

} // namespace Wendrix::Kakadu
