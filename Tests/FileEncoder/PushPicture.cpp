/*
 * Hands one picture to a helper, first as a pixel buffer and, if the helper takes none, as the
 * plain memory it came in.
 */
#include "PushPicture.h"

#include <quonmediatypes/PixelFormat.h>
#include <Tarvel/KPix.h>

#include <cstring>

int32_t PushPicture(exporter::IHwAccEncVideoCodecHelper& helper,
                    const FFmpegBridge::PictureView& picture) {
    const auto [width, height] = std::pair(picture.width, picture.height);
    const uint8_t* const pixels = picture.planes[0];
    const auto rowBytes = int32_t(picture.rowSteps[0]);

    const Tarvel::KPixOwner frame =
        Tarvel::CreateKPix(quonmediatypes::kPixelFormat_nv12, width, height);
    char* const framePixels = kpixGetPixels(frame.get());
    // Rows of both planes, 180 + 90 for a height of 180, copied singly because the buffer may have
    // longer rows.
    for (int row = 0; row < height * 3 / 2; ++row)
        std::memcpy(framePixels + ptrdiff_t(kpixGetRowbytes(frame.get())) * row,
                    pixels + ptrdiff_t(rowBytes) * row, size_t(width));
    constexpr int32_t kTakesNoPixelBuffers = -100, kFailed = 3;
    const int32_t result = helper.EncodeFrame(frame.get(), 1);
    // Another failure is final and isn't tried again with plain memory.
    if (result != kTakesNoPixelBuffers)
        return result;
    return helper.EncodeFrameBuffer(pixels, rowBytes, width, height) ? 0 : kFailed;
}
