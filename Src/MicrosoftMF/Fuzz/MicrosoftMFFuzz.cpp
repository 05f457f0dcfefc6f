/*
 * Feeds arbitrary input to the decompressors and checks one rule: a frame has been written exactly
 * when its decoding was reported as a success. The input picks one of four decoders, a size and
 * the samples. Those of Media Foundation run through DecodeRun, which collects the answers of
 * completion functions; the software one answers each call at once.
 */
#include "Wendrix/CodecFactory.h"

#include <Require.h>
#include <Samples/FuzzInput.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <span>

using namespace Wendrix;
using quonmediatypes::PixelFormat;
using Samples::Picture;
using enum CodecErrorType;

namespace {

struct Decoder {
    CodecType type;
    PixelFormat format;
    CodecVendor vendor = CodecVendor::MediaFoundation;
};
// The input's stream number modulo 4 picks the entry: 6 gives HEVC in p010. Another order of the
// table changes what a stored input tests.
const Decoder kDecoders[] = {
    {CodecType::H264, quonmediatypes::kPixelFormat_nv12},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_nv12},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_p010},
    {CodecType::ProResRAW, quonmediatypes::kPixelFormat_BGrx, CodecVendor::Software},
};

bool HasPicture(const Picture& picture) {
    // A frame counts as empty as long as each of its bytes still has the filling value.
    return !std::ranges::all_of(picture.Contents(),
                                [](uint8_t byte) { return byte == Picture::kUnwritten; });
}

void DecodeRun(DecompressorBase& decoder, std::span<const Samples::Frame> samples,
               std::span<const Picture> pictures) {
    std::map<KPixHand, CodecErrorType> reports;
    size_t taken = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const auto sample = quoncore::allocator::RecycledMemory::Create(samples[i].size());
        std::ranges::copy(std::as_bytes(std::span(samples[i])), sample->Data());
        taken +=
            decoder.DecompressPixelsMultipleSamplesAsync(
                [&](CodecErrorType answer, KPixHand frame) { reports[frame] = answer; }, {sample},
                pictures[i].Width(), pictures[i].Height(), {}, {pictures[i].Handle()}, {}) == None;
    }
    // Returns after the last completion function, so the reports can be read here without a lock.
    // The caller's pictures are destroyed before its decoder, which has to be through with them by
    // then.
    decoder.EndDecompression();
    // Each sample has a frame of its own, so the map should hold one entry for each that was taken
    // and none for a refused one.
    Require(reports.size() == taken, "a frame that nobody hears of");
    for (const Picture& picture : pictures)
        if (const auto report = reports.find(picture.Handle()); report != reports.end())
            Require((report->second == None) == HasPicture(picture), "a success without a picture");
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Made once for all runs, the hardware before the session; at exit they go in reverse order.
    static const auto hardware = Samples::InstallHardware();
    static const Session::HostSession session;
    const auto input = Samples::ReadFuzzInput(data, size);
    if (!input)
        return 0;
    const auto& [type, format, vendor] = kDecoders[input->stream % std::size(kDecoders)];
    const int width = input->width, height = input->height;
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, vendor);
    quoncore::proplist::PropList properties;
    properties.SetValue("DecodeWidth", width);
    properties.SetValue("DecodeHeight", height);
    // A refusal is a proper answer, so it ends the run without a complaint.
    if (decoder->BeginDecompression(width, height, format, {}, properties) != None)
        return 0;

    std::vector<Picture> pictures;
    for (size_t i = 0; i < input->samples.size(); ++i)
        pictures.emplace_back(format, width, height);
    if (vendor == CodecVendor::MediaFoundation) {
        DecodeRun(*decoder, input->samples, pictures);
        return 0;
    }
    for (size_t i = 0; i < pictures.size(); ++i) {
        const Samples::Frame& frame = input->samples[i];
        KPixHand output = pictures[i].Handle();
        const CodecErrorType answer = decoder->DecompressPixels(frame.data(), frame.size(), width,
                                                                height, format, output, {});
        Require((answer == None) == HasPicture(pictures[i]), "a success without a picture");
    }
    return 0;
}
