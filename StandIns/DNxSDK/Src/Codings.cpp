/*
 * Holds a table of compression ids and answers from it which picture sizes an id takes and how
 * long its frames are. FindCoding leads to an entry of the constant table, on which Fits and
 * FrameBytes are then called. Entries made by HD have a fixed size and frame length, while those
 * made by HR leave width at 0, and that zero sends both methods down their DNxHR branch.
 */
#include "Codings.h"

#include <algorithm>
#include <iterator>

namespace DNxSDK {

namespace {

constexpr char k8Bits[] = "yuv422p", k10Bits[] = "yuv422p10le";
constexpr char k444[] = "yuv444p10le", kRGB[] = "gbrp10le";

constexpr Coding HD(DNX_CompressionID_t id, int height, bool isInterlaced, const char* samples,
                    int megabits, uint32_t frameBytes, int codedWidth = 0) {
    const int width = height == 720 ? 1280 : 1920;
    return {.id = id,
            .width = width,
            .height = height,
            .codedWidth = codedWidth ? codedWidth : width,
            .isInterlaced = isInterlaced,
            .samples = samples,
            .megabits = megabits,
            .frameBytes = frameBytes};
}

constexpr Coding HR(DNX_CompressionID_t id, const char* profile, const char* samples,
                    uint32_t macroblockBytes, const char* rgbSamples = nullptr) {
    return {.id = id,
            .samples = samples,
            .rgbSamples = rgbSamples,
            .profile = profile,
            .frameBytes = macroblockBytes};
}

constexpr Coding kCodings[] = {
    HD(1235, 1080, false, k10Bits, 175, 917504),
    HD(1237, 1080, false, k8Bits, 115, 606208),
    HD(1238, 1080, false, k8Bits, 175, 917504),
    HD(1241, 1080, true, k10Bits, 185, 917504),
    HD(1242, 1080, true, k8Bits, 120, 606208),
    HD(1243, 1080, true, k8Bits, 185, 917504),
    HD(1244, 1080, true, k8Bits, 120, 606208, 1440),
    HD(1250, 720, false, k10Bits, 90, 458752),
    HD(1251, 720, false, k8Bits, 90, 458752),
    HD(1252, 720, false, k8Bits, 60, 303104),
    HD(1253, 1080, false, k8Bits, 36, 188416),
    HD(1256, 1080, false, nullptr, 0, 1835008),
    HD(1258, 720, false, k8Bits, 42, 212992, 960),
    HD(1259, 1080, false, k8Bits, 84, 417792, 1440),
    HD(1260, 1080, true, k8Bits, 80, 835584, 1440),
    HR(1270, "dnxhr_444", k444, 57344, kRGB),
    HR(1271, "dnxhr_hqx", k10Bits, 28672),
    HR(1272, "dnxhr_hq", k8Bits, 28672),
    HR(1273, "dnxhr_sq", k8Bits, 18944),
    HR(1274, "dnxhr_lb", k8Bits, 5888),
};

} // namespace

bool Coding::Fits(int pictureWidth, int pictureHeight) const {
    constexpr int kLeastWidth = 256, kLeastHeight = 120, kMost = 65535;
    if (IsDNxHR())
        return pictureWidth >= kLeastWidth && pictureWidth <= kMost &&
               pictureHeight >= kLeastHeight && pictureHeight <= kMost;
    // Id 1244 takes pictures 1920 or 1440 wide, both 1080 high.
    return pictureHeight == height && (pictureWidth == width || pictureWidth == codedWidth);
}

uint32_t Coding::FrameBytes(int pictureWidth, int pictureHeight) const {
    if (!IsDNxHR())
        return frameBytes;
    constexpr uint64_t kUnit = 4096, kLeast = 2 * kUnit;
    const uint64_t macroblocks =
        uint64_t(pictureWidth + 15) / 16 * (uint64_t(pictureHeight + 15) / 16);
    // The product needs 64 bits, but within the bounds of Fits the result goes into 32. Id 1272 at
    // 1920 x 1080 has 120 * 68 = 8160 macroblocks, and 8160 * 28672 / 255 = 917504, already 224
    // units. Id 1274 at 256 x 120 comes to 2955 bytes, which round to one unit and are raised to
    // 8192.
    const uint64_t bytes = macroblocks * frameBytes / 255;
    return uint32_t(std::max((bytes + kUnit / 2) / kUnit * kUnit, kLeast));
}

const Coding* FindCoding(DNX_CompressionID_t id) {
    const auto found = std::ranges::find(kCodings, id, &Coding::id);
    // The pointer stays valid for the whole run, so callers can keep it.
    return found == std::end(kCodings) ? nullptr : found;
}

} // namespace DNxSDK
