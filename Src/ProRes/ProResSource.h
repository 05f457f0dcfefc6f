// Host frames in the layouts that the ProRes engine reads.
#pragma once

#include <quoncore/allocator.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstdint>
#include <memory>

namespace Wendrix::ProRes {

// How a host format reaches the engine. The engine reads 4:2:2 and 10-bit RGB frames as they are;
// every other one differs in order, byte order or range and goes through a buffer.
struct SourceRoad {
    uint32_t engineLayout = 0;             // 0: the engine has no layout for the format
    quonmediatypes::PixelFormat convertTo; // the host format nearest to the engine's layout
    uint32_t bytesPerPixel = 0;            // of the buffer; 0: no buffer

    bool IsDirect() const { return bytesPerPixel == 0; }
};

SourceRoad FindSourceRoad(const quonmediatypes::PixelFormat& format);

class SourceBuffer {
public:
    // Rows from the top, without padding, valid until the next call. Width and height are 1 to
    // 65535. Null without memory, or when the format can't be converted.
    const uint8_t* Fill(const SourceRoad& road, const quonmediatypes::PixelFormat& format,
                        const void* pixels, int rowBytes, uint32_t width, uint32_t height);

private:
    std::shared_ptr<quoncore::allocator::RecycledMemory> mPixels; // kept from frame to frame
};

} // namespace Wendrix::ProRes
