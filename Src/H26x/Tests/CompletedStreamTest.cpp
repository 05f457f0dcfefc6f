// Streams whose encoder was silent, before and after. FFmpeg writes and reads them.
#include "H26x/CompletedStream.h"

#include "ExportTest.h"
#include "H26x/StreamHeaders.h"
#include "HEVCHeaders/BitstreamWriter.h"

#include <algorithm>

using namespace Wendrix;
using H26x::CompletedStream;

namespace {

const mc_color_description kHDR{.primaries = 9,
                                .transfer = 16,
                                .matrix = 9,
                                .mastering = {.green = {13250, 34500},
                                              .blue = {7500, 3000},
                                              .red = {34000, 16000},
                                              .white = {15635, 16450},
                                              .maximumLuminance = 10000000,
                                              .minimumLuminance = 1, // zeros like a start code's
                                              .maximumContentLight = 900,
                                              .maximumPictureAverage = 400},
                                .masteringIsSet = 1};

Bytes ReadAll(bufstream& stream, uint32_t size) {
    Bytes all, piece(size);
    while (const uint32_t count = stream.read(piece.data(), size))
        all.insert(all.end(), piece.begin(), piece.begin() + count);
    return all;
}

Bytes Complete(const Bytes& silent, mp4mux_stream_type type) {
    const TemporaryFile file(".stream", silent);
    const mc_video_format format{.color = kHDR};
    const auto path = std::filesystem::path(file.Path()).u16string();
    CompletedStream stream(H26x::BufstreamPtr(MainConceptSDK::OpenFileReader(path, 1 << 16)),
                           {.type = type, .video = &format});
    const Bytes completed = ReadAll(stream, 1 << 20);
    EXPECT_TRUE(stream.seek(0));
    EXPECT_EQ(ReadAll(stream, 1001), completed);
    return completed;
}

Bytes Encode(const std::string& pixelFormat, const std::string& encoder) {
    return RunTool("ffmpeg -v error -f lavfi -i "
                   "testsrc2=s=320x176:r=25:d=0.96,noise=alls=99:allf=t -pix_fmt " +
                   pixelFormat + " -c:v " + encoder + " -");
}

constexpr uint8_t kStartCode[] = {0, 0, 1}, kSequenceSet[] = {0, 0, 1, 0x67};

template<size_t Size>
ptrdiff_t Find(const Bytes& stream, const uint8_t (&unit)[Size], ptrdiff_t from = 0) {
    return std::search(stream.begin() + from, stream.end(), std::begin(unit), std::end(unit)) -
           stream.begin();
}

void ExpectNamedColors(const Bytes& silent, const std::string& pixelFormat) {
    const Bytes completed = Complete(silent, kStreamH264);
    const TemporaryFile from(".h264", silent), to(".h264", completed);
    auto before = Probe(from.Path(), "v:0"), after = Probe(to.Path(), "v:0");
    EXPECT_EQ(after["color_primaries"], "bt2020");
    EXPECT_EQ(after["color_transfer"], "smpte2084");
    EXPECT_EQ(after["color_space"], "bt2020nc");
    EXPECT_EQ(before["color_space"], "unknown");
    for (const char* const kept : {"profile", "level", "sample_aspect_ratio", "field_order",
                                   "r_frame_rate", "has_b_frames", "refs"})
        EXPECT_EQ(after[kept], before[kept]) << kept;
    EXPECT_EQ(DecodePictures(to.Path(), pixelFormat), DecodePictures(from.Path(), pixelFormat));
    EXPECT_EQ(Complete(completed, kStreamH264), completed);
}

// Without any information on usability, which libx264 always writes.
Bytes WriteBareSequenceSet() {
    Bytes set(32);
    MfxHwH265Encode::BitstreamWriter bits(set.data(), uint32_t(set.size()));
    bits.PutBits(32, 0x00000167);
    bits.PutBits(24, 0x42C01E); // Baseline, level 3
    bits.PutUE(0);
    bits.PutUE(0); // 4 bits for frame numbers
    bits.PutUE(2); // pictures are shown in their order
    bits.PutUE(1);
    bits.PutBit(0);
    bits.PutUE(320 / 16 - 1);
    bits.PutUE(176 / 16 - 1);
    bits.PutBits(4, 0b1100); // frames, and nothing cropped
    bits.PutStopBitAndAlign(false);
    set.resize(size_t(bits.current - bits.start));
    return set;
}

} // namespace

