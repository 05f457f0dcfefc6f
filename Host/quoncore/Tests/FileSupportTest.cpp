#include "quoncore/filesupport.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

namespace {

namespace fs = std::filesystem;
using quoncore::filesupport::Dir;
using quoncore::filesupport::File;
using quoncore::filesupport::SafeSave;
using quoncore::utility::FileUtils::UniqueFileName;

class FileSupport : public testing::Test {
protected:
    FileSupport() { fs::create_directory(folder); }
    ~FileSupport() override { Dir::RemoveTempDir(); }

    static void Write(const fs::path& path, const std::string& text) {
        std::ofstream(path, std::ios::app) << text;
    }
    static std::string Read(const fs::path& path) {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    size_t CountFiles() const {
        return size_t(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
    }

    const fs::path folder = Dir::TempDir().FullPath() / "saved";
};

TEST_F(FileSupport, TheTemporaryFolderIsPrivate) {
    EXPECT_EQ(fs::status(Dir::TempDir().FullPath()).permissions(), fs::perms::owner_all);
}

TEST_F(FileSupport, SafeSaveReplacesTheDestinationOnlyOnCommit) {
    const fs::path movie = folder / "movie.m4v";
    Write(movie, "old");
    {
        SafeSave dropped(movie);
        Write(dropped.GetTempFile().FullPath(), "half");
    }
    EXPECT_EQ(Read(movie), "old");

    SafeSave save(movie);
    const fs::path temporary = save.GetTempFile().FullPath();
    EXPECT_EQ(save.GetTempFile().FullPath(), temporary);
    EXPECT_EQ(temporary.parent_path(), folder);
    Write(temporary, "new");
    EXPECT_EQ(Read(movie), "old");
    save.Commit();
    EXPECT_EQ(Read(movie), "new");
    EXPECT_THROW(save.Commit(), fs::filesystem_error); // there is nothing new
    EXPECT_EQ(Read(movie), "new");
    EXPECT_EQ(CountFiles(), 1u);

    const fs::path ordinary = folder / "ordinary";
    Write(ordinary, "");
    EXPECT_EQ(fs::status(movie).permissions(), fs::status(ordinary).permissions());
}

TEST_F(FileSupport, SafeSaveTakesNamesOfEveryLength) {
    std::string longest = "x"; // characters of two bytes from odd places on
    while (longest.size() + sizeof(".m4v") < 255)
        longest += "\u00E4";
    for (const std::string& name : {longest + ".m4v", "m4v." + longest}) {
        SafeSave first(folder / name), second(folder / name);
        EXPECT_FALSE(first.GetTempFile().FullPath().u16string().empty()); // throws for halves
        second.GetTempFile();
        second.Commit();
        EXPECT_TRUE(fs::exists(folder / name));
    }
}

TEST_F(FileSupport, AFailedCommitLeavesTheDestinationAsItIs) {
    const fs::path destination = folder / "folder.m4v";
    fs::create_directory(destination);
    Write(destination / "inside", "old");
    {
        SafeSave save(destination);
        Write(save.GetTempFile().FullPath(), "new");
        EXPECT_THROW(save.Commit(), fs::filesystem_error);
    }
    EXPECT_EQ(Read(destination / "inside"), "old");
    EXPECT_EQ(CountFiles(), 1u);
    EXPECT_THROW(SafeSave(folder / "missing" / "movie.m4v").GetTempFile(), fs::filesystem_error);
}

TEST_F(FileSupport, APlantedLinkIsNotFollowed) {
    const fs::path victim = folder / "victim";
    Write(victim, "precious");
    fs::path expected;
    {
        SafeSave save(folder / "movie.m4v");
        expected = save.GetTempFile().FullPath();
    }
    fs::create_symlink(victim, expected);
    fs::create_symlink(folder / "not there yet", folder / "dangling.tmp");
    SafeSave save(folder / "movie.m4v");
    Write(save.GetTempFile().FullPath(), "stream");
    const File dangling(Dir(folder), "dangling.tmp");
    Write(UniqueFileName(dangling.FullPath(), true), "stream");
    EXPECT_EQ(Read(victim), "precious");
    EXPECT_FALSE(fs::exists(folder / "not there yet"));
}

TEST_F(FileSupport, UniqueNamesKeepTheExtension) {
    const fs::path path = folder / "temphwdstfile.tmp";
    EXPECT_EQ(UniqueFileName(path, false), path);
    EXPECT_FALSE(fs::exists(path));
    EXPECT_EQ(UniqueFileName(path, true), path);
    const fs::path second = UniqueFileName(path, true);
    EXPECT_NE(second, path);
    EXPECT_EQ(second.extension(), ".tmp");
    EXPECT_TRUE(fs::is_empty(second));
}

TEST_F(FileSupport, RemovesFilesButNoFolders) {
    using namespace quoncore::utility::FileUtils;
    Write(folder / "film.mp4", "");
    EXPECT_TRUE(RemoveFile(folder / "film.mp4"));
    EXPECT_FALSE(RemoveFile(folder / "film.mp4"));
    EXPECT_EQ(GetPathDirectory(folder / "film.mp4"), folder);
    EXPECT_EQ(GetPathDirectory("film.mp4"), "");
    EXPECT_FALSE(RemoveFile(folder));
    EXPECT_TRUE(fs::exists(folder));
}

} // namespace
