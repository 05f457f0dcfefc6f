/*
 * Pins down what the DNxHD functions answer for the known compression ids, for ids that don't
 * exist and for parameters made from pixel formats. The first test runs through kIds, which holds
 * one row of expected answers for each id; the others look at the order of lists, texts, older
 * indices, parameter fields and field types. Two tests change state that the whole process shares,
 * the localizer's texts and the assert sink. They put it back at their end, or tests running after
 * them would see it.
 */
#include "Wendrix/DNxHD.h"

#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <quoncore/utility.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <map>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// The answers expected for one id.
struct Id {
    int id;
    const char16_t* name; // in the resolution list
    const char16_t* quality;
    // Can't be derived from the name: 1270 is 10-bit there and 12-bit here. The DNxHR texts begin
    // with a blank because no size stands before them.
    const char16_t* display;
    // 0 for an id without an entry there, which is still a valid id.
    int index; // in the compression table
    PixelFormat format;
    // Both are -1 for the DNxHR ids, which are not tied to a size.
    int width, height;
    bool isProgressive;
    int signalStandard;
    // The depth code is 1 for 8 bits, 2 for 10 and 3 for 12. The video format is 6 for the 720p
    // ids and 0 for DNxHR.
    unsigned videoFormat, depthCode;
    // The narrower width that is coded, 0 for ids without one. The width above stays that of the
    // full picture: 1258 has 1280 there and 960 here.
    int thinRasterWidth;
    bool isDeep, isRGB;
    unsigned bits;
};

// Row 1244 breaks the pattern. It answers as progressive but has the signal standard and video
// format of the interlaced ids, and without an entry in the compression table its display text is
// just the number.
const Id kIds[] = {
    {1235, u"1080p HQX 10-bit", u"HQX", u"1080p DNxHD HQX 10-bit", 1010, kPixelFormat_v211, 1920,
     1080, true, 2, 5, 2, 0, true, false, 10},
    {1237, u"1080p SQ 8-bit", u"SQ", u"1080p DNxHD SQ 8-bit", 1012, kPixelFormat_uyv7, 1920, 1080,
     true, 2, 5, 1, 0, false, false, 8},
    {1238, u"1080p HQ 8-bit", u"HQ", u"1080p DNxHD HQ 8-bit", 1011, kPixelFormat_uyv7, 1920, 1080,
     true, 2, 5, 1, 0, false, false, 8},
    {1241, u"1080i HQX 10-bit", u"HQX", u"1080i DNxHD HQX 10-bit", 1005, kPixelFormat_v211, 1920,
     1080, false, 1, 4, 2, 0, true, false, 10},
    {1242, u"1080i SQ 8-bit", u"SQ", u"1080i DNxHD SQ 8-bit", 1007, kPixelFormat_uyv7, 1920, 1080,
     false, 1, 4, 1, 0, false, false, 8},
    {1243, u"1080i HQ 8-bit", u"HQ", u"1080i DNxHD HQ 8-bit", 1006, kPixelFormat_uyv7, 1920, 1080,
     false, 1, 4, 1, 0, false, false, 8},
    {1244,
     u"1440x1080i HQ Thin Raster 8-bit",
     u"HQ Thin Raster",
     u"DNxHD compression ID 1244",
     0,
     {},
     1920,
     1080,
     true,
     1,
     4,
     1,
     1440,
     false,
     false,
     8},
    {1250, u"720p HQX 10-bit", u"HQX", u"720p DNxHD HQX 10-bit", 1001, kPixelFormat_v211, 1280, 720,
     true, 2, 6, 2, 0, true, false, 10},
    {1251, u"720p HQ 8-bit", u"HQ", u"720p DNxHD HQ 8-bit", 1002, kPixelFormat_uyv7, 1280, 720,
     true, 2, 6, 1, 0, false, false, 8},
    {1252, u"720p SQ 8-bit", u"SQ", u"720p DNxHD SQ 8-bit", 1003, kPixelFormat_uyv7, 1280, 720,
     true, 2, 6, 1, 0, false, false, 8},
    {1253, u"1080p LB 8-bit", u"LB", u"1080p DNxHD LB 8-bit", 1014, kPixelFormat_uyv7, 1920, 1080,
     true, 2, 5, 1, 0, false, false, 8},
    {1256, u"1080p 444 10-bit", u"RGB 444", u"1080p DNxHD RGB 444 10-bit", 1009, kPixelFormat_RGB1,
     1920, 1080, true, 2, 5, 2, 0, true, true, 10},
    {1258, u"960x720p SQ Thin Raster 8-bit", u"SQ Thin Raster", u"720p DNxHD SQ Thin Raster 8-bit",
     1004, kPixelFormat_uyv7, 1280, 720, true, 2, 6, 1, 960, false, false, 8},
    {1259, u"1440x1080p SQ Thin Raster 8-bit", u"SQ Thin Raster",
     u"1080p DNxHD SQ Thin Raster 8-bit", 1013, kPixelFormat_uyv7, 1920, 1080, true, 2, 5, 1, 1440,
     false, false, 8},
    {1260, u"1440x1080i SQ Thin Raster 8-bit", u"SQ Thin Raster",
     u"1080i DNxHD SQ Thin Raster 8-bit", 1008, kPixelFormat_uyv7, 1920, 1080, false, 1, 4, 1, 1440,
     false, false, 8},
    {1270, u"444 10-bit", u"RGB 444", u" DNxHR RGB 444 12-bit", 1015, kPixelFormat_Bgra, -1, -1,
     true, 2, 0, 3, 0, true, true, 12},
    {1271, u"HQX 10-bit", u"HQX", u" DNxHR HQX 10-bit", 1016, kPixelFormat_v211, -1, -1, true, 2, 0,
     2, 0, true, false, 10},
    {1272, u"HQ 8-bit", u"HQ", u" DNxHR HQ 8-bit", 1017, kPixelFormat_uyv7, -1, -1, true, 2, 0, 1,
     0, false, false, 8},
    {1273, u"SQ 8-bit", u"SQ", u" DNxHR SQ 8-bit", 1018, kPixelFormat_uyv7, -1, -1, true, 2, 0, 1,
     0, false, false, 8},
    {1274, u"LB 8-bit", u"LB", u" DNxHR LB 8-bit", 1019, kPixelFormat_uyv7, -1, -1, true, 2, 0, 1,
     0, false, false, 8},
};

