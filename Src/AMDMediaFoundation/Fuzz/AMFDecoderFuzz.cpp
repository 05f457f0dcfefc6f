// Codec, width and height in a byte each, then samples with their lengths in two bytes.
#include "Wendrix/CodecFactory.h"

#include <Samples/Machine.h>
#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iterator>

using namespace Wendrix;
using Samples::Picture;

namespace {

constexpr std::pair<CodecType, quonmediatypes::PixelFormat> kCodecs[] = {
    {CodecType::H264, quonmediatypes::kPixelFormat_nv12},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_nv12},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_p010},
    {CodecType::M4V, quonmediatypes::kPixelFormat_Yvi7},
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto hardware = Samples::InstallHardware();
    static const Session::HostSession session;
    if (size < 3)
        return 0;
    const auto& [type, format] = kCodecs[data[0] % std::size(kCodecs)];
    const int width = data[1], height = data[2];
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, CodecVendor::AMD);
    if (decoder->BeginDecompression(width, height, format, {}, {}) != CodecErrorType::None)
        return 0;

    std::atomic<int> taken = 0, answered = 0;
    std::vector<Picture> pictures;
    const uint8_t* const end = data + size;
    for (data += 3; end - data > 2;) {
        const ptrdiff_t length = std::min<ptrdiff_t>(data[0] << 8 | data[1], end - data - 2);
        const std::vector<uint8_t> sample(data + 2, data + 2 + length); // nothing lies behind it
        data += 2 + length;
        KPixHand output = pictures.emplace_back(format, width, height).Handle();
        const auto answer = [&](CodecErrorType, KPixHand) {
            ++answered;
            answered.notify_all();
        };
        taken += decoder->DecompressPixelsAsync(answer, sample.data(), sample.size(), width, height,
                                                format, output, {}) == CodecErrorType::None;
    }
    for (int count = answered; count < taken; count = answered)
        answered.wait(count);
    decoder->EndDecompression();
    if (answered != taken)
        std::abort();
    return 0;
}
