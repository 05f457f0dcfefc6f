#include "MainConcept/AVCIntraTable.h"
#include "VideoTest.h"

#include <Calls/Calls.h>
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>

#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace FFmpegBridge;
using namespace TestFilms;
using enum VideoCodec;

namespace {

VideoSettings IntraFilm(VideoCodec codec) {
    VideoSettings settings = SmallFilm(codec);
    settings.chroma = FFmpegBridge::ChromaSampling::Half422;
    settings.bits = 10;
    settings.keyDistance = 1;
    settings.colors = {1, 1, 1, false};
    return settings;
}

constexpr PictureFormat k422Deep = PlanarYCbCr(FFmpegBridge::ChromaSampling::Half422, 10);

class MainConceptIntra : public VideoTest {
protected:
    void Begin(CodecType type, int width, int height, int tableIndex = -1, int key = 0) {
        if (!mDecoder)
            mDecoder = type == CodecType::MPEG2Intra ? MakeDecompressor(type) : MakeDecoder(type);
        quoncore::proplist::PropList properties;
        if (tableIndex >= 0)
            properties.SetValue("DecoderParameter_MainConceptSPSTableIndex", tableIndex);
        ASSERT_TRUE(mDecoder);
        EXPECT_EQ(mDecoder->BeginDecompression(width, height, {},
                                               MakeMainConceptIntraCodecParams(key), properties),
                  CodecErrorType::None);
    }

    CodecErrorType Decode(const Bytes& frame, const Picture& picture,
                          const PerFrameSettings& settings = {}) {
        const Bytes exact = frame;
        KPixHand output = picture.Handle();
        return mDecoder->DecompressPixels(exact.data(), exact.size(), picture.Width(),
                                          picture.Height(), picture.Format(), output, settings);
    }

    std::shared_ptr<DecompressorBase> mDecoder;
};

} // namespace

TEST_F(MainConceptIntra, ParametersAreTheNumber) {
    EXPECT_EQ(MakeMainConceptIntraCodecParams(258), (CodecParameters{2, 1, 0, 0}));
    Begin(CodecType::AVCIntra, 64, 48);
    EXPECT_EQ(mDecoder->BeginDecompression(64, 48, {}, {1, 2, 3}, {}),
              CodecErrorType::InvalidArgument);
    DecompressorOutputs outputs;
    PixelFormats formats;
    EXPECT_EQ(mDecoder->GetSupportedOutputs(outputs), CodecErrorType::None);
    EXPECT_EQ(mDecoder->GetSupportedPixelFormats(formats), CodecErrorType::None);
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].width, 64);
    EXPECT_EQ(outputs[0].height, 48);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_v211});
    EXPECT_TRUE(mDecoder->SupportsSharedContext());
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::MainConceptCodec"), 4u);
}

// Cameras' streams mark only their first picture as one to begin with, and importers go anywhere.
TEST_F(MainConceptIntra, EveryFrameStandsAlone) {
    for (const auto& [codec, type] :
         {std::pair{H264, CodecType::AVCIntra}, {HEVC, CodecType::HEVCIntra}}) {
        VideoSettings settings = IntraFilm(codec);
        settings.openGroups = true;
        const VideoSamples stream = MakeVideoSamples(settings, 6);
        ASSERT_EQ(stream.fault, "");
        mDecoder.reset();
        ASSERT_NO_FATAL_FAILURE(Begin(type, settings.width, settings.height));
        for (const size_t number : {4, 1, 5, 0}) {
            const Picture picture(kPixelFormat_v211, settings.width, settings.height);
            ASSERT_EQ(Decode(stream.samples[number].data, picture), CodecErrorType::None);
            const auto source =
                DrawMovingPicture({k422Deep, settings.width, settings.height}, int(number));
            EXPECT_TRUE(PlanesOf(picture) == PlanesOf(source.view)) << number;
        }
    }
}

