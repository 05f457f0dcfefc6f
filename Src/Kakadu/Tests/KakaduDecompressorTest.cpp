/*
 * Checks the decoder with codestreams from the project's own compressor and from FFmpeg, and
 * compares the pixels with what was drawn. Begin sets the size and the properties for the frames
 * decoded after it, so several tests begin once and decode repeatedly. Targets that have to stay
 * untouched are compared with a freshly made picture. Later tests count the calls into the SDK and
 * make them fail, to show that errors become return values, that nothing stays alive and that the
 * next frame works.
 */
#include "FailureTraces.h"
#include "KakaduFrames.h"

#include <Calls/Calls.h>
#include <Plexar/Color.h>
#include <Plexar/Convert.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::proplist::PropList;
using Samples::DrawFrame;
using Samples::PSNR;
using enum CodecErrorType;

namespace {

using KakaduDecompression = KakaduFrames;

constexpr int kWidth = 60, kHeight = 42;

// The first is a copy that grows and is returned, so sums of several codestreams can be chained
// and leave their parts as they were.
Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

PropList With(const char* key, uint32_t value) {
    PropList properties;
    properties.SetValue(key, value);
    return properties;
}

// Every second row.
Picture FieldOf(const Picture& picture, int firstRow) {
    // The row count rounds so that an odd height gives its extra row to the top field: of 43 rows,
    // 22 come from row 0 on and 21 from row 1. The copy takes four bytes a pixel, so it is for
    // such formats only.
    Picture field(picture.Format(), picture.Width(), (picture.Height() - firstRow + 1) / 2);
    for (int y = 0; y < field.Height(); ++y)
        std::memcpy(field.Row(y), picture.Row(firstRow + 2 * y), size_t(4 * picture.Width()));
    return field;
}

// Each pixel the average of four, as the smaller resolutions roughly have it.
Picture Halved(const Picture& picture, int width, int height) {
    Picture half(picture.Format(), width, height);
    for (int y = 0; y < height; ++y)
        for (int i = 0; i < 4 * width; ++i) {
            // Starting at 2 rounds the quotient to the nearest. Pixel i / 4 begins at column i / 4
            // * 2 of the source, and i % 4 picks the sample. At an odd edge the last column or row
            // counts twice: from 321 columns, pixel 160 averages columns 320 and 321, of which the
            // second is held to 320.
            int sum = 2;
            for (const int row : {2 * y, 2 * y + 1})
                for (const int x : {i / 4 * 2, i / 4 * 2 + 1})
                    sum += picture.Row(std::min(
                        row, picture.Height() - 1))[4 * std::min(x, picture.Width() - 1) + i % 4];
            half.Row(y)[i] = uint8_t(sum / 4);
        }
    return half;
}

} // namespace

TEST_F(KakaduDecompression, ReadsFFmpegsPictures) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    Begin(kWidth, kHeight);
    // Without an alpha of their own they are opaque.
    EXPECT_EQ(
        Decoded(EncodeWithFFmpeg(film, "rgb24"), kPixelFormat_bgra, kWidth, kHeight).Contents(),
        film.Contents());
    // One component fills all three colours. The bound of 8 dB is low because the film's own
    // colours are gone.
    const Picture grey =
        Decoded(EncodeWithFFmpeg(film, "gray"), kPixelFormat_bgra, kWidth, kHeight);
    const uint8_t* const pixel = grey.Row(7) + 4 * 11;
    EXPECT_TRUE(pixel[0] == pixel[1] && pixel[1] == pixel[2] && pixel[3] == 255);
    EXPECT_GT(PSNR(grey, film), 8);

    const Picture uyvy =
        Decoded(EncodeWithFFmpeg(film, "yuv422p"), kPixelFormat_uyv7, kWidth, kHeight);
    EXPECT_GT(PSNR(uyvy.ConvertedTo(kPixelFormat_bgra), film), 28);
}

