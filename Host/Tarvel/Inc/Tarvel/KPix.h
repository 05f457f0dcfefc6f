// From video frames to pixel buffers and back.
#pragma once

#include "KrSDK/KrSDK.h"
#include "Tarvel/Frames.h"

#include <memory>

namespace Tarvel {

// The handle keeps the frame alive until it is disposed of, exactly once. Null for an empty
// reference.
QUON_API KPixHand NewKPixFromVideoFrame(const VideoFrameRef& frame);
QUON_API void DisposeKPixFromVideoFrame(KPixHand pixels);

struct KPixDisposer {
    void operator()(KPixHand pixels) const { DisposeKPixFromVideoFrame(pixels); }
};
using KPixOwner = std::unique_ptr<KPix*, KPixDisposer>;

// A new frame of zeroes, as CreateVideoFrame makes it, with its pixel buffer; empty where that
// answers a failure.
QUON_API KPixOwner CreateKPix(const quonmediatypes::PixelFormat& format, int32_t width,
                              int32_t height, const quonmediatypes::PixelAspectRatio& ratio = {});

// Another reference to the frame; empty for a null handle.
QUON_API VideoFrameRef GetVideoFrameFromKPix(KPixHand pixels);

// The frame's; the default value for a null handle.
QUON_API quonmediatypes::PixelFormat GetUnderlyingVideoFramePixelFormat(KPixHand pixels);
QUON_API quonmediatypes::PixelAspectRatio GetUnderlyingVideoFrameAspectRatio(KPixHand pixels);
QUON_API bool GetUnderlyingVideoFrameReadOnly(KPixHand pixels);

// Makes pixel buffers over new host frames.
QUON_API const KrSDKKPixCreatorSuite& GetKPixCreatorSuite();

} // namespace Tarvel
