// What both encoders' settings take from the session's.
#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/SettingsRecords.h>

#include <optional>

namespace Wendrix::H26x {

// Whether an H.264 stream has fields. Frames of 24 and 23.976 a second are film, which has none.
bool HasFields(const H26xSettings& settings);

// What a stream with such frames says about its colours: the host's codes where it has some, Rec.
// 2020 where frames are converted, else what the frames are in.
struct SignalledColors {
    int32_t primaries;
    int32_t transfer;
    int32_t matrix;
};
SignalledColors ColorsOf(const H26xSettings& settings, const quonmediatypes::PixelFormat& frames,
                         int32_t palTransfer); // of 576 lines: 5 in H.264, 6 in HEVC

// With the mastering display where it is wanted.
void WriteColors(const H26xSettings& settings, const SignalledColors& colors,
                 mc_color_description& description);

// Bits per second from Mbit/s, within what the records hold.
int64_t BitRate(double megabits);

struct RateLimits {
    int64_t bitRate; // never above the other
    int64_t maximumBitRate;
};
RateLimits RateLimitsOf(const H26xSettings& settings, bool isConstant);

// Exact; empty for a rate that was rounded to whole ticks, or none.
struct ExactRate {
    int32_t numerator;
    int32_t denominator;
};
std::optional<ExactRate> ExactFrameRate(const quonmediatypes::FrameRate& rate);

// Reduced. Throws boost::bad_rational for a ratio that is none.
struct PixelAspect {
    int32_t numerator;
    int32_t denominator;
    bool IsSquare() const { return numerator == 1 && denominator == 1; }
};
PixelAspect ReducedPixelAspect(const quonmediatypes::PixelAspectRatio& ratio);

// What multiplexers have to know of the stream, and players of its colours and its display.
void DescribeVideo(const H26xSettings& settings, mp4mux_stream_type type,
                   const SignalledColors& colors, mp4mux_stream_settings& stream,
                   mc_video_format& format);

} // namespace Wendrix::H26x