TEST_F(KakaduDecompression, ChannelsFollowTheOrder) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    const Bytes frame = Encode(film);
    Begin(kWidth, kHeight, With("KakaduComponentOrder", 0x03020100)); // R G B A
    const Picture swapped = Decoded(frame, kPixelFormat_bgra, kWidth, kHeight);
    // Component 0 is red, which the order now puts into the first sample, where the film has blue.
    EXPECT_EQ(swapped.Row(5)[0], film.Row(5)[2]);
    EXPECT_EQ(swapped.Row(5)[2], film.Row(5)[0]);

    // The filler of 'bgrx' stays as it was.
    const Picture filler(kPixelFormat_bgrx, kWidth, kHeight, 0x5A);
    EXPECT_EQ(Decode(frame, filler), None);
    EXPECT_EQ(filler.Row(5)[3], 0x5A);

    // The first order puts the fourth component at sample 4, though samples run from 0 to 3; the
    // second puts the first component at 255.
    for (const uint32_t order : {0x04000102u, 0x030001FFu}) {
        Begin(kWidth, kHeight, With("KakaduComponentOrder", order));
        EXPECT_EQ(Decode(frame, Picture(kPixelFormat_bgra, kWidth, kHeight)), InvalidArgument);
    }
    Begin(kWidth, kHeight, With("KakaduComponentOrder", 0x00000103));
    EXPECT_EQ(Decode(EncodeWithFFmpeg(film, "rgb24"), Picture(kPixelFormat_RGB1, kWidth, kHeight)),
              InvalidArgument);
    EXPECT_EQ(mDecompressor->BeginDecompression(kWidth, kHeight, {}, {}, {}), InvalidArgument);
}

TEST_F(KakaduDecompression, SmallerPicturesComeFromSmallerResolutions) {
    // Each resolution halves the size and rounds up: 321 gives 161, and 322 gives 161 and then 81.
    // Requests rounded down, as 160 of 321 or 80 of 322, have to work as well.
    const struct {
        int width, height, requestedWidth, requestedHeight;
    } cases[] = {
        {320, 180, 160, 90}, {320, 180, 80, 45}, {321, 181, 160, 90},
        {321, 181, 161, 91}, {322, 182, 80, 45},
    };
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_uyv7, kPixelFormat_v211})
        for (const auto& [width, height, smallWidth, smallHeight] : cases) {
            SCOPED_TRACE(testing::Message() << format << ' ' << width << " to " << smallWidth);
            const Picture film = DrawFrame(3, width, height);
            Begin(width, height);
            const Picture small =
                Decoded(Encode(film.ConvertedTo(format)), format, smallWidth, smallHeight);
            const Picture expected = smallWidth < width / 3
                                         ? Halved(Halved(film, (width + 1) / 2, (height + 1) / 2),
                                                  smallWidth, smallHeight)
                                         : Halved(film, smallWidth, smallHeight);
            EXPECT_GT(PSNR(small.ConvertedTo(kPixelFormat_bgra), expected), 24);
        }
    Begin(320, 180);
    const Bytes frame = Encode(DrawFrame(3, 320, 180));
    // A third is no halving, and the other request halves the width alone, so no resolution fits.
    EXPECT_EQ(Decode(frame, Picture(kPixelFormat_bgra, 106, 60)), FrameTooShort);
    EXPECT_EQ(Decode(frame, Picture(kPixelFormat_bgra, 160, 180)), FrameTooShort);
}