// Takes the parameters as a row of 32-bit numbers. They are copied because a buffer of bytes can't
// be read through an int pointer; a rest of fewer than four bytes would be dropped.
std::vector<int32_t> Fields(const CodecParameters& parameters) {
    std::vector<int32_t> fields(parameters.size() / 4);
    std::memcpy(fields.data(), parameters.data(), 4 * fields.size());
    return fields;
}

} // namespace

TEST(DNxHDCodecParams, EveryIdHasItsProperties) {
    for (const Id& id : kIds) {
        // Names the id in each failure, which the line alone wouldn't tell inside a loop.
        SCOPED_TRACE(id.id);
        EXPECT_TRUE(GetIsValidCompressionID(id.id));
        std::u16string name;
        EXPECT_TRUE(GetCompressionIDName(id.id, name));
        EXPECT_EQ(name, id.name);
        EXPECT_EQ(GetQualityString(id.id), id.quality);
        EXPECT_EQ(MakeDNxHDString(id.id), id.display);
        const DNxHDCompressionInfo* const info = GetCompressionInfoForCompressionID(id.id);
        // Starts with an entry that doesn't belong there, so the size below is right only if the
        // function empties the list first.
        std::vector<const DNxHDCompressionInfo*> infos{nullptr};
        // True even for 1244, whose list stays empty: the answer tells of the id, not of the
        // entries.
        EXPECT_TRUE(GetCompressionInfosForCompressionID(id.id, infos));
        // These two have to stop the test, since the lines below read through the pointer and the
        // list's first element.
        ASSERT_EQ(info != nullptr, id.index != 0);
        ASSERT_EQ(infos.size(), id.index ? 1 : 0);
        if (info) {
            // Pointers are compared, so all the lookups must lead to the same entry and not to
            // equal copies.
            EXPECT_EQ(infos.front(), info);
            EXPECT_EQ(GetCompressionInfoFromIndex(id.index), info);
            EXPECT_EQ(info->index, id.index);
            EXPECT_EQ(info->pixelFormat, id.format);
        }
        EXPECT_EQ(GetWidth(id.id), id.width);
        EXPECT_EQ(GetHeight(id.id), id.height);
        EXPECT_EQ(IsProgressive(id.id), id.isProgressive);
        EXPECT_EQ(GetSignalStandardFromCompressionID(id.id), id.signalStandard);
        EXPECT_EQ(DNxHDFlavorToVideoFormat(id.id), id.videoFormat);
        EXPECT_EQ(DNxHRFlavorToBitDepthCode(id.id), id.depthCode);
        EXPECT_EQ(GetDNxOverrideThinRasterSize(id.id), id.thinRasterWidth);
        EXPECT_EQ(IsDNxHDThinRaster(id.id), id.thinRasterWidth != 0);
        EXPECT_EQ(IsDeepDNxHDFlavor(id.id), id.isDeep);
        EXPECT_EQ(IsRGBFlavor(id.id), id.isRGB);
        EXPECT_EQ(GetVideoBitDepth(id.id), id.bits);
        EXPECT_EQ(IsDNxHR(id.id), id.id >= 1270);
        EXPECT_EQ(IsResolutionIndependant(id.id), id.id >= 1270);
    }
}

