/*
 * Feeds fuzz input to one of five decompressors and aborts if a sample that was refused has
 * changed the output picture. Input that cannot be read, or has an empty side, is skipped.
 */
#include "Wendrix/CodecFactory.h"
#include "Wendrix/MainConcept.h"

#include <Samples/FuzzInput.h>
#include <Session/HostSession.h>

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
    // Static, so the session is set up on the first input and kept for the later ones.
    static const Session::HostSession session;
    const auto input = Samples::ReadFuzzInput(data, size);
    if (!input || input->width == 0 || input->height == 0)
        return 0;
    // The remainder makes any stream number valid: 7 % 5 is 2, which picks AVCIntra.
    const auto& [type, vendor] = kCodecs[input->stream % std::size(kCodecs)];
    const int width = input->width, height = input->height;
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, vendor);
    decoder->BeginDecompression(width, height, {}, MakeMainConceptIntraCodecParams(0), {});

    // One decoder takes all samples of an input, so what earlier samples left in it can affect
    // later ones. The picture is new each time, which ties a change to the sample that made it.
    for (const Samples::Frame& sample : input->samples) {
        const Picture picture(kPixelFormat_uyv7, width, height);
        KPixHand output = picture.Handle();
        const CodecErrorType answer = decoder->DecompressPixels(
            sample.data(), sample.size(), width, height, kPixelFormat_uyv7, output, {});
        // On an error every byte must still hold the fill value; abort makes the fuzzer report the
        // input.
        if (answer != CodecErrorType::None &&
            picture.Contents() != std::vector(picture.Size(), Picture::kUnwritten))
            std::abort();
    }
    return 0;
}
