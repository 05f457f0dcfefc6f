/*
 * Pins down how small host values are converted and compared: property lists, text encodings,
 * placeholders, JSON text, localized strings and driver version rules. Each test stands alone, but
 * the localizer is fetched through Localizer::Get() rather than made by the test, so a text set
 * there may outlast it.
 */
#include "quoncore/config.h"
#include "quoncore/proplist.h"
#include "quoncore/serialization.h"
#include "quoncore/string.h"
#include "quonsystemcompatibilityreport/SCRVersionRule.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using namespace quoncore;

TEST(HostValuesTest, PropertiesAreNeverTruncated) {
    proplist::PropList list;
    EXPECT_TRUE(list.IsEmpty());
    list.SetValue("depth", uint16_t{10});
    list.SetValue("large", uint32_t{4'000'000'000});
    list.SetValue("negative", int32_t{-1});
    list.SetValue("gamma", 2.5f);
    list.SetValue("flag", true);
    list.SetValue("name", "clip");

    // Neither start value is in the list, so a failed read that wrote to its target would show.
    int32_t number = 77;
    uint16_t small = 88;
    EXPECT_TRUE(list.GetValue("depth", number));
    EXPECT_EQ(number, 10);
    // 4'000'000'000 is above the int32_t maximum of 2'147'483'647; the other keys fail by type or
    // by absence. The number keeps the 10 that was read before.
    for (const char* key : {"large", "gamma", "flag", "name", "absent"})
        EXPECT_FALSE(list.GetValue(key, number)) << key;
    EXPECT_EQ(number, 10);
    // -1 has no uint16_t value, so the read is refused rather than wrapped to 65535.
    EXPECT_FALSE(list.GetValue("negative", small));
    EXPECT_EQ(small, 88);
    bool flag = false;
    EXPECT_FALSE(list.GetValue("depth", flag));
    EXPECT_TRUE(list.GetValue("flag", flag));
    EXPECT_TRUE(flag);
    float gamma = 0;
    EXPECT_TRUE(list.GetValue("gamma", gamma));
    EXPECT_EQ(gamma, 2.5f);
    std::string name;
    const proplist::PropList copy = list;
    EXPECT_TRUE(copy.GetValue("name", name));
    EXPECT_EQ(name, "clip");
}

TEST(HostValuesTest, TextConvertsBothWays) {
    const std::pair<std::string, std::u16string> pairs[] = {
        {"", u""}, {"abc", u"abc"}, {"Grün 漢 \U0001F3AC", u"Grün 漢 \U0001F3AC"}};
    for (const auto& [utf8, utf16] : pairs) {
        EXPECT_EQ(string::UTF8ToUTF16(utf8), utf16);
        EXPECT_EQ(string::UTF16ToUTF8(utf16), utf8);
    }
    // The count of U+FFFD matters: C0 can't begin a character and AF can't stand alone, which
    // makes two, while the three bytes of a surrogate or the four beyond U+10FFFF are replaced as
    // one unit.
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
    // 0xD83C needs a second half but meets 'b', and 0xDC00 has no first half; each becomes one
    // U+FFFD and 'b' survives.
    EXPECT_EQ(string::UTF16ToUTF8(std::u16string{u'a', 0xD83C, u'b', 0xDC00}), "a\uFFFDb\uFFFD");
    EXPECT_EQ(string::AsciiToUTF16("a\xFC"), u"a\uFFFD");
}

TEST(HostValuesTest, ArgumentsAreReplacedInOnePass) {
    // The "@1" that @0 brings in isn't scanned again, or the text would begin "5 of 5". @2 has no
    // argument and vanishes; an @ without a digit stays.
    EXPECT_EQ(string::ReplaceInString(u"@1 of @0, @2@ @x @", {u"@1", u"5"}), u"5 of @1, @ @x @");
}

TEST(HostValuesTest, JSONTextOfValues) {
    EXPECT_EQ(serialization::GetJSONUTF8String(true), "true");
    // Streams take int8_t for a character, so digits are not a matter of course.
    EXPECT_EQ(serialization::GetJSONUTF8String(int8_t{-5}), "-5");
    // A detour through double would round this value, as doubles hold every integer only up to
    // 2^53.
    EXPECT_EQ(serialization::GetJSONUTF8String(std::numeric_limits<uint64_t>::max()),
              "18446744073709551615");
}

TEST(HostValuesTest, LocalizerPrefersTheTextThatWasSet) {
    auto& localizer = config::Localizer::Get();
    // Only the first '=' separates key and default text; the second belongs to the text.
    EXPECT_EQ(localizer.GetString("$$$/Test/Rate=Rate = @0"), u"Rate = @0");
    localizer.SetString("$$$/Test/Rate", u"Débit");
    EXPECT_EQ(localizer.GetString("$$$/Test/Rate=Rate = @0"), u"Débit");
    EXPECT_EQ(localizer.GetString("Enable MKV=on"), u"Enable MKV=on");
}

TEST(HostValuesTest, VersionRuleReadsTheDriversOwnNumber) {
    const quonsystemcompatibilityreport::SCRVersionRule rule{
        .minimum = {0, 0, 5, 7000},
        .maximum = {0, 0, 9, 7000},
        .mask = {0, 0, 65535, 65535},
        .modulus = {0, 0, 10, 65535},
    };
    const std::pair<utility::OSComponentVersion, bool> versions[] = {
        {{32, 0, 15, 7000}, true},   {{32, 0, 16, 12}, true},    {{32, 0, 15, 6094}, false},
        {{31, 0, 19, 7000}, true},   {{31, 0, 19, 7001}, false}, {{0, 0, 4, 9999}, false},
        {{32, 0, 15, 65535}, false}, // reduces to 0
    };
    for (const auto& [version, matches] : versions)
        EXPECT_EQ(rule.Matches(version), matches) << version.build << '.' << version.revision;
}

} // namespace