TEST(DNxHDCodecParams, ListsKeepTheirOrder) {
    int count = 0;
    const DNxHDCompressionInfo* const infos = GetAllCompressionInfos(count);
    // Stops here on a wrong count, before the loop reads entries that may not exist.
    ASSERT_EQ(count, 19);
    // The indices run from 1001 to 1019 without a gap.
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(infos[i].index, 1001 + i);
    // Sets the count anew; this list has 20 entries, one more than the table, because 1244 is in
    // it.
    const DNxHDResolution* const resolutions = GetCompressionList(count);
    std::vector<int> ids;
    for (int i = 0; i < count; ++i)
        ids.push_back(resolutions[i].compressionID);
    // Not in numerical order: 720p comes first, then 1080i, 1080p, thin raster and DNxHR.
    EXPECT_THAT(ids,
                testing::ElementsAre(1250, 1251, 1252, 1241, 1243, 1242, 1244, 1256, 1235, 1238,
                                     1237, 1253, 1258, 1259, 1260, 1270, 1271, 1272, 1273, 1274));
    // The default text follows the equals sign and is the name that kIds has for 1250.
    EXPECT_STREQ(resolutions[0].localizationKey,
                 "$$$/Talvane/Exporters/DNxHD/"
                 "VideoResolution_DNX_HQX_720p_COMPRESSION_ID=720p HQX 10-bit");
}

TEST(DNxHDCodecParams, IdsThatDoNotExist) {
    // Zero, two gaps between the known ids, the first number after the last id and one farther
    // off.
    for (const int id : {0, 1234, 1236, 1275, 1300}) {
        SCOPED_TRACE(id);
        EXPECT_FALSE(GetIsValidCompressionID(id));
        EXPECT_EQ(GetCompressionInfoForCompressionID(id), nullptr);
        std::vector<const DNxHDCompressionInfo*> infos{nullptr};
        EXPECT_FALSE(GetCompressionInfosForCompressionID(id, infos));
        EXPECT_THAT(infos, testing::IsEmpty());
        // Unknown ids get the answers of a progressive 1080 picture at 8 bits instead of an error,
        // so only the validity check can tell them from real ones.
        EXPECT_EQ(GetWidth(id), 1920);
        EXPECT_EQ(GetHeight(id), 1080);
        EXPECT_TRUE(IsProgressive(id));
        EXPECT_EQ(GetSignalStandardFromCompressionID(id), 2);
        EXPECT_EQ(DNxHDFlavorToVideoFormat(id), 0u);
        EXPECT_EQ(DNxHRFlavorToBitDepthCode(id), 1u);
        EXPECT_EQ(GetPreferredPixelFormat(id, DnxAlphaType::None), kPixelFormat_uyv7);
        EXPECT_EQ(GetQualityString(id), u"Unknown");
        // On failure the name keeps its old text, unlike the list above, which is emptied.
        std::u16string name = u"kept";
        EXPECT_FALSE(GetCompressionIDName(id, name));
        EXPECT_EQ(name, u"kept");
        EXPECT_EQ(GetCompressedFrameSizeFromCompressionID(id, 1920, 1080), 0);
    }
    // The two functions agree on 1270 to 1274 but part beyond them: the first accepts 1300, which
    // is no valid id.
    EXPECT_TRUE(IsDNxHR(1300));
    EXPECT_FALSE(IsResolutionIndependant(1300));
    EXPECT_EQ(MakeDNxHDString(99), u" - invalid compression ID 99");
    EXPECT_EQ(MakeDisplayString(nullptr), u"");
    // The first index after the table's last, 1019.
    EXPECT_EQ(GetCompressionInfoFromIndex(1020), nullptr);
    EXPECT_EQ(GetDefaultCompressionType(), 1250);
}

