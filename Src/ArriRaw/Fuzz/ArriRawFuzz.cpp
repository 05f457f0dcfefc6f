// The first byte chooses the coding, the next two the recorded size; the others are a frame.
#include "ArriRaw/ArriRawCodec.h"

#include "ArriRaw/HdeDecoderFactory.h"

#include <ArriImageSDK/Camera.h>
#include <Require.h>
#include <Samples/Picture.h>
#include <Session/HostSession.h>

using namespace Wendrix;
using Samples::Picture;
namespace Coding = ArriImageSdk::Metadata::PictureEssenceCoding;

namespace {

// The position is the first byte of an input. The seed program writes the same numbers, 0 to 4, so
// a change of order gives existing seeds another coding.
constexpr std::string_view kCodings[] = {
    Coding::arriraw_uncompressed_12bit(), Coding::arriraw_uncompressed_13bit(),
    ArriRaw::HdeDecoder::kCoding12Bit, ArriRaw::HdeDecoder::kCoding12BitReverse,
    ArriRaw::HdeDecoder::kCoding13Bit};
constexpr size_t kHeader = 3;

} // namespace

// Inputs too short for the header are passed over; one of exactly three bytes goes on with an
// empty frame.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    if (size < kHeader)
        return 0;
    ArriRawFrameDescription description;
    // The recorded size may be anything from 0 to 255 a side and needn't match the 24 x 16 asked
    // for below. A first byte of 7 picks entry 2, as 7 % 5 is 2.
    description.metadata = ArriImageSdk::DescribeFrame(
        data[1], data[2], {.coding = kCodings[data[0] % std::size(kCodings)]});
    description.isValid = 1;
    static ArriRawDecompressor decompressor; // keeps its transforms for frames of the same size
    decompressor.BeginDecompression(0, 0, {}, {}, {});

    constexpr int kWidth = 24, kHeight = 16;
    const auto format = quonmediatypes::kPixelFormat_BGrx;
    const Picture picture(format, kWidth, kHeight);
    const std::vector<uint8_t> before = picture.Contents();
    KPixHand pixels = picture.Handle();
    // A copy with exactly the frame's length, so that a read past the end leaves the allocation.
    const std::vector<uint8_t> frame(data + kHeader, data + size);
    const CodecErrorType answer =
        decompressor.DecompressPixels(frame.data(), frame.size(), kWidth, kHeight, format, pixels,
                                      {.data = &description, .size = sizeof(description)});
    // Both sides must agree: success has to change the picture, and failure has to leave every
    // byte as it was.
    Require((answer == CodecErrorType::None) == (picture.Contents() != before),
            "a success without a picture, or a failure that left a trace");
    return 0;
}