// Cameras claim full range for AVC-Intra and write video range. All others mean what they say.
TEST_F(MainConceptIntra, FullRangeIsBelievedOfHEVC) {
    constexpr YCbCrCoding kFull{ColorMatrix::BT709, true}, kVideo{ColorMatrix::BT709, false};
    for (const auto& [codec, type] :
         {std::pair{H264, CodecType::AVCIntra}, {HEVC, CodecType::HEVCIntra}}) {
        VideoSettings settings = IntraFilm(codec);
        settings.colors.isFullRange = true;
        const VideoSamples stream = MakeVideoSamples(settings, 1);
        ASSERT_EQ(stream.fault, "");
        mDecoder.reset();
        ASSERT_NO_FATAL_FAILURE(Begin(type, settings.width, settings.height));
        const Picture picture(kPixelFormat_v211, settings.width, settings.height);
        ASSERT_EQ(Decode(stream.samples[0].data, picture), CodecErrorType::None);

        const auto source = DrawMovingPicture({k422Deep, settings.width, settings.height}, 0);
        Bytes expected(PictureBytes(k422Deep, settings.width, settings.height));
        ASSERT_TRUE(ConvertPlanes(
            source.view, codec == HEVC ? kFull : kVideo,
            LayOutPicture(k422Deep, settings.width, settings.height, expected.data()), kVideo));
        EXPECT_TRUE(PlanesOf(picture) == expected) << CodecName(codec);
        if (codec == H264)
            continue;
        mDecoder = MakeDecoder(CodecType::HEVC);
        mDecoder->BeginDecompression(settings.width, settings.height, {}, {}, {});
        const Picture ofRun(kPixelFormat_v211, settings.width, settings.height);
        ASSERT_EQ(Decode(stream.samples[0].data, ofRun), CodecErrorType::None);
        EXPECT_EQ(picture.Contents(), ofRun.Contents());
    }
}

// What the memory held before would show in the rows that are missing.
TEST_F(MainConceptIntra, CutFramesFail) {
    for (const auto& [codec, type] :
         {std::pair{H264, CodecType::AVCIntra}, {HEVC, CodecType::HEVCIntra}}) {
        const VideoSettings settings = IntraFilm(codec);
        const VideoSamples stream = MakeVideoSamples(settings, 1);
        ASSERT_EQ(stream.fault, "");
        mDecoder.reset();
        ASSERT_NO_FATAL_FAILURE(Begin(type, settings.width, settings.height));
        const Picture picture(kPixelFormat_v211, settings.width, settings.height);
        Bytes frame = stream.samples[0].data;
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
        frame.resize(frame.size() * 2 / 3);
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::Failed);
    }
}

struct CameraStream {
    int index;
    const char* input; // size and rate
    int avcIntraClass;
    bool hasFields;
};

class MainConceptCameras : public MainConceptIntra,
                           public testing::WithParamInterface<CameraStream> {};

TEST_P(MainConceptCameras, FramesWithoutParameterSetsDecodeWithTheTables) {
    const auto& [index, input, avcIntraClass, hasFields] = GetParam();
    const bool isHalf = avcIntraClass == 50;
    const std::string pixelFormat = isHalf ? "yuv420p10le" : "yuv422p10le";
    // With fewer threads libx264 writes the scaling lists of frames into the sets of fields.
    const Bytes stream = RunTool(
        "ffmpeg -v error -f lavfi -i testsrc2=" + std::string(input) + " -frames:v 1 -pix_fmt " +
        pixelFormat + " -c:v libx264 -threads 4 " + (hasFields ? "-flags +ildct+ilme " : "") +
        "-x264-params avcintra-class=" + std::to_string(avcIntraClass) + " -f h264 -");
    constexpr size_t kSetBytes = 512;
    ASSERT_GT(stream.size(), kSetBytes);
    const TemporaryFile file(".h264", stream);
    const Bytes expected = RunTool("ffmpeg -v error -i " + file.Path() + " -f rawvideo -pix_fmt " +
                                   pixelFormat + " -");

    int width = 0, height = 0;
    ASSERT_EQ(std::sscanf(input, "s=%dx%d", &width, &height), 2);
    const Bytes frame(stream.begin() + kSetBytes, stream.end());
    const auto planes = hasFields ? kPixelFormat_p0i0 : kPixelFormat_p010;
    const Picture picture(isHalf ? planes : kPixelFormat_v211, width, height);
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, width, height));
    EXPECT_EQ(Decode(frame, picture), CodecErrorType::Failed) << "without parameter sets";
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, width, height, index));
    ASSERT_EQ(Decode(frame, picture), CodecErrorType::None);
    EXPECT_TRUE(PlanesOf(picture) == expected);
}