TEST(DNxHDCodecParams, TextsComeFromTheLocalizer) {
    auto& localizer = quoncore::config::Localizer::Get();
    // '@0' marks the place where the thin raster text takes in the quality: 'schmal (@0)' and
    // 'einfach' become 'schmal (einfach)'.
    const std::map<std::string, std::u16string> texts{
        {"$$$/Talvane/Exporters/DNxHD/QualityString_DNX_SQ", u"einfach"},
        {"$$$/Talvane/Exporters/DNxHD/QualityString_DNX_TR", u"schmal (@0)"},
        {"$$$/Talvane/Exporters/DNxHD/8bit", u", 8 Bit"}};
    for (const auto& [path, text] : texts)
        localizer.SetString(path, text);
    EXPECT_EQ(MakeDNxHDString(1258), u"720p DNxHD schmal (einfach), 8 Bit");
    // The localizer outlives this test, and the display texts in kIds count on these defaults.
    localizer.SetString("$$$/Talvane/Exporters/DNxHD/QualityString_DNX_SQ", u"SQ");
    localizer.SetString("$$$/Talvane/Exporters/DNxHD/QualityString_DNX_TR", u"@0 Thin Raster");
    localizer.SetString("$$$/Talvane/Exporters/DNxHD/8bit", u" 8-bit");
}

TEST(DNxHDCodecParams, OlderResolutionsFindTheirIndex) {
    // The entry at i belongs to the older index i + 1. Many older indices lead to one of today's:
    // the first 20 are five rounds of 1001 to 1004, so the older index 21 is the first to give
    // 1005.
    constexpr int kIndices[64] = {1001, 1002, 1003, 1004, 1001, 1002, 1003, 1004, 1001, 1002, 1003,
                                  1004, 1001, 1002, 1003, 1004, 1001, 1002, 1003, 1004, 1005, 1006,
                                  1007, 1008, 1005, 1006, 1007, 1008, 1009, 1010, 1011, 1012, 1013,
                                  1014, 1009, 1010, 1011, 1012, 1013, 1014, 1009, 1010, 1011, 1012,
                                  1013, 1014, 1009, 1010, 1011, 1012, 1013, 1014, 1010, 1011, 1012,
                                  1013, 1010, 1011, 1012, 1013, 1010, 1011, 1012, 1013};
    int reports = 0;
    // Takes over failed assertions to count them. Line and expression are compared too, so an
    // assertion reported from another line fails the test.
    quoncore::debug::SetAssertSink(
        [&](const char*, int line, const char*, const char* expression, std::string_view) {
            EXPECT_EQ(line, 1030);
            EXPECT_STREQ(expression, "found");
            ++reports;
        });
    for (int i = 0; i < 64; ++i)
        EXPECT_EQ(RemapLegacyIndexToCurrentIndex(i + 1), kIndices[i]) << i + 1;
    // Each of the 64 known indices has to be found without a report.
    EXPECT_EQ(reports, 0);
    // Numbers on both sides of the valid range fall back to 1010, with one report each.
    for (const int unknown : {INT32_MIN, 0, 65})
        EXPECT_EQ(RemapLegacyIndexToCurrentIndex(unknown), 1010);
    EXPECT_EQ(reports, 3);
    // The sink refers to the local counter, so it has to go before the counter does.
    quoncore::debug::SetAssertSink({});
}

