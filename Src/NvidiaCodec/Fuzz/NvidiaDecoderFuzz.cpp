// The kind of stream, width and height in a byte each, then samples with their lengths in two
// bytes.
#include "Wendrix/CodecFactory.h"

#include <NvidiaVideoSDK/Machine.h>
#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <algorithm>
#include <cstdlib>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;
using Samples::Picture;

namespace {

struct Host {
    NvidiaVideoSDK::Machine machine;
    Session::HostSession session;
};

constexpr std::pair<CodecType, PixelFormat> kStreams[] = {
    {CodecType::H264, kPixelFormat_nv12},      {CodecType::AVC, kPixelFormat_p010},
    {CodecType::AVCIntra, kPixelFormat_sv22},  {CodecType::HEVC, kPixelFormat_nv12},
    {CodecType::HEVCIntra, kPixelFormat_p010},
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Host host;
    if (size < 3)
        return 0;
    const auto& [type, format] = kStreams[data[0] % std::size(kStreams)];
    const int width = data[1], height = data[2];
    std::shared_ptr<DecompressorBase> decoder;
    if (CodecFactory::MakeDecompressor(type, decoder, CodecVendor::NVIDIA) != CodecErrorType::None)
        std::abort();
    if (decoder->BeginDecompression(width, height, format, {}, {}) != CodecErrorType::None)
        return 0;

    CompressedSamples samples;
    std::vector<Picture> pictures;
    std::vector<KPixHand> frames;
    const uint8_t* const end = data + size;
    for (data += 3; end - data > 2;) {
        const ptrdiff_t length = std::min<ptrdiff_t>(data[0] << 8 | data[1], end - data - 2);
        // Nothing lies behind it.
        const auto bytes = std::make_shared<std::vector<uint8_t>>(data + 2, data + 2 + length);
        samples.push_back(std::make_shared<RecycledMemory>());
        samples.back()->AttachToExternalBuffer(bytes->data(), bytes->size(), bytes);
        frames.push_back(pictures.emplace_back(format, width, height).Handle());
        data += 2 + length;
    }
    size_t completed = 0;
    decoder->DecompressPixelsMultipleSamplesAsync(
        [&](CodecErrorType answer, KPixHand frame) {
            if (frame != frames[completed])
                std::abort();
            const Picture& picture = pictures[completed++];
            if (answer != CodecErrorType::None &&
                picture.Contents() != std::vector(picture.Size(), Picture::kUnwritten))
                std::abort();
        },
        samples, width, height, format, frames, {});
    if (completed != frames.size())
        std::abort();
    return 0;
}
