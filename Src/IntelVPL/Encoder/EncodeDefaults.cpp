/*
 * Works out what an encode takes where its settings are silent, and translates between plain
 * values and the runtime's. The functions share no state and can be called in any order. For the
 * bit rate, the picture size is scaled to 30 frames a second, looked up on a line through known
 * points and then reduced for faster target usages.
 */
#include "IntelVPL/Encoder/EncodeDefaults.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <span>

namespace Wendrix {

namespace {

// A good picture at 30 frames a second needs so much.
struct RatePoint {
    double pixels;
    double kbps;
};
// Interpolate needs the points in ascending order of pixels, and at least two of them.
constexpr RatePoint kH264Rates[] = {
    {0, 0}, {25344, 225}, {101376, 1000}, {414720, 4000}, {2058240, 5000}};
constexpr RatePoint kHEVCRates[] = {{0, 0}, {414720, 12000}};

// Straight lines between the points. The last one goes on behind them.
double Interpolate(std::span<const RatePoint> points, double pixels) {
    const auto isBelow = [=](const RatePoint& point) { return point.pixels <= pixels; };
    // Leaves out the first and the last point. So there is a point below the one found, and sizes
    // beyond the table get the last point, whose line then goes on.
    const auto firstAbove = std::find_if_not(points.begin() + 1, points.end() - 1, isBelow);
    const RatePoint &lower = firstAbove[-1], &upper = *firstAbove;
    // H.264 at 1280 x 720 and 30 frames has 921600 pixels, between 414720 and 2058240, which gives
    // about 4308 kbit/s. The balanced share of 0.75 makes it 3231.
    return upper.kbps +
           (lower.kbps - upper.kbps) * (pixels - upper.pixels) / (lower.pixels - upper.pixels);
}

double GetShare(uint32_t targetUsage) {
    switch (targetUsage) {
    case MFX_TARGETUSAGE_BEST_QUALITY:
        return 1;
    case MFX_TARGETUSAGE_BEST_SPEED:
        return 0.5;
    default:
        return 0.75;
    }
}

} // namespace

uint32_t CalculateDefaultBitrate(uint32_t codec, uint32_t targetUsage, int32_t width,
                                 int32_t height, double frameRate) {
    const double pixels = double(width) * double(height) * frameRate / 30;
    // Put this way round, the test also catches a frame rate that is not a number.
    if (!(pixels > 0))
        return 0;
    const double rate =
        codec == MFX_CODEC_AVC ? Interpolate(kH264Rates, pixels) : Interpolate(kHEVCRates, pixels);
    // Limited before the cast, because converting a double that is too large for the type is
    // undefined.
    return uint32_t(
        std::min(rate * GetShare(targetUsage), double(std::numeric_limits<uint32_t>::max())));
}

mfxStatus ConvertFrameRate(double frameRate, uint32_t* numerator, uint32_t* denominator) {
    constexpr double kLowest = 0.0001, kHighest = 400000;
    if (!numerator || !denominator)
        return MFX_ERR_NULL_PTR;
    // The upper limit keeps 400000 * 10000 within 32 bits, and the lower one still gives a
    // numerator of 1. Not a number fails the comparison and is refused.
    if (!(frameRate >= kLowest && frameRate <= kHighest))
        return MFX_ERR_UNSUPPORTED;

    const double whole = std::floor(frameRate + 0.5);
    const double thousands = 1000 * std::floor(frameRate * 1.001 + 0.5); // 29.97 and its like
    // 25 ends here as 25 / 1. 29.97 is 0.03 away from 30, but 29.97 * 1001 is 29999.97, close to
    // 30000, so it becomes 30000 / 1001. 12.5 fits neither and becomes 125000 / 10000, which is
    // not reduced. Without the test for thousands above 0, a rate such as 0.005 would get a
    // numerator of 0.
    if (std::abs(whole - frameRate) < 0.0001) {
        *numerator = uint32_t(whole);
        *denominator = 1;
    } else if (thousands > 0 && std::abs(thousands - frameRate * 1001) < 10) {
        *numerator = uint32_t(thousands);
        *denominator = 1001;
    } else {
        *numerator = uint32_t(std::floor(frameRate * 10000 + 0.5));
        *denominator = 10000;
    }
    return MFX_ERR_NONE;
}

uint16_t FourCCToChromaFormat(uint32_t fourCC) {
    switch (fourCC) {
    case MFX_FOURCC_P210:
    case MFX_FOURCC_Y210:
    case MFX_FOURCC_YUY2:
    case MFX_FOURCC_NV16:
    case MFX_FOURCC_UYVY:
        return MFX_CHROMAFORMAT_YUV422;
    case MFX_FOURCC_Y410:
    case MFX_FOURCC_A2RGB10:
    case MFX_FOURCC_RGB4:
    case MFX_FOURCC_AYUV:
        return MFX_CHROMAFORMAT_YUV444;
    default:
        return MFX_CHROMAFORMAT_YUV420;
    }
}

mfxVersion GetMinimalApiVersion(const ApiFeatures& features) {
    // Asks for the highest version first, so with several features the most demanding one decides.
    const uint16_t minor = features.lookAhead      ? 7
                           : features.jpegEncoding ? 6
                           : features.viewOutput   ? 4
                           : features.multiView    ? 3
                                                   : 1;
    return {{.Minor = minor, .Major = 1}};
}

std::wstring FourCCToWideString(uint32_t fourCC) {
    std::wstring text;
    // The first character is in the lowest byte.
    for (int shift = 0; shift < 32; shift += 8)
        text += wchar_t(fourCC >> shift & 0xFF);
    return text;
}

const wchar_t* TargetUsageToString(uint16_t targetUsage) {
    switch (targetUsage) {
    case MFX_TARGETUSAGE_UNKNOWN:
        return L"unknown";
    case MFX_TARGETUSAGE_BEST_QUALITY:
        return L"quality";
    case MFX_TARGETUSAGE_BALANCED:
        return L"balanced";
    case MFX_TARGETUSAGE_BEST_SPEED:
        return L"speed";
    default:
        return L"unsupported";
    }
}

} // namespace Wendrix