TEST_F(KakaduDecompression, FieldsFindTheirRows) {
    for (const int height : {kHeight, kHeight + 1})
        for (const uint32_t type : {1, 2}) {
            SCOPED_TRACE(testing::Message() << height << " rows, type " << type);
            const Picture film = DrawFrame(3, kWidth, height);
            Begin(kWidth, height, With("KakaduFieldType", type));
            // Type 1 takes rows 0, 2, 4 for the first codestream and 1, 3, 5 for the second, type
            // 2 the other way round.
            const Bytes first = Encode(FieldOf(film, int(type) - 1));
            const Bytes second = Encode(FieldOf(film, 2 - int(type)));
            for (const Bytes& gap : {Bytes(), Bytes(9)})
                EXPECT_EQ(
                    Decoded(first + gap + second, kPixelFormat_bgra, kWidth, height).Contents(),
                    film.Contents());
            // Some writers code both fields as one picture.
            EXPECT_EQ(Decoded(Encode(film), kPixelFormat_bgra, kWidth, height).Contents(),
                      film.Contents());

            // Each failure here has to leave the pixels as they were, even where the first field
            // is whole and the error comes with the second.
            const Picture untouched(kPixelFormat_bgra, kWidth, height);
            EXPECT_EQ(Decode(first, untouched), Failed) << "no second field";
            EXPECT_EQ(Decode(first + Encode(film), untouched), FrameTooShort);
            EXPECT_EQ(Decode(first + Bytes(second.begin(), second.end() - 40), untouched),
                      Exception);
            EXPECT_EQ(untouched.Contents(), Picture(kPixelFormat_bgra, kWidth, height).Contents());
        }

    // A dark field takes few bytes, and the last tile-part may leave its length open.
    Begin(640, 360, With("KakaduFieldType", 1));
    const Picture dark(kPixelFormat_bgra, 640, 180, 0);
    Bytes field = Encode(dark);
    ASSERT_LT(field.size(), 512u);
    // The marker of a tile-part is followed by two bytes of segment length and two of tile number,
    // so the tile-part's own length lies at byte 6. Zero there means that it runs to the end of
    // the codestream, so the end of the first field can't be had from it.
    const std::array<uint8_t, 2> marker{0xFF, 0x90};
    const auto tilePart = std::search(field.begin(), field.end(), marker.begin(), marker.end());
    std::fill_n(tilePart + 6, 4, 0);
    EXPECT_EQ(Decoded(field + field, kPixelFormat_bgra, 640, 360).Contents(), Bytes(4 * 640 * 360));
}

TEST_F(KakaduDecompression, PicturesStayWithinTheRequest) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    Begin(kWidth, kHeight);
    const Bytes frame = Encode(film);
    const Picture narrow(kPixelFormat_bgra, kWidth - 1, kHeight);
    FailureTraces traces;
    EXPECT_EQ(Decode(frame, narrow), FrameTooShort);
    EXPECT_THAT(traces.Take(),
                testing::ElementsAre("JPEG 2000 decode size mismatch: (60, 42) vs. (59, 42)\r\n"));
    EXPECT_EQ(narrow.Contents(), Picture(kPixelFormat_bgra, kWidth - 1, kHeight).Contents());

    // A smaller picture takes the top left and leaves the rest.
    const Picture large = Decoded(frame, kPixelFormat_bgra, kWidth + 3, kHeight + 2);
    // The film fills 60 columns and 42 rows, so byte 240 of a row and row 42 are the first ones
    // beyond it.
    EXPECT_EQ(std::memcmp(large.Row(0), film.Row(0), 4 * kWidth), 0);
    EXPECT_EQ(large.Row(0)[4 * kWidth], Picture::kUnwritten);
    EXPECT_EQ(large.Row(kHeight)[0], Picture::kUnwritten);

    // Chroma of another size would leave its rows.
    EXPECT_EQ(
        Decode(EncodeWithFFmpeg(film, "yuv444p"), Picture(kPixelFormat_uyv7, kWidth, kHeight)),
        FrameTooShort);
    EXPECT_EQ(
        Decode(EncodeWithFFmpeg(film, "yuv420p"), Picture(kPixelFormat_v211, kWidth, kHeight)),
        FrameTooShort);
    for (const char* const chroma : {"yuv422p", "yuv420p"})
        EXPECT_EQ(
            Decode(EncodeWithFFmpeg(film, chroma), Picture(kPixelFormat_bgra, kWidth, kHeight)),
            FrameTooShort)
            << "false colours";
    EXPECT_EQ(Decode(frame, Picture(kPixelFormat_RGB1, kWidth, kHeight)), FrameTooShort)
        << "four components";
    KPixHand none = nullptr;
    EXPECT_EQ(mDecompressor->DecompressPixels(frame.data(), frame.size(), kWidth, kHeight,
                                              kPixelFormat_bgra, none, {}),
              InvalidArgument);
    EXPECT_EQ(Decompress(*mDecompressor, frame, 0, kHeight, kPixelFormat_bgra, large),
              InvalidArgument);
    EXPECT_EQ(Decode(frame, Picture(kPixelFormat_argb, kWidth, kHeight)), Failed);
}

