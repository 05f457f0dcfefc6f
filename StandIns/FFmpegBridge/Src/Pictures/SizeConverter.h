// FFmpeg's scaler, set up so that levels stay.
#pragma once

extern "C" {
#include <libswscale/swscale.h>
}

#include <memory>

namespace FFmpegBridge {

struct FreeConverter {
    void operator()(SwsContext* converter) const { sws_freeContext(converter); }
};
using SizeConverter = std::unique_ptr<SwsContext, FreeConverter>;

struct ConverterSide {
    AVPixelFormat format = AV_PIX_FMT_NONE;
    int width = 0;
    int height = 0;

    friend bool operator==(const ConverterSide&, const ConverterSide&) = default;
};

// Empty when FFmpeg can't convert between the two.
SizeConverter MakeConverter(const ConverterSide& from, const ConverterSide& to,
                            int filter = SWS_BILINEAR);

} // namespace FFmpegBridge
