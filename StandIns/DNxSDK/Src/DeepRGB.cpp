/*
 * Interleaves planes of red, green and blue into rows of B G R A words, where JoinDeepRGB checks
 * layouts and sizes and JoinRow widens the samples of one row.
 */
#include "DeepRGB.h"

namespace DNxSDK {

namespace {

using FFmpegBridge::PictureTarget;
using FFmpegBridge::PictureView;

void JoinRow(const uint16_t* red, const uint16_t* green, const uint16_t* blue,
             uint16_t* __restrict to, int width, int bits) {
    // The high bits fill the low ones, so that white becomes white.
    const int up = 16 - bits, down = bits - up;
    // At 10 bits `up` is 6 and `down` is 4, so 1023 gives 65472 | 63 = 65535. The 9 to 15 bits
    // that JoinDeepRGB lets through keep both shifts above 0.
    const auto widen = [=](uint16_t sample) { return uint16_t(sample << up | sample >> down); };
    for (int x = 0; x < width; ++x) {
        to[4 * x] = widen(blue[x]);
        to[4 * x + 1] = widen(green[x]);
        to[4 * x + 2] = widen(red[x]);
        to[4 * x + 3] = 0xFFFF;
    }
}

} // namespace

bool JoinDeepRGB(const PictureView& planes, const PictureTarget& target) {
    const auto& format = planes.format;
    // All tests come before the first write, because Deliver hands the same target to
    // ConvertPlanes after a false.
    if (!format.isRGB || format.order != FFmpegBridge::SampleOrder::Planar || format.hasAlpha ||
        format.isHighEnd || format.bits <= 8 || format.bits >= 16 ||
        target.format != FFmpegBridge::kBGRA16 || planes.width != target.width ||
        planes.height != target.height)
        return false;
    const auto row = [&](size_t plane, int y) {
        // rowSteps counts bytes, so it is applied before the cast.
        return reinterpret_cast<const uint16_t*>(planes.planes[plane] + planes.rowSteps[plane] * y);
    };
    for (int y = 0; y < planes.height; ++y)
        JoinRow(row(0, y), row(1, y), row(2, y),
                reinterpret_cast<uint16_t*>(target.planes[0] + target.rowSteps[0] * y),
                planes.width, format.bits);
    return true;
}

} // namespace DNxSDK
