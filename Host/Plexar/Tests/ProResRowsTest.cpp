/*
 * Feeds the same random words to the SSE2 and AVX2 forms of the ProRes row functions and expects
 * equal bytes from both. It compares only the forms with each other, for every count from 0 to 39
 * groups.
 */
#include "ProResRows.h"

#include <Processor/InstructionSet.h>

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace Plexar;

// What known samples become stands in EngineConvertTest.
TEST(ProResRows, EveryFormGivesTheSame) {
    // Without AVX2 there is nothing to compare, and calling that form would crash.
    if (Processor::AvailableInstructionSet() != Processor::InstructionSet::AVX2)
        GTEST_SKIP() << "AVX2 may not run here";
    std::mt19937 random(1);
    for (size_t groups = 0; groups < 40; ++groups) {
        SCOPED_TRACE(groups);
        // A group is 12 words of 16 bits, or six pixels of U Y V Y. It becomes 16 bytes of v210 or
        // 48 bytes of floats.
        std::vector<uint8_t> words(24 * groups); // without room to spare, for the sanitizer
        for (uint8_t& byte : words)
            byte = uint8_t(random());
        const auto expectSame = [&](size_t bytes, const auto& convert) {
            std::vector<uint8_t> expected(bytes), converted(bytes);
            convert(kProResRowsSSE2, expected.data());
            convert(kProResRowsAVX2, converted.data());
            EXPECT_EQ(converted, expected);
        };
        expectSame(16 * groups, [&](const ProResRows& rows, uint8_t* packed) {
            rows.toV210(words.data(), ptrdiff_t(groups), packed);
        });
        for (const bool isReversed : {false, true}) {
            const WordLevels levels{isReversed,
                                    {0, 1, 0x8000, 0xFFFF},
                                    {1 / 65535.0f, 0.3f, -2, 1 / 57344.0f},
                                    {0, -0.1f, 1e-4f, 7}};
            expectSame(48 * groups, [&](const ProResRows& rows, uint8_t* floats) {
                // Floats are counted in pairs of pixels, four words each, so a group counts three
                // times here.
                rows.toFloats(words.data(), ptrdiff_t(3 * groups), levels, floats);
            });
        }
    }
}
