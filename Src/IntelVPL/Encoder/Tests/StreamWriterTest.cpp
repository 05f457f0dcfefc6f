/*
 * Checks that the stream writers put pictures into files unchanged, and how they answer when they
 * can't. Write wraps a text as an encoder's output record and checks what the writer does to that
 * record; Read fetches the file for comparison. The tests cover one writer from Init to Close,
 * failures on opening and writing, and two writers that also write into a common file.
 */
#include "IntelVPL/Encoder/StreamWriter.h"

#include "Wendrix/ConsoleOutput.h"

#include <CodecTest.h>

using namespace Wendrix;

namespace {

// A record whose picture doesn't begin with its memory.
mfxStatus Write(CSmplBitstreamWriter& writer, std::string text) {
    // Taken by value so that four bytes can be put in front. They must not reach the file; a
    // writer that ignored DataOffset would write "junk".
    text.insert(0, "junk");
    mfxBitstream pictures{};
    pictures.Data = reinterpret_cast<mfxU8*>(text.data());
    pictures.MaxLength = mfxU32(text.size());
    pictures.DataOffset = 4;
    pictures.DataLength = mfxU32(text.size() - 4);
    const mfxStatus status = writer.WriteNextFrame(&pictures, true);
    // A written record is left empty, while a failed one keeps its length. For "x" that is 0 after
    // success and 1 after a failure.
    EXPECT_EQ(pictures.DataLength, status == MFX_ERR_NONE ? 0 : text.size() - 4);
    return status;
}

std::string Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::u16string Wide(const std::string& path) {
    return std::filesystem::path(path).u16string();
}

} // namespace

TEST(StreamWriter, WritesAndTellsTheConsoleNowAndThen) {
    std::string console;
    SetConsoleOutput([&](std::string_view text) { console += text; });
    // The file has three bytes beforehand. They are missing from what is read later, so Init
    // starts the file anew.
    const TemporaryFile file(".h264", {1, 2, 3});
    CSmplBitstreamWriter writer;
    ASSERT_EQ(writer.Init(Wide(file.Path())), MFX_ERR_NONE);
    std::string expected;
    // 201 pictures reach the third message at 200 and show that the next picture prints none.
    for (int i = 0; i < 201; ++i) {
        ASSERT_EQ(Write(writer, std::to_string(i)), MFX_ERR_NONE);
        expected += std::to_string(i);
    }
    // The writer is still open when the file is read, so its buffer must go to the disk first.
    EXPECT_EQ(writer.Flush(), MFX_ERR_NONE);
    EXPECT_EQ(Read(file.Path()), expected);
    EXPECT_EQ(console, "Frame number: 1\rFrame number: 100\rFrame number: 200\r");
    EXPECT_EQ(writer.GetFrameCount(), 201u);
    writer.Close();
    // Close sets the count back, and writing afterwards is refused.
    EXPECT_EQ(writer.GetFrameCount(), 0u);
    EXPECT_EQ(Write(writer, "late"), MFX_ERR_NOT_INITIALIZED);
    SetConsoleOutput(nullptr);
}

TEST(StreamWriter, AnswersWhyNothingIsWritten) {
    CSmplBitstreamWriter writer;
    // An empty name and a path that can't be opened have different answers; after both, the writer
    // still counts as not initialized.
    EXPECT_EQ(writer.Init(u""), MFX_ERR_NOT_INITIALIZED);
    EXPECT_EQ(writer.Init(u"/missing folder/stream.h264"), MFX_ERR_NULL_PTR);
    EXPECT_EQ(Write(writer, "x"), MFX_ERR_NOT_INITIALIZED);

    // A small picture waits in the stream's own buffer; a large one goes straight to the disk.
    ASSERT_EQ(writer.Init(u"/dev/full"), MFX_ERR_NONE);
    EXPECT_EQ(Write(writer, "x"), MFX_ERR_NONE);
    EXPECT_EQ(writer.Flush(), MFX_ERR_UNDEFINED_BEHAVIOR);
    // Init on the same writer clears the failure before it, so the next error comes from the large
    // picture alone.
    ASSERT_EQ(writer.Init(u"/dev/full"), MFX_ERR_NONE);
    EXPECT_EQ(Write(writer, std::string(1 << 20, 'x')), MFX_ERR_UNDEFINED_BEHAVIOR);
}

TEST(StreamWriter, TwoViewsCanShareAFile) {
    const TemporaryFile first(".h264", {}), second(".h264", {}), both(".h264", {});
    CSmplBitstreamDuplicateWriter left, right;
    ASSERT_EQ(left.Init(Wide(first.Path())), MFX_ERR_NONE);
    ASSERT_EQ(right.Init(Wide(second.Path())), MFX_ERR_NONE);
    // `left` has its own file but no common one yet, so there is nothing to join.
    EXPECT_EQ(right.JoinDuplicate(&left), MFX_ERR_NOT_INITIALIZED);
    EXPECT_EQ(right.JoinDuplicate(nullptr), MFX_ERR_NULL_PTR);
    // A duplicate writer refuses pictures until it has the common file. The refused "x" isn't in
    // the first file either, as the end of the test shows.
    EXPECT_EQ(Write(left, "x"), MFX_ERR_NOT_INITIALIZED);

    ASSERT_EQ(left.InitDuplicate(Wide(both.Path())), MFX_ERR_NONE);
    ASSERT_EQ(right.JoinDuplicate(&left), MFX_ERR_NONE);
    for (const char* picture : {"1", "2"}) {
        EXPECT_EQ(Write(left, std::string("left") + picture), MFX_ERR_NONE);
        EXPECT_EQ(Write(right, std::string("right") + picture), MFX_ERR_NONE);
    }
    // Closing the writer that opened the common file doesn't close it for the one that joined.
    left.Close();
    EXPECT_EQ(Write(right, "alone"), MFX_ERR_NONE); // the file is still there
    right.Close();
    EXPECT_EQ(Read(first.Path()), "left1left2");
    EXPECT_EQ(Read(second.Path()), "right1right2alone");
    // The common file has the pictures of both in the order of the calls.
    EXPECT_EQ(Read(both.Path()), "left1right1left2right2alone");
}
