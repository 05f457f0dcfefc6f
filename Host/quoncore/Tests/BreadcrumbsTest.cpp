/*
 * Tests the strings, the typed dictionary and the bounded trail that breadcrumbs are made of. The
 * trail is shared state, so the test that fills it clears it before and after.
 */
#include "quoncore/breadcrumbs.h"

#include <gtest/gtest.h>

#include <unordered_set>

namespace {

using namespace quoncore::debug::drenna;
using quoncore::utility::Dictionary;
using quoncore::utility::ImmutableString;

TEST(ImmutableString, ComparesTextsNotPlaces) {
    const ImmutableString size("Size");
    const ImmutableString copy = size;
    // A copy shares the characters, hence the equal pointers; a string built separately is equal
    // by its text alone.
    EXPECT_EQ(copy.CStr(), size.CStr());
    EXPECT_EQ(size, ImmutableString(std::string("Size")));
    EXPECT_NE(size, "Result");
    EXPECT_LT(ImmutableString("Result"), size);
    EXPECT_EQ(ImmutableString(), "");
    EXPECT_STREQ(ImmutableString().CStr(), "");
    // Hashing must go by the text too: size and "Size" are one element, "" and the default string
    // the other.
    const std::unordered_set<ImmutableString> texts{size, "Size", "", {}};
    EXPECT_EQ(texts.size(), 2u);
}

TEST(Dictionary, KeepsTheTypeOfEachValue) {
    Dictionary dictionary;
    dictionary.SetValue("Result", -1);
    // More than a signed 32-bit integer can hold, so a detour through one would show.
    dictionary.SetValue("Size", uint32_t(4'000'000'000));
    dictionary.SetValue("Gamma", 2.5f);
    dictionary.SetValue("Key", true);
    dictionary.SetValue("Codec", 4);
    dictionary.SetValue("Codec", "H.264"); // replaces
    // Integers are widened to 64 bits but keep their signedness, and the float becomes a double.
    // 2.5 is exact in both, so it compares equal.
    const std::map<ImmutableString, Dictionary::Value> expected{
        {"Result", int64_t(-1)},
        {"Size", uint64_t(4'000'000'000)},
        {"Gamma", 2.5},
        {"Key", true},
        {"Codec", ImmutableString("H.264")}};
    EXPECT_EQ(dictionary.Values(), expected);
}

TEST(Breadcrumbs, TheLastOnesStay) {
    ClearTrail();
    // Of 100 left and 64 kept, the first 36 are gone: the oldest one remaining has number 36, the
    // newest 99.
    constexpr int kLeft = 100, kKept = 64;
    for (int i = 0; i < kLeft; ++i) {
        Dictionary values;
        values.SetValue(kCheckpointLevel, kCheckpointLevel_Debug);
        values.SetValue("Number", i);
        LeaveTrail(std::move(values), {});
    }
    const std::vector<Breadcrumb> trail = GetTrail();
    ASSERT_EQ(trail.size(), size_t(kKept));
    EXPECT_EQ(trail.front().values.Values().at("Number"),
              Dictionary::Value(int64_t(kLeft - kKept)));
    EXPECT_EQ(trail.back().values.Values().at("Number"), Dictionary::Value(int64_t(kLeft - 1)));
    EXPECT_EQ(trail.back().values.Values().at(kCheckpointLevel),
              Dictionary::Value(ImmutableString("Debug")));
    ClearTrail();
    EXPECT_TRUE(GetTrail().empty());
}

} // namespace
