/*
 * Checks how FileWriters shares output files between one or two views. Init opens the files and
 * connects the writers, First and Second hand them out, and Flush must come before the files are
 * read, because they are still open. Each view writes a digit of its own, so a file's text tells
 * which views reached it and in which order.
 */
#include "IntelVPL/Encoder/FileWriters.h"

#include <CodecTest.h>
#include <gmock/gmock.h>

using testing::ElementsAreArray;
using Wendrix::CSmplBitstreamWriter;
using Wendrix::IntelVPL::FileWriters;

namespace {

// The text is taken by value because the bitstream wants a pointer to bytes that may be changed. A
// null writer leaves only this helper, and the test goes on.
void Write(CSmplBitstreamWriter* writer, std::string text) {
    mfxBitstream picture{};
    picture.Data = reinterpret_cast<mfxU8*>(text.data());
    picture.DataLength = picture.MaxLength = mfxU32(text.size());
    ASSERT_NE(writer, nullptr);
    EXPECT_EQ(writer->WriteNextFrame(&picture, false), MFX_ERR_NONE);
}

std::string Read(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

TEST(FileWriters, EachViewFindsItsFile) {
    const struct {
        size_t files;
        bool hasFileForEachView;
        // With two files each view has its own. A third file gets both views, "12", and so does a
        // lone file when views are to be separated. Without separation only the first file is
        // written, however many are named.
        std::vector<std::string> contents; // of three files; the first view writes 1, the other 2
    } cases[] = {
        {1, false, {"1", "", ""}}, {3, false, {"1", "", ""}},   {1, true, {"12", "", ""}},
        {2, true, {"1", "2", ""}}, {3, true, {"1", "2", "12"}},
    };
    for (const auto& views : cases) {
        const TemporaryFile files[]{{".1", {}}, {".2", {}}, {".3", {}}};
        std::vector<std::u16string> names;
        for (size_t i = 0; i < views.files; ++i)
            names.push_back(std::filesystem::path(files[i].Path()).u16string());
        FileWriters writers;
        ASSERT_EQ(writers.Init(names, views.hasFileForEachView), MFX_ERR_NONE);
        Write(writers.First(), "1");
        // The second writer is missing exactly when views aren't separated, so callers have to
        // check it before use.
        ASSERT_EQ(writers.Second() != nullptr, views.hasFileForEachView);
        if (writers.Second())
            Write(writers.Second(), "2");
        EXPECT_EQ(writers.Flush(), MFX_ERR_NONE);
        EXPECT_THAT(
            (std::vector{Read(files[0].Path()), Read(files[1].Path()), Read(files[2].Path())}),
            ElementsAreArray(views.contents));
        writers.Close();
        EXPECT_EQ(writers.First(), nullptr);
    }
}

TEST(FileWriters, NeedEveryFile) {
    const TemporaryFile file(".1", {});
    const std::u16string name = std::filesystem::path(file.Path()).u16string();
    const std::u16string missing = u"/missing/folder/film";
    // The missing file is tried at each position, since a writer that opened only the first names
    // would overlook the last. Errors are negative in the SDK, which is why any status below
    // MFX_ERR_NONE will do.
    for (const std::vector<std::u16string>& names :
         {std::vector<std::u16string>{}, {missing}, {name, missing}, {name, name, missing}})
        EXPECT_LT(FileWriters().Init(names, true), MFX_ERR_NONE) << names.size();
}