TEST(DNxHDCodecParams, ParametersDescribeTheSource) {
    // Expected when 0 threads are asked for; other counts are passed on as they are.
    const int half = int(quoncore::utility::CPUCount() / 2);
    // The last three fields are the id, the threads and the alpha: 0 for none, 1 straight, 2
    // premultiplied, 3 filler. The alpha asked for isn't the whole story: 'RGB1' gets 0 although
    // straight is requested, and filler changes the first two fields of 'vUYa' from 4 and 0x40000
    // to 1024 and 2.
    const struct {
        PixelFormat format;
        int id, threads;
        DnxAlphaType alpha;
        std::vector<int32_t> fields;
    } cases[] = {
        {kPixelFormat_bgra, 1238, 0, DnxAlphaType::None, {1, 8, 2, 1238, half, 0}},
        {kPixelFormat_argb, 1243, 3, DnxAlphaType::None, {1, 4, 1, 1243, 3, 0}},
        {kPixelFormat_RGB1, 1256, 1, DnxAlphaType::Straight, {4, 8, 2, 1256, 1, 0}},
        {kPixelFormat_vUYa, 1235, 1, DnxAlphaType::Straight, {4, 0x40000, 2, 1235, 1, 1}},
        {kPixelFormat_vUYa, 1235, 1, DnxAlphaType::Filler, {1024, 2, 2, 1235, 1, 3}},
        {kPixelFormat_vup7, 1272, 1, DnxAlphaType::Premultiplied, {1, 0x40000, 2, 1272, 1, 2}},
        {kPixelFormat_Vuya, 1272, 1, DnxAlphaType::None, {4, 0x40000, 2, 1272, 1, 0}},
        // Code and properties have to match.
        {{kPixelFormat_bgra.code, 0x80320}, 1238, 1, DnxAlphaType::None, {0, 0, 2, 1238, 1, 0}},
        {kPixelFormat_GPU32f, 1238, 1, DnxAlphaType::None, {0, 0, 2, 1238, 1, 0}},
    };
    // Whole lists are compared, so a field too many or too few fails as well.
    for (const auto& c : cases)
        EXPECT_EQ(Fields(MakeDNxHDCodecParams(c.format, c.id, c.threads, c.alpha)), c.fields)
            << c.id << " " << c.format;
}

TEST(DNxHDCodecParams, FieldsAndConsistency) {
    struct Answer {
        char fieldType;
        bool first, second;
        bool operator==(const Answer&) const = default;
    };
    // The field type starts as 9, which no case expects, so it must be written each time. The two
    // flags start with a value of the caller's choice.
    const auto ask = [](int id, bool flag, uint8_t code, bool initial) {
        Answer answer{9, initial, initial};
        GetFieldTypeAndConsistencyInfo(id, flag, code, answer.fieldType, answer.first,
                                       answer.second);
        return answer;
    };
    // Both starting values are needed to tell a flag that is written from one left alone: where a
    // case expects the initial value, the function must not touch it.
    for (const bool initial : {false, true}) {
        EXPECT_EQ(ask(1243, true, 0, initial), (Answer{1, initial, initial}));
        EXPECT_EQ(ask(1243, true, 3, initial), (Answer{1, true, initial}));
        // 1244 has the field type of the interlaced ids, although IsProgressive says true for it.
        EXPECT_EQ(ask(1244, false, 0, initial), (Answer{1, true, false}));
        EXPECT_EQ(ask(1235, false, 3, initial), (Answer{0, initial, initial}));
        // With the flag set, a progressive id gets both answers as true; without it, in the case
        // above, neither is touched.
        EXPECT_EQ(ask(1235, true, 0, initial), (Answer{0, true, true}));
    }
    // Fractions are cut off toward zero: rounding to the nearest would give 220 here, and rounding
    // down would give -1 for -0.5.
    EXPECT_EQ(RoundBitrateToMatchDNxHDResolution(219.9), 219);
    EXPECT_EQ(RoundBitrateToMatchDNxHDResolution(-0.5), 0);
}
