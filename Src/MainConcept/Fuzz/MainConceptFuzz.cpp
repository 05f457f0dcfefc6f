// Codec, width and height in a byte each, then samples with their lengths in two bytes.
#include "Wendrix/CodecFactory.h"
#include "Wendrix/MainConcept.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>

using namespace Wendrix;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_uyv7;
using Samples::Picture;

namespace {

constexpr std::pair<CodecType, CodecVendor> kCodecs[] = {
    {CodecType::H264, CodecVendor::MainConcept},
    {CodecType::HEVC, CodecVendor::MainConcept},
    {CodecType::AVCIntra, CodecVendor::MainConcept},
    {CodecType::HEVCIntra, CodecVendor::MainConcept},
    {CodecType::MPEG2Intra, CodecVendor::Software},
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    if (size < 3 || data[1] == 0 || data[2] == 0)
        return 0;
    const auto& [type, vendor] = kCodecs[data[0] % std::size(kCodecs)];
    const int width = data[1], height = data[2];
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, vendor);
    decoder->BeginDecompression(width, height, {}, MakeMainConceptIntraCodecParams(0), {});

    const uint8_t* const end = data + size;
    for (data += 3; end - data > 2;) {
        const ptrdiff_t length = std::min<ptrdiff_t>(data[0] << 8 | data[1], end - data - 2);
        const std::vector<uint8_t> sample(data + 2, data + 2 + length); // nothing lies behind it
        data += 2 + length;
        const Picture picture(kPixelFormat_uyv7, width, height);
        KPixHand output = picture.Handle();
        const CodecErrorType answer = decoder->DecompressPixels(
            sample.data(), sample.size(), width, height, kPixelFormat_uyv7, output, {});
        if (answer != CodecErrorType::None &&
            picture.Contents() != std::vector(picture.Size(), Picture::kUnwritten))
            std::abort();
    }
    return 0;
}
