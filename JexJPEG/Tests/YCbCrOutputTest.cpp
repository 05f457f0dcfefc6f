// Whatever an image is coded as, eJexJPEGColorYCbCr delivers the colours that it shows.
#include "DecoderHarness.h"
#include "ReferenceDecoder.h"
#include "ReferenceEncoder.h"

#include <gtest/gtest.h>

namespace {

DecodedImage DecodeAs(const Bytes& stream, uint32_t colorType) {
    DecodeSettings settings;
    settings.colorType = colorType;
    return Decode(stream, settings);
}

// The ARGB picture serves as the reference: its colours are converted here and compared with what
// the decoder delivers. Both pictures hold four samples to a pixel.
void ExpectColorsOf(const Bytes& stream) {
    const DecodedImage argb = DecodeAs(stream, eJexJPEGColorARGB);
    const DecodedImage image = DecodeAs(stream, eJexJPEGColorYCbCr);
    ASSERT_EQ(argb.result, 0);
    ASSERT_EQ(image.result, 0);
    for (size_t i = 0; i < image.samples.size(); i += 4) {
        const double red = argb.samples[i + 1], green = argb.samples[i + 2];
        const double blue = argb.samples[i + 3];
        // The JFIF weights; 1.772 is 2 * (1 - 0.114) and 1.402 is 2 * (1 - 0.299). Pure red of 255
        // gives a luma of 76.2, a Cb of 85.0 and a Cr of 255.5, which the tolerance of 1 lets a
        // byte hold.
        const double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
        ASSERT_NEAR(image.samples[i], luma, 1) << i;
        ASSERT_NEAR(image.samples[i + 1], 128 + (blue - luma) / 1.772, 1) << i;
        ASSERT_NEAR(image.samples[i + 2], 128 + (red - luma) / 1.402, 1) << i;
        ASSERT_EQ(image.samples[i + 3], DecodeSettings().background)
            << "the fourth plane isn't ours";
    }
}

TEST(YCbCrOutput, IsConvertedFromWhatIsCodedOtherwise) {
    const CountingMemory memory;
    // Comes before the check for cjpeg because it needs no tool, so it runs even where the rest is
    // skipped.
    ExpectColorsOf(EncodeReference(RareFormat::YCCK, 60, 40));
    if (!HasTool("cjpeg"))
        GTEST_SKIP() << "cjpeg is not installed";
    ExpectColorsOf(MakeStream("cjpeg -rgb -outfile out.jpg in.ppm", 60, 40));
    ExpectColorsOf(MakeStream("cjpeg -outfile out.jpg in.pgm", 60, 40, 1));
}

TEST(YCbCrOutput, IsWhatIsCodedOfAnOrdinaryImage) {
    if (!HasTool("cjpeg"))
        GTEST_SKIP() << "cjpeg is not installed";
    const CountingMemory memory;
    const Bytes stream = MakeStream("cjpeg -outfile out.jpg in.ppm", 60, 40);
    // cjpeg codes a colour picture as YCbCr unless told otherwise, so both ways must give equal
    // results, without any conversion loss.
    EXPECT_EQ(DecodeAs(stream, eJexJPEGColorYCbCr), DecodeAs(stream, eJexJPEGColorNative));
}

} // namespace
