// What comes back of a film that cameras recorded: one colour a pixel, in their own codes.
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

using namespace Wendrix;
using Samples::Kind;

namespace {

using CameraFrames = KindTest;

std::vector<Kind> CameraKinds() {
    std::vector<Kind> kinds = Samples::Kinds();
    std::erase_if(kinds, [](const Kind& kind) {
        return std::string_view(kind.writer) != Samples::kSimulatedCamera;
    });
    return kinds;
}

} // namespace

// Edges are what debayering can't restore.
TEST_P(CameraFrames, StayCloseToTheOriginal) {
    const Picture original = Samples::DrawFrame(0, 1920, 1080);
    const Samples::Stream stream = GetParam().make({original});
    Samples::BegunDecompressor decompressor(GetParam(), stream);
    for (const auto& [factor, leastPSNR] : {std::pair{1, 44}, {2, 42}}) {
        const Picture picture(decompressor.Format(), 1920 / factor, 1080 / factor);
        ASSERT_EQ(decompressor.Decode(stream.frames.front(), picture), CodecErrorType::None);
        EXPECT_GE(Samples::PSNR(Samples::Reduced(original, factor),
                                picture.ConvertedTo(original.Format())),
                  leastPSNR)
            << "1/" << factor;
    }
}

GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(CameraFrames); // without such codecs
INSTANTIATE_TEST_SUITE_P(Codecs, CameraFrames, testing::ValuesIn(CameraKinds()), KindTestName);
