// What every decompressor owes its host when a frame is damaged: no memory but the picture's is
// written, none but the frame's is read, and a success means a picture.
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

extern "C" {
#include <libavutil/log.h>
}

#include <climits>
#include <cstring>
#include <optional>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using Samples::Kind;

namespace {

constexpr int kGuard = 6; // columns to the right of the picture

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
        const Samples::Stream stream = kind.make(Samples::DrawFilm(1, mWidth, mHeight));
        mFrame = stream.frames.front();
        mDecompressor.emplace(kind, stream);
        ASSERT_TRUE(Decodes(mFrame));
    }

    bool Decodes(const Bytes& frame) { return Decodes(frame, mWidth, mHeight); }

    bool Decodes(const Bytes& frame, int width, int height) {
        const PixelFormat& format = mDecompressor->Format();
        const Picture pixels(format, mWidth + mGuard, mHeight);
        const Bytes exact = frame; // so that a sanitizer sees what is read behind it
        const bool succeeds =
            mDecompressor->Decode({&exact, 1}, {&pixels, 1}, width, height) == CodecErrorType::None;

        const auto used = size_t(UncompressedPixelFormatRowBytes(format, mWidth));
        const Bytes untouched(size_t(std::abs(pixels.RowStep())), Picture::kUnwritten);
        bool isChanged = false;
        for (int y = 0; y < mHeight; ++y) {
            const uint8_t* const row = pixels.Row(y);
            EXPECT_EQ(std::memcmp(row + used, untouched.data(), untouched.size() - used), 0) << y;
            isChanged |= std::memcmp(row, untouched.data(), used) != 0;
        }
        EXPECT_TRUE(isChanged || !succeeds) << "a success without a picture";
        return succeeds;
    }

    const int mGuard = GetParam().needsExactFrames ? 0 : kGuard;
    int mWidth = 0;
    int mHeight = 0;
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
    for (size_t size = 0; size < mFrame.size(); size += size < 200 ? 1 : 37) {
        Decodes({mFrame.begin(), mFrame.begin() + long(size)});
        ASSERT_FALSE(HasFailure()) << "cut to " << size;
    }
}

TEST_P(DamagedFrames, EveryFieldOfTheHeaders) {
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
            end[-1] = 1;
            expectSound("1", damaged);
            std::fill(field, end, 0xFF);
            expectSound("all ones", damaged);
            damaged = mFrame;
            ++damaged[position + bytes - 1];
            expectSound("larger by one", damaged);
        }
}

TEST_P(DamagedFrames, AnyBytes) {
    std::mt19937 random(7);
    for (int round = 0; round < 3000; ++round) {
        Bytes damaged = mFrame;
        for (int changes = 1 + int(random() % 4); changes > 0; --changes)
            damaged[random() % damaged.size()] = uint8_t(random());
        Decodes(damaged);
        ASSERT_FALSE(HasFailure()) << "round " << round;
    }
}

TEST_P(DamagedFrames, PicturesOfNoOrAnySize) {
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
