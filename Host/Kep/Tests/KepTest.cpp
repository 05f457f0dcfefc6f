#include "Kep/File.h"
#include "Kep/PathUtils.h"

#include <quoncore/filesupport.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

namespace {

using quoncore::filesupport::Dir;

TEST(PathUtils, PartsGiveThePathWithoutItsExtension) {
    struct {
        const char16_t *path, *directory, *file;
    } const cases[] = {
        {u"/films/my.film.mp4", u"/films/", u"my.film"},
        {u"/films.old/film", u"/films.old/", u"film"},
        {u"film.mp4", u"", u"film"},
        {u"/films/.mp4", u"/films/", u".mp4"},
        {u"/films/", u"/films/", u""},
        {u"/a:b\\c.mp4", u"/", u"a:b\\c"},
        {u"", u"", u""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Kep::PathUtils::GetDrivePart(c.path), u"");
        EXPECT_EQ(Kep::PathUtils::GetDirectoryPart(c.path), c.directory);
        EXPECT_EQ(Kep::PathUtils::GetFilePart(c.path), c.file);
    }
}

TEST(File, CountsWhatReachedTheDisk) {
    const auto path = Dir::TempDir().FullPath() / "stream";
    const std::string text(100000, 'x');
    Kep::File file(path);
    ASSERT_TRUE(file.IsOpen());
    EXPECT_EQ(file.Write(text.data(), text.size()), text.size());
    EXPECT_EQ(file.Write(text.data(), 1), 1u);
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(std::filesystem::file_size(path), text.size() + 1);
    EXPECT_EQ(file.Write(text.data(), 1), 0u);
    Dir::RemoveTempDir();

    EXPECT_FALSE(Kep::File("/missing/stream").IsOpen());
    Kep::File full("/dev/full");
    EXPECT_EQ(full.Write(text.data(), text.size()), 0u);
}

} // namespace
