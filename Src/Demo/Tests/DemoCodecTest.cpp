#include "CodecTest.h"

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;

using DemoCodec = CodecTest;

TEST_F(DemoCodec, TakesOnlyFramesThatFit) {
    const auto decompressor = MakeDecompressor(CodecType::Demo);
    const Picture pixels(kPixelFormat_bgra, 8, 4);
    const Bytes before = pixels.Contents();
    for (const size_t size : {size_t(0), pixels.Size() + 1})
        EXPECT_EQ(Decompress(*decompressor, Bytes(size), 8, 4, kPixelFormat_bgra, pixels),
                  CodecErrorType::InvalidArgument);
    EXPECT_EQ(pixels.Contents(), before);
    EXPECT_EQ(Decompress(*decompressor, Bytes(pixels.Size()), 8, 4, kPixelFormat_bgra, pixels),
              CodecErrorType::None);
    EXPECT_EQ(pixels.Contents(), Bytes(pixels.Size()));
}
