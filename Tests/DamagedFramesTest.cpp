// What every decompressor owes its host when a frame is damaged: no memory but the picture's is
// written, none but the frame's is read, and a success means a picture.
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

extern "C" {
#include <libavutil/log.h>
}

#include <algorithm>
#include <climits>
#include <optional>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using Samples::Kind;

namespace {

constexpr int kGuard = 6; // columns to the right of the picture

// Makes one small frame of a kind for the tests to damage. Decodes holds the checks that apply
// whatever the outcome, so the tests ignore its answer: a damaged frame may be refused or decoded.
class DamagedFrames : public KindTest {
protected:
    void SetUp() override {
        av_log_set_level(AV_LOG_QUIET); // it finds more damage than a log can hold
        const Kind& kind = GetParam();
        if (std::shared_ptr<DecompressorBase> made;
            CodecFactory::MakeDecompressor(kind.type, made, kind.vendor) != CodecErrorType::None)
            GTEST_SKIP() << "the library only writes these frames";
        mWidth = std::max(36, kind.leastWidth);
        mHeight = std::max(20, kind.leastHeight);
        mStream = kind.make(Samples::DrawFilm(1, mWidth, mHeight));
        mFrame = mStream.frames.front();
        mDecompressor.emplace(kind, mStream);
        // If the intact frame were refused too, refusing the damaged ones would prove nothing.
        ASSERT_TRUE(Decodes(mFrame));
    }

    bool Decodes(const Bytes& frame) { return Decodes(frame, mWidth, mHeight); }

    // The buffer keeps the size of the fixture's picture whatever width and height claim, so that
    // a decompressor that believes a wrong size can be caught writing into the guard. A byte
    // counts as written when it is no longer kUnwritten.
    bool Decodes(const Bytes& frame, int width, int height) {
        const PixelFormat& format = mDecompressor->Format();
        const Picture pixels(format, mWidth + mGuard, mHeight);
        const Bytes exact = frame; // so that a sanitizer sees what is read behind it
        const bool succeeds =
            mDecompressor->Decode({&exact, 1}, {&pixels, 1}, width, height) == CodecErrorType::None;

        // Of formats in three planes nothing is larger than the picture.
        const auto rowBytes = size_t(std::abs(pixels.RowStep()));
        // The smaller of the two, so that row + used can't pass the end of the row. Where they are
        // equal, nothing is left to check.
        const size_t used =
            std::min(rowBytes, size_t(UncompressedPixelFormatRowBytes(format, mWidth)));
        for (int y = 0; y < mHeight; ++y) {
            const uint8_t* const row = pixels.Row(y);
            EXPECT_TRUE(std::all_of(row + used, row + rowBytes, [](uint8_t byte) {
                return byte == Picture::kUnwritten;
            })) << y;
        }
        const bool isChanged = pixels.Contents() != Bytes(pixels.Size(), Picture::kUnwritten);
        EXPECT_TRUE(isChanged || !succeeds) << "a success without a picture";
        return succeeds;
    }

    // Kinds that need exact frames get no guard, as it makes the buffer wider than the picture.
    const int mGuard = GetParam().needsExactFrames ? 0 : kGuard;
    int mWidth = 0;
    int mHeight = 0;
    Samples::Stream mStream;
    Bytes mFrame;
    std::optional<Samples::BegunDecompressor> mDecompressor;
};

// Rows that are stored as they are have no damage to find.
std::vector<Kind> CompressedKinds() {
    std::vector<Kind> kinds = SmallKinds();
    std::erase_if(kinds, [](const Kind& kind) { return kind.onlyCopies; });
    return kinds;
}

} // namespace

TEST_P(DamagedFrames, CutAnywhere) {
    // Starts with an empty frame and tries each size up to 200, then every 37th: 237, 274 and so
    // on.
    for (size_t size = 0; size < mFrame.size(); size += size < 200 ? 1 : 37) {
        Decodes({mFrame.begin(), mFrame.begin() + long(size)});
        ASSERT_FALSE(HasFailure()) << "cut to " << size;
    }
}

