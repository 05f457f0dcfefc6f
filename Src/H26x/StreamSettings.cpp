#include "H26x/StreamSettings.h"

#include <boost/rational.hpp>

#include <algorithm>
#include <cstring>
#include <limits>

namespace Wendrix::H26x {

namespace {

constexpr int32_t kPALHeight = 576;
constexpr int64_t kFilmDurations[] = {10584000000, 10594584000}; // ticks

// Code points of ITU-T H.273.
constexpr int32_t kPrimaries_Rec2020 = 9, kTransfer_PQ = 16, kMatrix_Rec2020 = 9;

} // namespace

bool HasFields(const H26xSettings& settings) {
    return settings.mFieldType != 0 &&
           std::ranges::find(kFilmDurations, settings.mFrameRate.GetFrameDuration()) ==
               std::end(kFilmDurations);
}

SignalledColors ColorsOf(const H26xSettings& settings, const quonmediatypes::PixelFormat& frames,
                         int32_t palTransfer) {
    if (settings.mHostColorCodes) {
        const krSEIColorCodesRec& codes = settings.mSEIColorCodes;
        return {codes.primaries, codes.transfer, codes.matrix};
    }
    if (settings.mRec2020)
        return {kPrimaries_Rec2020, settings.mHDR ? kTransfer_PQ : 1, kMatrix_Rec2020};
    if (frames.Matrix() != quonmediatypes::YCbCrMatrix::BT601)
        return {1, 1, 1};
    return settings.mHeight == kPALHeight ? SignalledColors{5, palTransfer, 5}
                                          : SignalledColors{6, 6, 6};
}

void WriteColors(const H26xSettings& settings, const SignalledColors& colors,
                 mc_color_description& description) {
    description.primaries = colors.primaries;
    description.transfer = colors.transfer;
    description.matrix = colors.matrix;
    description.reserved34 = 2;
    if (settings.mRec2020 && settings.mHDR && settings.mWriteHDRMetadata) {
        static_assert(sizeof(description.mastering) ==
                      sizeof(settings.mColorimetry.masteringDisplay));
        std::memcpy(&description.mastering, &settings.mColorimetry.masteringDisplay,
                    sizeof(description.mastering));
        description.masteringIsSet = settings.mColorimetry.hasMasteringDisplay;
    }
}

int64_t BitRate(double megabits) {
    constexpr double kLargest = std::numeric_limits<int32_t>::max();
    return int64_t(std::min(std::max(0.0, megabits * 1000000), kLargest)); // NaN is 0
}

RateLimits RateLimitsOf(const H26xSettings& settings, bool isConstant) {
    const int64_t target = BitRate(settings.mAvgBitrate), maximum = BitRate(settings.mMaxBitrate);
    if (isConstant || maximum == 0) // nobody has named one
        return {target, target};
    return {std::min(target, maximum), maximum};
}

std::optional<ExactRate> ExactFrameRate(const quonmediatypes::FrameRate& rate) {
    const quonmediatypes::Ratio exact = quonmediatypes::FrameRateToRatio(rate);
    constexpr int64_t kLargest = std::numeric_limits<int32_t>::max();
    if (exact.numerator < 1 || exact.numerator > kLargest || exact.denominator > kLargest)
        return std::nullopt;
    return ExactRate{int32_t(exact.numerator), int32_t(exact.denominator)};
}

PixelAspect ReducedPixelAspect(const quonmediatypes::PixelAspectRatio& ratio) {
    if (ratio.GetNumerator() < 0 || ratio.GetDenominator() < 0)
        throw boost::bad_rational("a negative pixel aspect ratio");
    const boost::rational<int32_t> reduced(ratio.GetNumerator(), ratio.GetDenominator());
    return {reduced.numerator(), reduced.denominator()};
}

void DescribeVideo(const H26xSettings& settings, mp4mux_stream_type type,
                   const SignalledColors& colors, mp4mux_stream_settings& stream,
                   mc_video_format& format) {
    constexpr double kStepsPerSecond = 10000000;
    format = {};
    if (const double rate = settings.mFrameRate.ToDouble(); rate > 0)
        format.frameDuration = int64_t(kStepsPerSecond / rate);
    if (const auto exact = ExactFrameRate(settings.mFrameRate)) {
        format.frameRateNumerator = exact->numerator;
        format.frameRateDenominator = exact->denominator;
    }
    format.width = settings.mWidth;
    format.height = settings.mHeight;
    WriteColors(settings, colors, format.color);
    stream = {};
    stream.type = type;
    stream.video = &format;
}

} // namespace Wendrix::H26x
