#pragma once

#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <FFmpegBridge/Picture.h>

// As an exporter does: a pixel buffer of the host where the helper takes one, else plain memory.
// The picture has two planes of 8 bits, one behind the other. 0 is success.
int32_t PushPicture(exporter::IHwAccEncVideoCodecHelper& helper,
                    const FFmpegBridge::PictureView& picture);
