#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// Whether the format makes sense, every plane has an address, and no row reaches into the next.
bool IsUsable(const PictureView& picture);

} // namespace FFmpegBridge
