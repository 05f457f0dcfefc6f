/*
 * Builds small movies from strings, runs the fixer on them in a temporary folder, and compares the
 * file afterwards byte by byte. MakeMovie takes the type of its tables, so the same movie made
 * with "free" is the expected result for "sdtp".
 */
#include "Brolly/Brolly.h"

#include <quoncore/filesupport.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace {

// Highest byte first, as boxes store it: Number(300, 4) is 00 00 01 2C.
std::string Number(uint64_t value, int bytes) {
    std::string text;
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
        text += char(value >> shift);
    return text;
}

std::string Box(const std::string& type, const std::string& content) {
    return Number(8 + content.size(), 4) + type + content;
}
// A size of 1 says that the real one follows the type in eight bytes, which makes the header 16
// bytes long.
std::string LongBox(const std::string& type, const std::string& content) {
    return Number(1, 4) + type + Number(16 + content.size(), 8) + content;
}
// A size of 0 lets the box reach to the end of what surrounds it.
std::string LastBox(const std::string& type, const std::string& content) {
    return Number(0, 4) + type + content;
}

// With a table of each kind of road to it, and data that only looks like one.
std::string MakeMovie(const std::string& type) {
    const std::string table = Box(type, "1234");
    // The "sdtp" in 'stsd' and the box within 'mdat' below are mere data and have to survive. The
    // four zeros that end 'moov' are too short for a header and must not count as damage.
    const std::string sampleTable = Box("stsd", "sdtp") + table + LongBox("stsz", "12345678");
    const std::string track =
        Box("trak", Box("mdia", Box("mdhd", "") + Box("minf", Box("stbl", sampleTable))));
    return Box("ftyp", "mp42") + LongBox("mdat", Box("sdtp", "picture")) +
           Box("moov", track + track + std::string(4, '\0')) +
           LastBox("moof", Box("traf", LongBox(type, "12")));
}

struct MovieFixerTest : testing::Test {
    ~MovieFixerTest() override { quoncore::filesupport::Dir::RemoveTempDir(); }

    int32_t Redact(const std::string& movie) {
        // The stream is a temporary, so the file is flushed and closed before the fixer opens it.
        std::ofstream(path, std::ios::binary) << movie;
        return QT::MakeFixer()->RedactSdtpTable(path.u16string());
    }
    std::string Read() const {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    const std::filesystem::path path =
        quoncore::filesupport::Dir::TempDir().FullPath() / "film.mp4";
};

TEST_F(MovieFixerTest, TablesBecomeFreeSpaceAndNothingElseChanges) {
    EXPECT_EQ(Redact(MakeMovie("sdtp")), 0);
    EXPECT_EQ(Read(), MakeMovie("free"));
    EXPECT_EQ(Redact(MakeMovie("stts")), 0) << "without such a table";
}

TEST_F(MovieFixerTest, WhatIsNoWholeMovieStaysAsItIs) {
    const std::string movie = MakeMovie("sdtp");
    const size_t tail = movie.find("moov") + 100; // in a track
    // Every 'trak' here reaches to the end and so contains all that follow: 100,000 levels, which
    // would exhaust the stack without a limit on depth. It is refused because it has no 'moov'.
    std::string endless = Box("ftyp", "mp42");
    for (int i = 0; i < 100000; ++i)
        endless += LastBox("trak", "");
    // Among these are a box of size 4, smaller than its own header, and one that announces a long
    // size but ends before it.
    for (const std::string& damaged :
         {std::string(), std::string("no movie at all"), Box("ftyp", "mp42") + Box("mdat", "sdtp"),
          movie.substr(0, tail), Box("moov", Number(4, 4) + "trak" + Box("sdtp", "")),
          Box("moov", Number(1, 4) + "trak"), endless}) {
        EXPECT_LT(Redact(damaged), 0);
        EXPECT_EQ(Read(), damaged);
    }
    EXPECT_LT(QT::MakeFixer()->RedactSdtpTable(u"/missing/film.mp4"), 0);
    EXPECT_LT(QT::MakeFixer()->RedactSdtpTable(u"/"), 0);
    // Half of a surrogate pair, which can't be converted into a file name.
    EXPECT_LT(QT::MakeFixer()->RedactSdtpTable(std::u16string(1, char16_t(0xD800))), 0);
}

} // namespace
