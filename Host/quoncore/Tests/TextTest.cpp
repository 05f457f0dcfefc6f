#include "quoncore/config.h"
#include "quoncore/serialization.h"
#include "quoncore/string.h"
#include "quoncore/utility.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using namespace quoncore;

TEST(Text, ConvertsBothWays) {
    const std::pair<std::string, std::u16string> pairs[] = {
        {"", u""}, {"abc", u"abc"}, {"Grün 漢 \U0001F3AC", u"Grün 漢 \U0001F3AC"}};
    for (const auto& [utf8, utf16] : pairs) {
        EXPECT_EQ(string::UTF8ToUTF16(utf8), utf16);
        EXPECT_EQ(string::UTF16ToUTF8(utf16), utf8);
    }
    const std::pair<std::string, std::u16string> illFormed[] = {
        {"\xC0\xAF", u"\uFFFD\uFFFD"},   // overlong
        {"\xED\xA0\x80", u"\uFFFD"},     // surrogate
        {"a\xE6\xBC", u"a\uFFFD"},       // cut off
        {"\xE6\x41", u"\uFFFDA"},        // broken by the next character
        {"\xF4\x90\x80\x80", u"\uFFFD"}, // beyond the last character
        {"\xFF!", u"\uFFFD!"},
    };
    for (const auto& [utf8, utf16] : illFormed)
        EXPECT_EQ(string::UTF8ToUTF16(utf8), utf16);
    EXPECT_EQ(string::UTF16ToUTF8(std::u16string{u'a', 0xD83C, u'b', 0xDC00}), "a\uFFFDb\uFFFD");
    EXPECT_EQ(string::AsciiToUTF16("a\xFC"), u"a\uFFFD");
}

TEST(Text, ReplacesArgumentsInOnePass) {
    EXPECT_EQ(string::ReplaceInString(u"@1 of @0, @2@ @x @", {u"@1", u"5"}), u"5 of @1, @ @x @");
}

TEST(Text, WritesNumbersWithAPoint) {
    EXPECT_EQ(utility::ConvertFloatToBufferT(0, 17), "0");
    EXPECT_EQ(utility::ConvertFloatToBufferT(-1234.5678, 6), "-1234.57");
    EXPECT_EQ(utility::ConvertFloatToBufferT(0.1, 17), "0.10000000000000001");
    EXPECT_EQ(utility::ConvertFloatToBufferT(-std::numeric_limits<double>::denorm_min(), 99),
              "-4.9406564584124654e-324");
}

TEST(Text, WritesValuesAsJSON) {
    EXPECT_EQ(serialization::GetJSONUTF8String(true), "true");
    EXPECT_EQ(serialization::GetJSONUTF8String(int8_t{-5}), "-5");
    EXPECT_EQ(serialization::GetJSONUTF8String(std::numeric_limits<uint64_t>::max()),
              "18446744073709551615");
}

TEST(Localizer, PrefersTheTextThatWasSet) {
    auto& localizer = config::Localizer::Get();
    EXPECT_EQ(localizer.GetString("$$$/Test/Rate=Rate = @0"), u"Rate = @0");
    localizer.SetString("$$$/Test/Rate", u"Débit");
    EXPECT_EQ(localizer.GetString("$$$/Test/Rate=Rate = @0"), u"Débit");
    EXPECT_EQ(localizer.GetString("Enable MKV=on"), u"Enable MKV=on");
}

} // namespace