TEST_F(KakaduDecompression, FloatsChangeTheirColors) {
    const Picture film = DrawFrame(3, kWidth, kHeight).ConvertedTo(kPixelFormat_BGra);
    const Bytes frame = Encode(film);
    Begin(kWidth, kHeight);
    const Picture plain = Decoded(frame, kPixelFormat_BGra, kWidth, kHeight);
    // Compares row 9 of the converted frame bit for bit with the same row of the plain one,
    // converted here by the same Plexar call. It shows which conversion ran with which arguments,
    // not whether its colours are right.
    const auto expectRow = [&](const PropList& properties, const auto& convert) {
        Begin(kWidth, kHeight, properties);
        const Picture picture = Decoded(frame, kPixelFormat_BGra, kWidth, kHeight);
        std::vector<float> row(4 * kWidth);
        std::memcpy(row.data(), plain.Row(9), row.size() * sizeof(float));
        convert(row.data());
        EXPECT_EQ(std::memcmp(row.data(), picture.Row(9), row.size() * sizeof(float)), 0);
    };
    expectRow(With("KakaduColorspace", 1), [](float* row) {
        Plexar_Convert_j2k_ZYXx_32f_To_BGRX_32f_In_Place(row, 16 * kWidth, kWidth, 1);
    });

    PropList properties;
    properties.SetValue("KakaduConvertFromPQ", true);
    // The colour space is held by reference, so it has to outlive the returned function. A
    // temporary in the call of expectRow lasts until that call is over.
    const auto fromPQ = [](const Plexar::PQColorSpace& colorSpace) {
        return [&colorSpace](float* row) {
            colorSpace.ConvertPixelsToRec709(row, row, kWidth, false,
                                             Plexar::CSMatrix::Scale(0.01f));
        };
    };
    const Plexar::PQColorSpace rec2020(true, false);
    const Plexar::ColorPrimaries p3{0.68f, 0.32f, 0.265f, 0.69f, 0.15f, 0.06f};
    expectRow(properties, fromPQ(rec2020));
    const char* const keys[] = {"RedX", "RedY", "GreenX", "GreenY", "BlueX", "BlueY"};
    for (size_t i = 0; i < 6; ++i) {
        properties.SetValue(std::string("KakaduColorPrimaries_") + keys[i], p3[i]);
        // After i = 4 five of the six numbers are set, and an incomplete set has to count as none;
        // with the sixth, P3 applies.
        if (i == 4)
            expectRow(properties, fromPQ(rec2020)); // one is missing
    }
    expectRow(properties, fromPQ(Plexar::PQColorSpace(p3, false)));
}

