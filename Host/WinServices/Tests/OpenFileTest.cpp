/*
 * Opens real files in a temporary folder and checks that names reach the disk unchanged, that
 * appending keeps earlier text, and that errno gives the reason for a failure. The fixture's
 * destructor removes the folder after each test.
 */
#include "WinServices/OpenFile.h"

#include <quoncore/filesupport.h>

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace {

namespace fs = std::filesystem;
using quoncore::filesupport::Dir;
using WinServices::OpenFile;

class OpenFileTest : public testing::Test {
protected:
    ~OpenFileTest() override { Dir::RemoveTempDir(); }

    const std::u16string folder = Dir::TempDir().FullPath().u16string() + u'/';
};

TEST_F(OpenFileTest, AppendsToAFileOfAnyName) {
    const std::u16string path = folder + u"Grün 漢 \U0001F3AC.m4v";
    for (const char* text : {"first", " second"}) {
        // Closed at the end of each round, so "first" is flushed before the second opening appends
        // to it.
        const WinServices::FileOwner file = OpenFile(path, "abS");
        ASSERT_TRUE(file);
        std::fputs(text, file.get());
    }
    std::ifstream file{fs::path(path)};
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "first second");
}

TEST_F(OpenFileTest, TellsWhyItCannotOpen) {
    struct Case {
        std::u16string path;
        int error;
    };
    const Case kCases[] = {
        {u"", ENOENT},
        {folder + u"missing/movie.m4v", ENOENT},
        {folder, EISDIR},
        {folder + u"movie.m4v" + u'\0' + u".txt", EINVAL},
        {folder + char16_t(0xD83C) + u".m4v", EINVAL}, // half a character
    };
    for (const auto& [path, error] : kCases) {
        // An error left by the previous case must not pass for this one.
        errno = 0;
        EXPECT_FALSE(OpenFile(path, "abS"));
        EXPECT_EQ(errno, error) << fs::path(path);
    }
    // A name cut off at its zero, for one, would have left "movie.m4v" here.
    EXPECT_TRUE(fs::is_empty(folder));
}

} // namespace
