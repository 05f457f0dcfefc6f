/*
 * Feeds fuzzed streams to the NVIDIA decoder and aborts where it breaks its promises. Each
 * readable input gets a new decoder, one picture for each sample, and a single call for all of
 * them. The decoder may refuse to begin or fail a sample, but it must answer once for each frame,
 * in order, and leave the picture of a failed one unwritten.
 */
#include "Wendrix/CodecFactory.h"

#include <NvidiaVideoSDK/Machine.h>
#include <Samples/FuzzInput.h>
#include <Session/HostSession.h>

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
    // Built at the first input and shared by all later ones in the process.
    static const Host host;
    const auto input = Samples::ReadFuzzInput(data, size);
    if (!input)
        return 0;
    // The remainder keeps the row inside the table: 7 gives row 2, AVCIntra with sv22.
    const auto& [type, format] = kStreams[input->stream % std::size(kStreams)];
    const int width = input->width, height = input->height;
    std::shared_ptr<DecompressorBase> decoder;
    if (CodecFactory::MakeDecompressor(type, decoder, CodecVendor::NVIDIA) != CodecErrorType::None)
        std::abort();
    if (decoder->BeginDecompression(width, height, format, {}, {}) != CodecErrorType::None)
        return 0;

    CompressedSamples samples;
    std::vector<Picture> pictures;
    std::vector<KPixHand> frames;
    for (const Samples::Frame& sample : input->samples) {
        const auto bytes = std::make_shared<Samples::Frame>(sample);
        samples.push_back(std::make_shared<RecycledMemory>());
        samples.back()->AttachToExternalBuffer(bytes->data(), bytes->size(), bytes);
        // The handle is taken while the vector still grows, so a Picture has to keep its handle
        // when it is moved.
        frames.push_back(pictures.emplace_back(format, width, height).Handle());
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
    // All answers have to be there when the call returns, despite its name.
    if (completed != frames.size())
        std::abort();
    return 0;
}
