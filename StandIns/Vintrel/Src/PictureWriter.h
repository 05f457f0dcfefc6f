// Decoded pictures in the host's pixel formats.
#pragma once

#include <FFmpegBridge/Picture.h>
#include <FFmpegBridge/Scaler.h>
#include <Plexar/Format.h>

#include <array>
#include <vector>

namespace Vintrel {

struct Destination {
    std::array<uint8_t*, 3> planes{}; // from the top row on; Y, Cb, Cr
    std::array<int32_t, 3> rowBytes{};
    quonmediatypes::PixelFormat format;
    int width = 0;
    int height = 0;
};

// What the host says of the levels. Otherwise the stream tells what its samples mean, and the pixel
// format what is to be written.
struct Levels {
    bool toFullRange = false;
    bool fromVideoRange = false;
    // Y'CbCr of video range gets the samples as they are, also when the stream claims full range:
    // cameras do that with AVC-Intra, and write video range.
    bool keepsVideoRange = false;
};

// Keeps its tables and memory from picture to picture.
class PictureWriter {
public:
    // Scales where the sizes differ. False, with nothing written, for formats that the host can't
    // describe and destinations without room.
    bool Write(const FFmpegBridge::Picture& picture, const Levels& levels,
               const Destination& destination);

private:
    // For a target whose chroma rows belong to one field each, or to two neighbouring rows. Where
    // the stream has them the other way, every row gets chroma of its own first.
    bool ArrangeChroma(FFmpegBridge::PictureView& view, bool isInterlaced);
    bool WriteInRec2020(const FFmpegBridge::Picture& picture, const Levels& levels,
                        const Destination& destination);
    bool WriteThroughHost(const FFmpegBridge::Picture& picture, const Levels& levels,
                          const Destination& destination);

    FFmpegBridge::Scaler mScaler;
    std::vector<uint8_t> mWholeChroma;
    std::vector<uint8_t> mScaled;
    std::vector<uint8_t> mHostPixels;
};

} // namespace Vintrel
