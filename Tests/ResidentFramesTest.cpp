// Frames that stay compressed until a GPU makes their pixels give the pictures that decompressors
// give, in the host's memory and in every layout of it.
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

using namespace quonmediatypes;
using Samples::Kind;

namespace {

// The suite runs once for each kind of codec that has makeResident, and GetParam() supplies that
// kind.
class ResidentFrames : public KindTest {
protected:
    // Through the format and back.
    static Picture Pass(const Picture& picture, const PixelFormat& format) {
        // The round trip costs the reference the same chroma and depth that the converted frame
        // loses, so the comparison measures the decoding and not the layout. For nv12, both sides
        // have had their chroma halved before they meet in BGRA.
        return picture.ConvertedTo(format).ConvertedTo(kPixelFormat_bgra);
    }

    // Must stay declared before mStream: members are initialised in this order, and mStream's
    // initialiser reads mKind.
    const Kind& mKind = GetParam();
    const Samples::Stream mStream =
        mKind.make(Samples::DrawFilm(2, std::max(162, mKind.leastWidth), // of no whole chroma
                                     std::max(90, mKind.leastHeight)));
};

std::vector<Kind> KindsWithResidentFrames() {
    std::vector<Kind> kinds = Samples::Kinds();
    std::erase_if(kinds, [](const Kind& kind) { return !kind.makeResident; });
    return kinds;
}

} // namespace

TEST_P(ResidentFrames, EqualTheDecompressorsInEveryLayout) {
    constexpr double kLeastPSNR = 50; // half floats have 11 bits
    const Samples::DecodedFilm decoded = Samples::Decompress(mKind, mStream);
    for (const PixelFormat& format :
         {kPixelFormat_bgra, kPixelFormat_BGrx, kPixelFormat_Bgrx, kPixelFormat_v210,
          kPixelFormat_nv12, kPixelFormat_p010, kPixelFormat_Yvi7}) {
        const Samples::DecodedFilm film = Samples::ConvertResidentFrames(mKind, mStream, format);
        for (size_t i = 0; i < film.pictures.size(); ++i)
            EXPECT_GT(Samples::PSNR(film.pictures[i].ConvertedTo(kPixelFormat_bgra),
                                    Pass(decoded.pictures[i], format)),
                      kLeastPSNR)
                << format << ", frame " << i;
    }
}

TEST_P(ResidentFrames, DamagedOnesLeaveTheHostsPicture) {
    Samples::Frame cut = mStream.frames.front();
    cut.resize(cut.size() / 2);
    const Tarvel::VideoFrameRef frame = mKind.makeResident(mStream, cut);
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_nv12}) {
        // Nothing is written here before the conversion, so finding kUnwritten in every byte
        // afterwards shows that the failed conversion left the host's memory alone, even in part.
        const Picture picture(format, mStream.width, mStream.height);
        EXPECT_LT(Samples::ConvertToHostFrame(frame, picture), 0);
        EXPECT_EQ(picture.Contents(), Bytes(picture.Size(), Picture::kUnwritten)) << format;
    }
}

// The list of kinds can be empty, and GoogleTest otherwise reports a parameterised suite without
// instances as a failure.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(ResidentFrames); // without such codecs
INSTANTIATE_TEST_SUITE_P(Codecs, ResidentFrames, testing::ValuesIn(KindsWithResidentFrames()),
                         KindTestName);
