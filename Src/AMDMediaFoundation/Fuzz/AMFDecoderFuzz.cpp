#include "Wendrix/CodecFactory.h"

#include <Samples/FuzzInput.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>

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
    const auto input = Samples::ReadFuzzInput(data, size);
    if (!input)
        return 0;
    const auto& [type, format] = kCodecs[input->stream % std::size(kCodecs)];
    const int width = input->width, height = input->height;
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, CodecVendor::AMD);
    if (decoder->BeginDecompression(width, height, format, {}, {}) != CodecErrorType::None)
        return 0;

    std::atomic<int> taken = 0, answered = 0;
    std::vector<Picture> pictures;
    for (const Samples::Frame& sample : input->samples) {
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