INSTANTIATE_TEST_SUITE_P(Streams, MainConceptCameras,
                         testing::Values(CameraStream{0, "s=960x720:r=24000/1001", 50, false},
                                         CameraStream{4, "s=960x720:r=60000/1001", 50, false},
                                         CameraStream{9, "s=1440x1080:r=25", 50, false},
                                         CameraStream{8, "s=1440x1080:r=25", 50, true},
                                         CameraStream{11, "s=1280x720:r=25", 100, false},
                                         CameraStream{16, "s=1920x1080:r=25", 100, false},
                                         CameraStream{19, "s=1920x1080:r=30000/1001", 100, true},
                                         CameraStream{27, "s=1920x1080:r=24000/1001", 200, false}),
                         [](const auto& stream) {
                             return "Entry" + std::to_string(stream.param.index);
                         });

TEST_F(MainConceptIntra, RowsThatPadTheLastBlocksAreLeftOut) {
    VideoSettings settings = IntraFilm(H264);
    settings.height = 96;
    const VideoSamples stream = MakeVideoSamples(settings, 1);
    const auto source = DrawMovingPicture({k422Deep, settings.width, settings.height}, 0);
    PictureView visible = source.view;
    visible.height = kHeight;
    for (const auto& [format, view] : {std::pair{kPixelFormat_v211, kV210},
                                       {kPixelFormat_bgra, kBGRA},
                                       {kPixelFormat_nv12, kNV12}}) {
        mDecoder.reset();
        ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, settings.width, kHeight));
        const Picture picture(format, settings.width, kHeight);
        ASSERT_EQ(Decode(stream.samples[0].data, picture), CodecErrorType::None);
        Bytes expected(PictureBytes(view, settings.width, kHeight));
        const PictureTarget target = LayOutPicture(view, settings.width, kHeight, expected.data());
        constexpr YCbCrCoding kBT709{ColorMatrix::BT709, false};
        ASSERT_TRUE(ConvertPlanes(visible, kBT709, target, kBT709));
        EXPECT_TRUE(SamplesOf(ViewOf(picture), view) == expected) << view.bits;
    }
}

TEST_F(MainConceptIntra, PicturesOfOtherSizes) {
    VideoSettings settings = IntraFilm(H264);
    settings.width = 960;
    settings.height = 540;
    const Bytes frame = MakeVideoSamples(settings, 8).samples[7].data;

    // Half of the rows are a format of its own.
    const Picture whole(kPixelFormat_uyv7, 1920, 1080);
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, 1920, 1080));
    ASSERT_EQ(Decode(frame, whole), CodecErrorType::None);
    EXPECT_EQ(ReadPictureNumber(ViewOf(whole)), 7);

    const Picture small(kPixelFormat_uyv7, 480, 272);
    EXPECT_EQ(Decode(frame, small), CodecErrorType::Failed);
    EXPECT_EQ(small.Contents(), Bytes(small.Size(), Picture::kUnwritten));
    ASSERT_EQ(Decode(frame, small, {.outputAtFrameSize = true}), CodecErrorType::None);
    EXPECT_EQ(ReadPictureNumber(ViewOf(small)), 7);
}

// The host's own conversions are the witness for all but 'bgra'.
TEST_F(MainConceptIntra, WritesEveryPixelFormat) {
    const std::vector<Picture> film = Samples::DrawFilm(1, 320, 176);
    const auto kinds = Samples::KindsOf(CodecType::AVCIntra);
    ASSERT_FALSE(kinds.empty());
    const Samples::Stream stream = kinds.front().make(film);
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, 320, 176));
    int written = 0;
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        if (entry.format.IsCustom() || entry.layout == SampleLayout::Unknown)
            continue;
        const Picture picture(entry.format, 320, 176);
        ASSERT_EQ(Decode(stream.frames[0], picture), CodecErrorType::None) << entry.format;
        const bool isQuarter = entry.format.Chroma() == quonmediatypes::ChromaSampling::Quarter420;
        EXPECT_GT(Samples::PSNR(film[0], picture.ConvertedTo(kPixelFormat_bgra)),
                  isQuarter ? 35 : 40)
            << entry.format;
        ++written;
    }
    EXPECT_GT(written, 50);
}

