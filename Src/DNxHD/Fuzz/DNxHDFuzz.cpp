// The first byte chooses the id and the request, the others are a frame of 256 x 120 pixels.
#include "Wendrix/CodecFactory.h"
#include "Wendrix/DNxHD.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>
#include <map>

using namespace Wendrix;
using namespace quonmediatypes;
using Samples::Picture;

namespace {

constexpr int kWidth = 256, kHeight = 120;

std::shared_ptr<DecompressorBase> BeginDecompression(DNX_CompressionID_t id) {
    std::shared_ptr<DecompressorBase> made;
    CodecFactory::MakeDecompressor(CodecType::DNxHD, made, CodecVendor::Software);
    const CodecParameters parameters =
        MakeDNxHDCodecParams(kPixelFormat_uyv7, id, 1, DnxAlphaType::None);
    // Begun with one format, though later calls may ask for another. A failure here has nothing to
    // do with the input, so it stops the run at once.
    if (made->BeginDecompression(kWidth, kHeight, kPixelFormat_VUYA, parameters, {}) !=
        CodecErrorType::None)
        std::abort();
    return made;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    // Kept from one input to the next, one for each id, so whatever an earlier frame leaves behind
    // meets the later ones.
    static std::map<int, std::shared_ptr<DecompressorBase>> decompressors;
    // One byte for the request and at least one for the frame.
    if (size < 2)
        return 0;
    // The division and remainder bind before the shift: a first byte of 10 gives id 1270 and 1 <<
    // 2, a reduction of 4 and a picture of 64 x 30.
    const int id = 1270 + data[0] % 5, reduction = 1 << data[0] / 5 % 3;
    const PixelFormat format = data[0] & 0x80 ? kPixelFormat_VUYA : kPixelFormat_bgra;
    auto& decompressor = decompressors[id];
    if (!decompressor)
        decompressor = BeginDecompression(id);
    const int width = kWidth / reduction, height = kHeight / reduction;
    const auto decode = [&](const Picture& picture) {
        KPixHand handle = picture.Handle();
        return decompressor->DecompressPixels(data + 1, size - 1, width, height, format, handle,
                                              {});
    };

    // A picture comes from the frame alone, and a failure leaves no trace.
    const Picture dark(format, width, height, 0), bright(format, width, height, 255);
    const CodecErrorType answer = decode(dark);
    const Picture untouched(format, width, height, 0);
    // After a success both pictures must be equal in spite of their different fill, so each byte
    // has to be written. After a failure the dark one must still look like a new one.
    const Picture& other = answer == CodecErrorType::None ? bright : untouched;
    // The second decoding has to stand on the left, as it fills the bright picture before the
    // contents are compared.
    if (decode(bright) != answer || dark.Contents() != other.Contents())
        std::abort();
    return 0;
}
