// The first four bytes are width and height of the picture, its format and how the fields lie; then
// one or two codestreams.
#include "Kakadu/KakaduFormats.h"
#include "Wendrix/CodecFactory.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>
#include <iterator>

using namespace Wendrix;
using Samples::Picture;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    static const auto decompressor = [] {
        std::shared_ptr<DecompressorBase> made;
        CodecFactory::MakeDecompressor(CodecType::Kakadu, made, CodecVendor::Software);
        return made;
    }();
    if (size < 4 || data[0] == 0 || data[1] == 0)
        return 0;
    const int width = data[0], height = data[1];
    const auto& format = Kakadu::kFrameFormats[data[2] % std::size(Kakadu::kFrameFormats)].format;
    quoncore::proplist::PropList properties;
    properties.SetValue("KakaduComponentOrder", uint32_t(0x03000102));
    properties.SetValue("KakaduFieldType", uint32_t(data[3] & 3));
    const int reduction = data[3] >> 2 & 3;
    decompressor->BeginDecompression(width << reduction, height << reduction, format, {},
                                     properties);

    // A failure leaves no trace.
    const Picture picture(format, width, height), untouched(format, width, height);
    KPixHand handle = picture.Handle();
    if (decompressor->DecompressPixelsWithSettings(data + 4, size - 4, width, height, format,
                                                   handle, {}) != CodecErrorType::None &&
        picture.Contents() != untouched.Contents())
        std::abort();
    return 0;
}