TEST_F(MainConceptIntra, DecodesMPEG2AsFFmpegDoes) {
    const Bytes frame =
        RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=720x576 -frames:v 1 -pix_fmt yuv422p "
                "-c:v mpeg2video -g 1 -b:v 50M -f mpeg2video -");
    const TemporaryFile file(".m2v", frame);
    const Bytes expected =
        RunTool("ffmpeg -v error -i " + file.Path() + " -f rawvideo -pix_fmt yuv422p -");
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::MPEG2Intra, 720, 576));
    const Picture picture(kPixelFormat_uyvy, 720, 576);
    ASSERT_EQ(Decode(frame, picture), CodecErrorType::None);
    EXPECT_TRUE(PlanesOf(picture) == expected);
}

TEST_F(MainConceptIntra, MPEG2FramesOfAnotherSizeAreNotDecoded) {
    const Bytes frame = RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=320x176 -frames:v 1 "
                                "-c:v mpeg2video -f mpeg2video -");
    const Picture picture(kPixelFormat_uyvy, 320, 176);
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::MPEG2Intra, 320, 176));
    Calls::Reset();
    constexpr size_t kWidth = 4, kExtension = 18; // which has the higher bits of both sides
    for (const auto& [place, bits] :
         {std::pair{kWidth, 0xFF}, {kExtension, 0x80}, {kExtension, 0x60}}) {
        Bytes damaged = frame;
        damaged[place] |= uint8_t(bits);
        EXPECT_EQ(Decode(damaged, picture), CodecErrorType::Failed) << place << ' ' << bits;
    }
    EXPECT_EQ(Calls::CallCount("MainConceptDecoder::CreateDecoder"), 0u);
    EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
}

// Whatever the decoder began with, be it a frame whose sequence extension was damaged.
TEST_F(MainConceptIntra, MPEG2FramesHaveTheirOwnChroma) {
    const auto encode = [](const std::string& format) {
        return RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=320x176 -frames:v 1 -pix_fmt " +
                       format + " -c:v mpeg2video -f mpeg2video -");
    };
    const Bytes half = encode("yuv422p"), quarter = encode("yuv420p");
    Bytes damaged = half;
    damaged[16] = 0x43; // the extension's kind
    const auto decodeBehind = [&](const Bytes& first, const Bytes& frame) {
        mDecoder.reset();
        Begin(CodecType::MPEG2Intra, 320, 176);
        const Picture picture(kPixelFormat_uyvy, 320, 176);
        Decode(first, picture);
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
        return picture.Contents();
    };
    for (const Bytes& frame : {half, quarter}) {
        const Bytes expected = decodeBehind(frame, frame);
        for (const Bytes& first : {half, quarter, damaged})
            EXPECT_TRUE(decodeBehind(first, frame) == expected);
    }
}

// Of 608 or 512 rows on tape the last 576 or 486 are the picture.
TEST_F(MainConceptIntra, RowsAboveThePictureAreLeftOut) {
    for (const auto& [rows, height] : {std::pair{608, 576}, {512, 486}}) {
        const Bytes frame =
            RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=720x" + std::to_string(rows) +
                    " -frames:v 1 -pix_fmt yuv422p -c:v mpeg2video -g 1 -b:v 50M "
                    "-flags +ildct -f mpeg2video -");
        const int above = rows - height;
        const struct {
            quonmediatypes::PixelFormat format;
            PictureFormat layout;
            int chromaAbove;
        } cases[] = {{kPixelFormat_uyvy, kUYVY, 0},
                     {kPixelFormat_nv12, kNV12, above / 2},
                     {kPixelFormat_nvi2, kNV12, above / 4 * 2}, // from the same field on
                     {kPixelFormat_bgra, kBGRA, 0}};
        for (const auto& [format, layout, chromaAbove] : cases) {
            mDecoder.reset();
            ASSERT_NO_FATAL_FAILURE(Begin(CodecType::MPEG2Intra, 720, rows));
            const Picture whole(format, 720, rows);
            ASSERT_EQ(Decode(frame, whole), CodecErrorType::None);
            PictureView expected = ViewOf(whole);
            expected.height = height;
            expected.planes[0] += above * expected.rowSteps[0];
            if (expected.planes[1])
                expected.planes[1] += chromaAbove * expected.rowSteps[1];

            ASSERT_NO_FATAL_FAILURE(Begin(CodecType::MPEG2Intra, 720, height));
            const Picture picture(format, 720, height);
            ASSERT_EQ(Decode(frame, picture), CodecErrorType::None);
            EXPECT_TRUE(SamplesOf(ViewOf(picture), layout) == SamplesOf(expected, layout))
                << format << " " << height;
        }
    }
}

