// Frames in memory of the processor.
#pragma once

#include "Pelmora/IVideoFrame.h"

#include <cstdint>

namespace Tarvel {

using VideoFrameRef = quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>;

inline constexpr int32_t kResult_Success = 0;
inline constexpr int32_t kResult_Failed = int32_t(0xa00f0001);
inline constexpr int32_t kResult_NoMemory = int32_t(0xa00f0006); // or no frame
inline constexpr int32_t kResult_Unsupported = int32_t(0xa00f000c);

// A frame of zeroes with the memory layout of quonmediatypes::PixelFormatSize. kResult_NoMemory,
// and an empty reference, for a format without a size, for sizes below 1 or too large, and without
// memory. The two flags are false.
QUON_API int32_t CreateVideoFrame(VideoFrameRef& frame, const quonmediatypes::PixelFormat& format,
                                  int32_t width, int32_t height,
                                  const quonmediatypes::PixelAspectRatio& ratio,
                                  const quonmediatypes::color::ColorSpace& colorSpace, bool, bool);

// Whether a part of a frame starts and ends on whole chroma samples, or at the frame's edge.
QUON_API bool IsRectNativeToFrame(const quonmediatypes::Rect& rect,
                                  const quonmediatypes::Rect& bounds,
                                  const quonmediatypes::PixelFormat& format);

// The format that differs only in the meaning of its fourth sample; 'badf' when it has no name.
QUON_API quonmediatypes::PixelFormat WithAlphaType(const quonmediatypes::PixelFormat& format,
                                                   quonmediatypes::AlphaType type);

} // namespace Tarvel
