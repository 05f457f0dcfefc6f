// What the SDK is told, number by number: a maker's own library reads the same places.
#include "CanonRaw/StageSettings.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <map>

using namespace Wendrix;
using namespace Wendrix::CanonRaw;
using namespace CanonRawSettings;

namespace {

// The numbers that aren't 0, by their places.
using Numbers = std::map<size_t, uint32_t>;

// Reads the structure as 32-bit words and keys each by its byte offset, so word 11 appears at
// 0x2C. Leaving out zeros keeps the expectations short, yet a comparison still catches a number
// set in an unexpected place. The size has to be a multiple of 4, as the array is sized by whole
// words.
template<typename Settings>
Numbers NumbersOf(const Settings& settings) {
    uint32_t words[sizeof(settings) / 4];
    std::memcpy(words, &settings, sizeof(settings));
    Numbers numbers;
    for (size_t i = 0; i < std::size(words); ++i)
        if (words[i] != 0)
            numbers[4 * i] = words[i];
    return numbers;
}

// Wraps the preferences as the host's settings for one frame and returns the numbers of the
// develop settings chosen from them.
Numbers ColorNumbers(const Prefs& prefs, bool isFloatingPoint = false) {
    return NumbersOf(
        ChooseColors({.data = &prefs, .size = sizeof(prefs)}, isFloatingPoint).settings);
}

} // namespace

TEST(StageSettings, OfTheImage) {
    // The width and height don't show up among the numbers of this stage, but the third number of
    // the size does, at 0x3C. The debayering stage below has 4096 at 0x1C, 2160 at 0x20 and its
    // own third number, 1, at 0x3C.
    EXPECT_EQ(NumbersOf(SampleStageImage({4096, 2160, 4})), (Numbers{{0, 64},
                                                                     {4, 0x40002},
                                                                     {8, 0x10002},
                                                                     {0x2C, 16},
                                                                     {0x30, 1},
                                                                     {0x34, 17},
                                                                     {0x38, 1},
                                                                     {0x3C, 4}}));
    EXPECT_EQ(NumbersOf(DebayerStageImage({4096, 2160, 1}, kARGB, CRM_DEVICE_CUDA)),
              (Numbers{{0, 64},
                       {4, 0x40002},
                       {8, 0x10002},
                       {0x0C, 1},
                       {0x10, 1},
                       {0x1C, 4096},
                       {0x20, 2160},
                       {0x24, 2},
                       {0x2C, 17},
                       {0x30, 1},
                       {0x34, 0x20001},
                       {0x38, 2},
                       {0x3C, 1}}));
    // On the CPU the quality is 2 both for a third number of 2 and for RGB at 1.
    EXPECT_EQ(DebayerStageImage({4096, 2160, 2}, kARGB, CRM_DEVICE_CPU).quality, 2u);
    EXPECT_EQ(DebayerStageImage({4096, 2160, 1}, kRGB, CRM_DEVICE_CPU).quality, 2u);
}

TEST(StageSettings, OfTheColors) {
    // A structure made by default already holds three numbers, so these recur in every expectation
    // below.
    EXPECT_EQ(NumbersOf(CrmDevelopSettings()), (Numbers{{0, 72}, {4, 0x30001}, {8, 0x10002}}));
    // What comes out without preferences. The other cases that fall back are compared with this
    // same map.
    const Numbers expected{{0, 72},      {4, 0x30001}, {8, 0x10002}, {0x0C, 2},
                           {0x20, 5600}, {0x28, 1},    {0x2C, 5}};
    EXPECT_EQ(NumbersOf(ChooseColors({}, false).settings), expected);
    // Each preference can be followed to its place: the temperature goes to 0x20, the adjustments
    // go to 0x18 and 0x1C as the bits of a float, the gamma goes to 0x2C and the colour space to
    // 0x44.
    Prefs prefs{.colorTemperature = 3200,
                .adjustment1 = 1.5f,
                .adjustment2 = -2,
                .colorSpace = ColorSpace::DCIP3,
                .gamma = Gamma::BT2100PQ};
    EXPECT_EQ(ColorNumbers(prefs), (Numbers{{0, 72},
                                            {4, 0x30001},
                                            {8, 0x10002},
                                            {0x0C, 2},
                                            {0x18, std::bit_cast<uint32_t>(1.5f)},
                                            {0x1C, std::bit_cast<uint32_t>(-2.f)},
                                            {0x20, 3200},
                                            {0x28, 1},
                                            {0x2C, 0x11120002},
                                            {0x44, 0x10001}}));
    // A version that isn't known discards the preferences as a whole: even the temperature returns
    // from 3200 to 5600.
    prefs.version = 3;
    EXPECT_EQ(ColorNumbers(prefs), expected);
    EXPECT_EQ(NumbersOf(ChooseColors({.data = &prefs, .size = 40}, false).settings), expected);
}

TEST(StageSettings, CodesOfGamutsAndCurves) {
    // Code 4 expects 0, which NumbersOf leaves out; the lookup then adds the missing key with 0,
    // so the comparison still holds. Codes 0 and 5 come out as 2, just as code 1 does.
    for (const auto& [code, expected] :
         Numbers{{1, 2}, {2, 3}, {3, 0x10001}, {4, 0}, {0, 2}, {5, 2}})
        EXPECT_EQ(ColorNumbers({.colorSpace = ColorSpace(code)})[0x44], expected) << code;
    // Codes without a counterpart, such as 0 and 7, give 5, the number used without preferences.
    // 0x11120001 is a result for 0x20001 but isn't accepted as a code itself, so it gives 5 too.
    for (const auto& [code, expected] : Numbers{{0, 5},
                                                {1, 1},
                                                {2, 2},
                                                {3, 3},
                                                {4, 4},
                                                {5, 5},
                                                {6, 6},
                                                {7, 5},
                                                {0x10003, 0x10003},
                                                {0x10004, 0x10004},
                                                {0x20001, 0x11120001},
                                                {0x20002, 0x11120002},
                                                {0x11120001, 5}}) {
        EXPECT_EQ(ColorNumbers({.gamma = Gamma(code)})[0x2C], expected) << code;
        // Floating point changes a single entry: code 2 gives 6 in place of 2.
        EXPECT_EQ(ColorNumbers({.gamma = Gamma(code)}, true)[0x2C], code == 2 ? 6 : expected)
            << code << " in floating point";
    }
}