TEST_F(MainConceptIntra, FramesThatReferToOthersFail) {
    VideoSettings settings = SmallFilm(HEVC);
    settings.bPictures = 0;
    const VideoSamples stream = MakeVideoSamples(settings, 2);
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::HEVCIntra, settings.width, settings.height));
    const Picture picture(kPixelFormat_nv12, settings.width, settings.height);
    EXPECT_EQ(Decode(stream.samples[0].data, picture), CodecErrorType::None);
    const Bytes before = picture.Contents();
    EXPECT_EQ(Decode(stream.samples[1].data, picture), CodecErrorType::Failed);
    EXPECT_EQ(picture.Contents(), before);
}

// Cameras mark frames as full range that aren't.
TEST_F(MainConceptIntra, TheHostMayKnowTheRangeBetter) {
    const auto decode = [&](const char* fullRangeFlag, bool isLegalRange) {
        const Bytes frame = RunTool(
            "ffmpeg -v error -f lavfi -i testsrc2=s=320x176 -frames:v 1 -pix_fmt yuv422p10le "
            "-c:v libx264 -bsf:v h264_metadata=video_full_range_flag=" +
            std::string(fullRangeFlag) + " -f h264 -");
        mDecoder = MakeDecoder(CodecType::AVCIntra);
        quoncore::proplist::PropList properties;
        properties.SetValue("DecodeParameter_InterpretClipAsLegalRange", isLegalRange);
        EXPECT_EQ(mDecoder->BeginDecompression(320, 176, {}, MakeMainConceptIntraCodecParams(0),
                                               properties),
                  CodecErrorType::None);
        const Picture picture(kPixelFormat_bgra, 320, 176);
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
        return picture.Contents();
    };
    const Bytes expected = decode("0", false);
    EXPECT_NE(decode("1", false), expected);
    EXPECT_EQ(decode("1", true), expected);
    EXPECT_EQ(decode("0", true), expected);
}

// Of 4:2:2 formats it follows from the chroma format.
TEST_F(MainConceptIntra, TheDecoderHearsOfTheDepth) {
    const VideoSettings settings = IntraFilm(H264);
    const Bytes frame = MakeVideoSamples(settings, 1).samples[0].data;
    ASSERT_NO_FATAL_FAILURE(Begin(CodecType::AVCIntra, settings.width, settings.height));
    for (const auto& [format, calls] :
         {std::pair{kPixelFormat_v211, 0ul}, {kPixelFormat_bgra, 1ul}, {kPixelFormat_bgra, 0ul}}) {
        Calls::Reset();
        const Picture picture(format, settings.width, settings.height);
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
        EXPECT_EQ(Calls::CallCount("MainConceptDecoder::SetBitDepth"), calls) << format;
    }
}

TEST_F(MainConceptIntra, KeepsItsDecoderUntilTheNumberChanges) {
    const VideoSettings settings = IntraFilm(H264);
    const Bytes frame = MakeVideoSamples(settings, 1).samples[0].data;
    const Picture picture(kPixelFormat_v211, settings.width, settings.height);
    const auto decodeWith = [&](int key) {
        Begin(CodecType::AVCIntra, settings.width, settings.height, -1, key);
        EXPECT_EQ(Decode(frame, picture), CodecErrorType::None);
        return std::pair(Calls::CallCount("MainConceptDecoder::CreateDecoder"),
                         Calls::CallCount("MainConceptDecoderPool::BorrowInstance"));
    };
    Calls::Reset();
    EXPECT_EQ(decodeWith(71), std::pair(1ul, 1ul));
    EXPECT_EQ(decodeWith(71), std::pair(1ul, 1ul));
    EXPECT_EQ(decodeWith(72), std::pair(2ul, 2ul));
    EXPECT_EQ(decodeWith(71), std::pair(2ul, 3ul)) << "the first one is idle";
}
