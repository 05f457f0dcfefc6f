// The first byte chooses the pixel format, the others are a sample of 64 x 48 pixels.
#include "Wendrix/Cineform.h"
#include "Wendrix/CodecFactory.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>
#include <iterator>

using namespace Wendrix;
using namespace quonmediatypes;
using Samples::Picture;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int kWidth = 64, kHeight = 48;
    constexpr PixelFormat kFormats[] = {kPixelFormat_bgra, kPixelFormat_Argb, kPixelFormat_v210,
                                        kPixelFormat_yuy2};
    // Made once and kept for all inputs, so the decoder is reused from one sample to the next. The
    // session comes first and therefore outlives the decompressor.
    static const Session::HostSession session;
    static const auto decompressor = [] {
        std::shared_ptr<DecompressorBase> made;
        CodecFactory::MakeDecompressor(CodecType::Cineform, made, CodecVendor::Software);
        made->BeginDecompression(kWidth, kHeight, kPixelFormat_bgra, {}, {});
        return made;
    }();
    // Without a first byte there is nothing to choose a format by, and size - 1 would wrap around.
    if (size == 0)
        return 0;
    const uint8_t* const sample = data + 1;
    std::vector<KrPixelFormat> formats;
    char fieldType = 0;
    bool arePicturesIndependent = true;
    FillCineformHeaderInfo(sample, int32_t(size - 1), formats, fieldType, arePicturesIndependent);
    // Two formats are appended for any sample, however damaged, and the field type stays within 0
    // to 3.
    if (formats.size() < 2 || fieldType > 3)
        std::abort();

    // The remainder keeps every byte in range: 6 gives entry 2, v210.
    const PixelFormat& format = kFormats[data[0] % std::size(kFormats)];
    // Both pictures are made alike; the second is never decoded into and shows what the first held
    // before.
    const Picture picture(format, kWidth, kHeight), untouched(format, kWidth, kHeight);
    KPixHand pixels = picture.Handle();
    if (decompressor->DecompressPixels(sample, size - 1, kWidth, kHeight, format, pixels, {}) !=
            CodecErrorType::None &&
        picture.Contents() != untouched.Contents())
        std::abort(); // a failure leaves no trace
    return 0;
}
