/*
 * Checks the session file that the helper writes beside a stream, and the transport stream it
 * makes of finished video and audio files. For a session, units are written to the stream that
 * StartVideoPassForSession returns, which passes the bytes on and notes each unit.
 * EndVideoPassForSession keeps or drops the notes, and FinishSessionFile writes them down. The
 * last test needs the ffmpeg and ffprobe tools, to make its input and to count the frames of the
 * result.
 */
#include "Vintrel/MainConceptEncoderHelper.h"

#include <quoncore/filesupport.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

struct MainConceptEncoderHelperTest : testing::Test {
    ~MainConceptEncoderHelperTest() override { quoncore::filesupport::Dir::RemoveTempDir(); }

    std::string ReadSession() const {
        // The output's name with .session added. A missing file reads as an empty string.
        std::ifstream file(folder / "film.m2t.session");
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void RunFFmpeg(const std::string& arguments) const {
        // ffmpeg prints nothing to standard output here, so the echo gives a successful run
        // something to show.
        ReadToolOutput("cd " + folder.string() + " && ffmpeg -v error " + arguments + " && echo");
    }

    // Has to stay before output, whose initializer uses it.
    const std::filesystem::path folder = quoncore::filesupport::Dir::TempDir().FullPath();
    const std::u16string output = (folder / "film.m2t").u16string();
    MainConceptEncoderHelper helper;
};

constexpr int32_t kContainer_TS = 0x54532020;

void WriteUnit(bufstream& stream, const std::string& bytes, int64_t time) {
    EXPECT_TRUE(stream.copy(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
    const access_unit_info unit{.time = time, .size = uint32_t(bytes.size())};
    EXPECT_EQ(stream.auxinfo(kAuxAccessUnit, &unit, sizeof(unit)), 0);
}

TEST_F(MainConceptEncoderHelperTest, TheSessionFileTellsWhatTheStreamHolds) {
    helper.AddSessionFileMeta(u"Sommer\n2020", u"", u"für Anna", 1);
    const std::u16string video = (folder / "film.m4v").u16string();
    bufstream* const file = MainConceptSDK::OpenFileWriter(video, 0x10000);
    bufstream* const noted = helper.StartVideoPassForSession(video, file, true);
    ASSERT_TRUE(noted);
    WriteUnit(*noted, "first", 2160000);
    WriteUnit(*noted, "the second", 0);
    helper.EndVideoPassForSession(false);
    EXPECT_EQ(file->done(false), 0);
    file->free();
    EXPECT_EQ(std::filesystem::file_size(video), 15u);

    EXPECT_TRUE(helper.FinishSessionFile(kContainer_TS, output, false));
    // The line break in the text became a space, and the empty text left no line. The units have 5
    // + 10 = 15 bytes, 10 at most. The times are the least and the greatest, not those written
    // first and last: 2160000 came before 0.
    EXPECT_EQ(ReadSession(), "stream=film.m2t\ncontainer=TS\ntext=Sommer 2020\ntext=für Anna\n"
                             "accessUnits=2\nbytes=15\nlargestUnit=10\nfirstTime=0\n"
                             "lastTime=2160000\n");
    EXPECT_FALSE(helper.FinishSessionFile(kContainer_TS, u"/missing/film.m2t", false));
}

TEST_F(MainConceptEncoderHelperTest, AnAbortedPassLeavesNoNotes) {
    bufstream* const sink = MainConceptSDK::NewMemorySink(100);
    WriteUnit(*helper.StartVideoPassForSession({}, sink, true), "half", 0);
    // An aborted pass drops its notes, so the session file has no lines about units.
    helper.EndVideoPassForSession(true);
    sink->free();
    EXPECT_TRUE(helper.FinishSessionFile(kContainer_TS, output, false));
    EXPECT_EQ(ReadSession(), "stream=film.m2t\ncontainer=TS\n");
}

TEST_F(MainConceptEncoderHelperTest, MakesATransportStreamOfFinishedStreams) {
    RunFFmpeg("-f lavfi -i testsrc=r=25:d=1:s=320x240 -pix_fmt yuv420p -c:v libx264 film.h264");
    RunFFmpeg("-f lavfi -i sine=r=48000:d=1 -c:a mp2 film.mp2");
    const std::u16string video = (folder / "film.h264").u16string();
    const std::u16string audio = (folder / "film.mp2").u16string();
    mc_video_format format{};
    format.frameRateNumerator = 25;
    format.frameRateDenominator = 1;
    constexpr int32_t kStream_H264 = 10;
    const mp4mux_stream_settings stream{.type = kStream_H264, .video = &format};
    mp2muxer_set_struct settings{};
    mp2MuxDefaults(&settings, 5);

    ASSERT_EQ(helper.DoMPEG2Mux(video, stream, audio, settings, output, true), 0);
    const auto probed = ReadToolOutput("ffprobe -v error -count_frames -show_entries "
                                       "stream=codec_name,nb_read_frames -of csv=p=0 " +
                                       (folder / "film.m2t").string());
    const std::string streams(probed.begin(), probed.end());
    EXPECT_NE(streams.find("h264,25"), streams.npos) << streams;
    // 48000 samples in frames of 1152 make 41 full ones and a rest, so only the first digit is
    // compared.
    EXPECT_NE(streams.find("mp2,4"), streams.npos) << streams;

    const std::u16string missing = (folder / "missing").u16string();
    EXPECT_NE(helper.DoMPEG2Mux(missing, stream, audio, settings, output, true), 0);
    EXPECT_NE(helper.DoMPEG2Mux(video, stream, missing, settings, output, true), 0);
    // /dev/full can be opened but refuses every write for want of room.
    EXPECT_NE(helper.DoMPEG2Mux(video, stream, audio, settings, u"/dev/full", true), 0);
    // With false at the end the audio isn't needed, so its missing file does no harm.
    EXPECT_EQ(helper.DoMPEG2Mux(video, stream, missing, settings, output, false), 0);
}

} // namespace