TEST(CompletedStreamTest, H264NamesItsColorsAndKeepsTheRest) {
    const std::pair<const char*, const char*> encoders[] = {
        {"yuv420p", "-x264-params cqm=jvt:interlaced=1:sar=12/11:overscan=show:slices=3"},
        {"yuv420p", "-b:v 3M -x264-params nal-hrd=cbr:vbv-maxrate=3000:vbv-bufsize=3000"},
        {"yuvj420p", "-profile:v main"},
        {"yuv422p10le", ""},
        {"yuv444p", "-x264-params cqm=jvt"},
    };
    for (const auto& [format, options] : encoders) {
        SCOPED_TRACE(testing::Message() << format << options);
        ExpectNamedColors(Encode(format, std::string("libx264 -g 5 -f h264 ") + options), format);
    }
}

TEST(CompletedStreamTest, H264WithoutUsabilityGetsIt) {
    Bytes stream = Encode("yuv420p", "libx264 -g 5 -profile:v baseline -refs 1 -f h264");
    const Bytes set = WriteBareSequenceSet();
    for (ptrdiff_t at = Find(stream, kSequenceSet); at < std::ssize(stream);
         at = Find(stream, kSequenceSet, at + 1)) {
        stream.erase(stream.begin() + at, stream.begin() + Find(stream, kStartCode, at + 1));
        stream.insert(stream.begin() + at, set.begin(), set.end());
    }
    ExpectNamedColors(stream, "yuv420p");
    for (size_t size = 4; size < set.size(); ++size) // damaged sets stay as they are
        EXPECT_TRUE(H26x::NameColors(std::span(set).first(size), kHDR).empty()) << size;
}

// Zeros before a set move it over the end of what is seen at once.
TEST(CompletedStreamTest, SetsAreFoundAnywhere) {
    const Bytes silent = Encode("yuv420p", "libx264 -g 5 -f h264");
    const Bytes completed = Complete(silent, kStreamH264);
    const auto findSecond = [](const Bytes& stream) {
        return Find(stream, kSequenceSet, Find(stream, kSequenceSet) + 1);
    };
    const ptrdiff_t place = findSecond(silent), completedPlace = findSecond(completed);
    ASSERT_LT(size_t(place), CompletedStream::kBuffer);
    for (size_t beyond = 0; beyond < 12; ++beyond) {
        const size_t zeros = CompletedStream::kBuffer + 4 - beyond - size_t(place);
        Bytes moved = silent, expected = completed;
        moved.insert(moved.begin() + place, zeros, 0);
        expected.insert(expected.begin() + completedPlace, zeros, 0);
        EXPECT_TRUE(Complete(moved, kStreamH264) == expected) << beyond;
    }
}

TEST(CompletedStreamTest, HEVCTellsItsDisplayWithEachKeyPicture) {
    const Bytes silent =
        Encode("yuv420p10le", "libx265 -f hevc -x265-params "
                              "log-level=none:keyint=5:scenecut=0:open-gop=1:slices=3");
    const Bytes completed = Complete(silent, kStreamHEVC);
    constexpr uint8_t kMessage[] = {0, 0, 1, 39 << 1, 1, 137};
    int messages = 0;
    for (ptrdiff_t at = -1; (at = Find(completed, kMessage, at + 1)) < std::ssize(completed);)
        ++messages;
    EXPECT_EQ(messages, 5);
    const TemporaryFile from(".hevc", silent), to(".hevc", completed);
    const Bytes output =
        RunTool("ffprobe -v error -read_intervals %+#1 -show_entries frame_side_data=red_x,"
                "white_point_y,min_luminance,max_luminance,max_content,max_average -of "
                "csv=p=0 " +
                to.Path());
    const std::string text(output.begin(), output.end());
    EXPECT_EQ(text.substr(0, text.find("\n\n")),
              "34000/50000,16450/50000,1/10000,10000000/10000\n900,400");
    EXPECT_EQ(DecodePictures(to.Path(), "yuv420p10le"), DecodePictures(from.Path(), "yuv420p10le"));
}
