// The short way for what decoders deliver and hardware frames hold.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// Whether both have one size and layouts that differ at most in depth and in chroma planes: apart
// or in pairs.
bool CanCopyDirectly(const PictureView& source, const PictureTarget& target);
void CopyDirectly(const PictureView& source, const PictureTarget& target);

} // namespace FFmpegBridge
