/*
 * Checks the row functions that apply the Rec. 709 curve and its inverse, in the SSE2 form and,
 * where the processor has it, the AVX2 form. Two tables drive the loops: one pairs each direction
 * with a reference curve in double precision, the other lists the forms that may run. The tests
 * compare results with the reference, then the forms with each other bit by bit, then look at NaN
 * and infinity. The last one checks which form the library picks for itself.
 */
#include "LightRows.h"

#include <Processor/InstructionSet.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <span>
#include <vector>

using Plexar::LightRows;

namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

double Encode(double light) {
    const double size = std::abs(light);
    return std::copysign(size < 0.018f ? 4.5 * size : 1.099 * std::pow(size, 0.45) - 0.099, light);
}
// Undoes Encode, with the limit at 4.5 * 0.018 = 0.081.
double Decode(double value) {
    const double size = std::abs(value);
    return std::copysign(size < 0.081f ? size / 4.5 : std::pow((size + 0.099) / 1.099, 1 / 0.45),
                         value);
}

// The member change points to a field of LightRows that itself holds a function pointer, so one
// loop can call either direction on any form through (rows.*change)(...).
struct Direction {
    const char* name;
    LightRows::Change* LightRows::*change;
    double (*curve)(double);
};
constexpr Direction kDirections[] = {{"encoding", &LightRows::encodeRec709, Encode},
                                     {"decoding", &LightRows::decodeRec709, Decode}};

struct Form {
    const char* name;
    const LightRows& rows;
};

// SSE2 comes first and is always there. AVX2 joins only if the processor has it, since its
// instructions would otherwise end the test program.
std::vector<Form> ListForms() {
    std::vector<Form> forms{{"SSE2", Plexar::kLightRowsSSE2}};
    if (Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2)
        forms.push_back({"AVX2", Plexar::kLightRowsAVX2});
    return forms;
}

} // namespace

TEST(LightRows, FollowTheCurveOverItsWholeRange) {
    std::vector<float> values;
    // Steps of 0.037 percent give about 160,000 pixels. The top stays at 1e17 because decoding it
    // gives about 5e37, still within a float. The 7 in fourth place must pass unchanged.
    for (float size = 1e-9f; size < 1e17f; size *= 1.00037f)
        values.insert(values.end(), {size, -size, size * 0.9f, 7});
    // The joints of the curve are tried exactly and one float to either side, where a wrong choice
    // of branch would show.
    for (const float edge : {0.0f, 0.018f, 0.081f, 1.0f})
        for (const float to : {-kInfinity, kInfinity})
            values.insert(values.end(), {edge, std::nextafter(edge, to), -edge, 7});
    std::vector<float> changed(values.size());
    for (const auto& [form, rows] : ListForms())
        for (const auto& [direction, change, curve] : kDirections) {
            (rows.*change)(values.data(), int(values.size() / 4), true, changed.data());
            for (size_t i = 0; i < values.size(); ++i) {
                const double expected = i % 4 == 3 ? 7 : curve(values[i]);
                // The error is relative, one millionth, but below 0.1 it becomes a fixed 1e-7 so
                // that results near 0 aren't held to an impossible limit.
                ASSERT_NEAR(changed[i], expected, 1e-6 * std::max(std::abs(expected), 0.1))
                    << form << ' ' << direction << ' ' << values[i];
            }
        }
}

// Pictures don't depend on the processor. Any bits may stand for light.
TEST(LightRows, HaveTheSameBitsInEveryFormAndPlace) {
    std::mt19937 random(7);
    const auto areSame = [](std::span<const float> a, std::span<const float> b) {
        // Bits are compared because == would call 0 and -0 equal and a NaN different from itself.
        return std::memcmp(a.data(), b.data(), a.size_bytes()) == 0;
    };
    // Widths from 0 to 69 cover the empty row, rows shorter than a vector and many remainders
    // after whole vectors.
    for (size_t width = 0; width < 70; ++width)
        for (const auto& [direction, change, curve] : kDirections)
            for (const bool keepsFourth : {true, false}) {
                std::vector<float> row(4 * width + 4); // one pixel more, which stays
                for (float& value : row)
                    value = std::bit_cast<float>(uint32_t(random()));
                std::vector<float> expected = row;
                // The reference is made pixel by pixel with SSE2, so a result can't depend on its
                // place in the row. The extra pixel keeps its random bits, which shows a write
                // past the end.
                for (size_t x = 0; x < width; ++x)
                    (Plexar::kLightRowsSSE2.*change)(&row[4 * x], 1, keepsFourth, &expected[4 * x]);
                for (const auto& [form, rows] : ListForms()) {
                    std::vector<float> changed = row, inPlace = row;
                    (rows.*change)(row.data(), int(width), keepsFourth, changed.data());
                    EXPECT_TRUE(areSame(changed, expected)) << form << direction << width;
                    (rows.*change)(inPlace.data(), int(width), keepsFourth, inPlace.data());
                    EXPECT_TRUE(areSame(inPlace, expected)) << form << direction << width;
                }
            }
}

TEST(LightRows, TurnNoNumberIntoBlackAndInfinityIntoALimit) {
    const float row[4] = {std::numeric_limits<float>::quiet_NaN(), kInfinity, -kInfinity, 0.5f};
    for (const auto& [form, rows] : ListForms())
        for (const auto& [direction, change, curve] : kDirections) {
            float changed[4];
            (rows.*change)(row, 1, false, changed);
            EXPECT_EQ(changed[0], 0) << form << direction;
            // The limit itself is left open: it has to be finite and large, and negative infinity
            // has to give its exact mirror.
            EXPECT_TRUE(changed[1] > 1e7f && std::isfinite(changed[1])) << form << direction;
            EXPECT_EQ(changed[2], -changed[1]) << form << direction;
            // Without keepsFourth the fourth sample is set to 1, whatever it held.
            EXPECT_EQ(changed[3], 1) << form << direction;
        }
}

// What the library itself takes, as ./test --sse2 has it too.
TEST(LightRows, AreTheWidestThatMayRun) {
    const bool isWide = Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2;
    EXPECT_EQ(&Plexar::GetLightRows(), isWide ? &Plexar::kLightRowsAVX2 : &Plexar::kLightRowsSSE2);
}