TEST_P(DamagedFrames, EveryFieldOfTheHeaders) {
    // Keeps the widest field inside the frame: of 100 bytes the last position is 95, and 4 bytes
    // from there end at 98. A frame of fewer than 4 bytes would make the subtraction wrap around.
    const size_t headers = std::min<size_t>(mFrame.size() - 4, 200);
    for (size_t position = 0; position < headers; ++position)
        for (const size_t bytes : {1, 2, 4}) {
            const auto expectSound = [&](const char* value, const Bytes& damaged) {
                Decodes(damaged);
                ASSERT_FALSE(HasFailure()) << bytes << " bytes at " << position << ": " << value;
            };
            Bytes damaged = mFrame;
            const auto field = damaged.begin() + long(position), end = field + long(bytes);
            std::fill(field, end, 0);
            expectSound("0", damaged);
            // The field is zero by now, so this is a 1 with the highest byte first: 00 00 00 01 in
            // 4 bytes. Read the other way round it is 0x01000000.
            end[-1] = 1;
            expectSound("1", damaged);
            std::fill(field, end, 0xFF);
            expectSound("all ones", damaged);
            // Back to the intact frame, as the field's old value is wanted. Only its last byte
            // grows, so 0xFF becomes 0 without a carry.
            damaged = mFrame;
            ++damaged[position + bytes - 1];
            expectSound("larger by one", damaged);
        }
}

TEST_P(DamagedFrames, AnyBytes) {
    // The fixed seed gives the same damage in each run, so a round that failed can be found again
    // by its number.
    std::mt19937 random(7);
    for (int round = 0; round < 3000; ++round) {
        Bytes damaged = mFrame;
        for (int changes = 1 + int(random() % 4); changes > 0; --changes)
            damaged[random() % damaged.size()] = uint8_t(random());
        Decodes(damaged);
        ASSERT_FALSE(HasFailure()) << "round " << round;
    }
}

TEST_P(DamagedFrames, AnyMetadata) {
    if (!mStream.frameMetadata)
        return; // frames of this kind have none
    const auto* const bytes = reinterpret_cast<const uint8_t*>(mStream.frameMetadata->Data());
    // A copy, since mStream.frameMetadata is replaced in each round and the damage must not add
    // up.
    const Bytes metadata(bytes, bytes + mStream.frameMetadata->Size());
    std::mt19937 random(11);
    for (int round = 0; round < 500; ++round) {
        Bytes damaged = metadata;
        // Odd rounds overwrite one byte; even ones cut the end off, possibly down to nothing.
        if (round % 2)
            damaged[random() % damaged.size()] = uint8_t(random());
        else
            damaged.resize(random() % damaged.size());
        mStream.frameMetadata = Samples::ToMemory(damaged);
        // The metadata comes in with the stream when a decompressor is made, so each round needs a
        // new one. The frame itself stays intact.
        mDecompressor.emplace(GetParam(), mStream);
        Decodes(mFrame);
        ASSERT_FALSE(HasFailure()) << "round " << round;
    }
}

TEST_P(DamagedFrames, PicturesOfNoOrAnySize) {
    // Nothing is expected but what Decodes checks, so a success with a width of 0 would still have
    // to write something. INT_MAX overflows 32 bits once multiplied by the width, and INT_MIN has
    // no positive counterpart in an int.
    for (const auto& [width, height] : {std::pair{0, mHeight},
                                        {mWidth, 0},
                                        {-mWidth, mHeight},
                                        {mWidth, -mHeight},
                                        {INT_MIN, INT_MIN},
                                        {1, 1},
                                        {mWidth, INT_MAX}})
        Decodes(mFrame, width, height);
}

INSTANTIATE_TEST_SUITE_P(Codecs, DamagedFrames, testing::ValuesIn(CompressedKinds()), KindTestName);
