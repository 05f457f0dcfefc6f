/*
 * Finds the layout that matches a caller's raw format, and checks that rows of a given length can
 * hold a picture. The pointers handed out lead into a constant table and stay valid.
 */
#include "RawPictures.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace DNxSDK {

namespace {

using namespace FFmpegBridge;

constexpr PictureFormat Pairs(int bits) {
    return {SampleOrder::UYAVYA, ChromaSampling::Half422, uint8_t(bits), false, true};
}

// The last two numbers place alpha: UYAVYA repeats every 3 samples with alpha at index 2.
constexpr RawLayout kLayouts[] = {
    {DNX_8_BITS, DNX_YUV, kUYVY},
    {DNX_10_BITS_PACKED, DNX_YUV, kV210},
    {DNX_8_BITS, DNX_BGRA, kBGRA, 4, 3},
    {DNX_8_BITS, DNX_ARGB, kARGB, 4, 0},
    {DNX_16_BITS, DNX_BGRA, kBGRA16, 4, 3},
    {DNX_8_BITS, DNX_YUVA_4224_INTERLEAVED, Pairs(8), 3, 2},
    {DNX_16_BITS, DNX_YUVA_4224_INTERLEAVED, Pairs(16), 3, 2},
};

} // namespace

const RawLayout* FindRawLayout(const DNX_RawFormat& raw) {
    // The record's own defaults serve as the video levels.
    constexpr DNX_RawFormat kVideoLevels;
    if (raw.black != kVideoLevels.black || raw.white != kVideoLevels.white ||
        raw.chromaExcursion != kVideoLevels.chromaExcursion)
        return nullptr;
    const auto found = std::ranges::find_if(kLayouts, [&](const RawLayout& layout) {
        return layout.type == raw.compType && layout.order == raw.compOrder;
    });
    return found == std::end(kLayouts) ? nullptr : found;
}

bool HoldsPicture(const RawLayout& layout, int rowBytes, int width, int height) {
    const PlaneSize size = SizeOfPlane(layout.format, width, height, 0);
    // The sign is checked before the cast, which would turn a negative length into a huge one.
    return size.rowBytes > 0 && rowBytes > 0 && size_t(rowBytes) >= size.rowBytes &&
           uint64_t(rowBytes) * uint64_t(height) <= std::numeric_limits<uint32_t>::max();
}

} // namespace DNxSDK