// Whatever fails in the SDK becomes an answer, nothing stays open, and the next frame works.
TEST_F(KakaduDecompression, SurvivesEveryFailureOfTheSDK) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    // One frame through both codecs, ending at the first answer that isn't None. Such an early
    // return skips the End calls, so the next run also shows that beginning again works from
    // there.
    const auto run = [&]() -> CodecErrorType {
        const CodecErrorType begun =
            mCompressor->BeginCompression(kWidth, kHeight, true, 0, kPixelFormat_bgra, kReversible);
        if (begun != None)
            return begun;
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        size_t size = 0;
        const CodecErrorType compressed =
            mCompressor->CompressPixels(film.Row(0), film.Size(), film.RowStep(), output, size);
        if (compressed != None)
            return compressed;
        const CodecErrorType ready = mDecompressor->BeginDecompression(
            kWidth, kHeight, {}, {}, With("KakaduComponentOrder", kRGBA));
        if (ready != None)
            return ready;
        const auto* bytes = reinterpret_cast<const uint8_t*>(output->Data());
        const Picture picture(kPixelFormat_bgra, kWidth, kHeight);
        const CodecErrorType decoded = Decode({bytes, bytes + size}, picture);
        // The pixels match exactly when decoding worked: a failure must not leave a whole picture
        // behind.
        EXPECT_EQ(picture.Contents() == film.Contents(), decoded == None);
        mCompressor->EndCompression();
        mDecompressor->EndDecompression();
        return decoded;
    };
    Calls::Reset();
    EXPECT_EQ(run(), None);
    const auto entries = Calls::CallCounts();
    EXPECT_GE(entries.size(), 6u);
    for (const auto& [entry, count] : entries) {
        SCOPED_TRACE(entry);
        // The count of the clean run is the number of the last call, so the earlier ones succeed
        // first and what they opened has to be given back.
        Calls::Fail(entry, {.call = count});
        EXPECT_EQ(run(), Exception);
        Calls::Reset();
        EXPECT_EQ(run(), None);
    }
    const Picture target(kPixelFormat_bgra, kWidth, kHeight);
    Begin(kWidth, kHeight);
    EXPECT_EQ(Decode(Bytes(100, 7), target), Exception);
    // Threads last as long as the codecs, so the count of what is alive can be empty only after
    // both are gone.
    mCompressor.reset();
    mDecompressor.reset();
    EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>()));
}

TEST_F(KakaduDecompression, TracesTheReasonOfTheSDK) {
    const Bytes frame = Encode(DrawFrame(3, kWidth, kHeight));
    Bytes withoutTiles = frame;
    // Bytes 24 to 31 hold the tile's width and height: two markers and a length take 6 bytes, the
    // profile 2, and the picture's size and origin 16.
    std::fill_n(withoutTiles.begin() + 24, 8, uint8_t(0)); // their size
    const struct {
        Bytes frame;
        const char* reason;
    } cases[] = {{Bytes(100, 7), "This is no JPEG 2000 codestream"},
                 {withoutTiles, "The codestream has no image"},
                 {{frame.begin(), frame.begin() + long(frame.size() / 2)},
                  "inconsistent with stream length"}};
    FailureTraces traces;
    const Picture picture(kPixelFormat_bgra, kWidth, kHeight);
    Begin(kWidth, kHeight);
    for (const auto& [damaged, reason] : cases) {
        EXPECT_EQ(Decode(damaged, picture), Exception);
        EXPECT_THAT(traces.Take(), testing::ElementsAre(testing::HasSubstr(reason)));
    }
}

// Hosts may begin anew for every frame: the threads stay.
TEST_F(KakaduDecompression, ThreadsStartOnce) {
    Calls::Reset();
    for (int i = 0; i < 3; ++i) {
        Begin(kWidth, kHeight);
        Encode(DrawFrame(i, kWidth, kHeight));
    }
    // Two threads for all three rounds; starting them anew each time would give six.
    EXPECT_EQ(Calls::CallCount("kdu_thread_entity::create"), 2u);
    DecompressorOutputs outputs;
    EXPECT_EQ(mDecompressor->GetSupportedOutputs(outputs), None);
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].width, kWidth);
    EXPECT_EQ(outputs[0].format, kPixelFormat_bgra);
}
