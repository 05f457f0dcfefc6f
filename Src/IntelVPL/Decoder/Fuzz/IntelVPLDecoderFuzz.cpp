/*
 * Plays a host that decodes one fuzz input with the Intel decoder. The input's stream number picks
 * codec and format, its first sample serves as parameter sets, and then each sample goes in by a
 * call of its own with a fresh frame. At the end the accepted calls must match the completions
 * exactly, or the process aborts.
 */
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

// Indexed by the stream number modulo 4: stream 6 gives entry 2, HEVC with p010.
constexpr std::pair<CodecType, quonmediatypes::PixelFormat> kCodecs[] = {
    {CodecType::H264, quonmediatypes::kPixelFormat_Yvi7},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_nv12},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_p010},
    {CodecType::HEVC, quonmediatypes::kPixelFormat_Y210},
};

} // namespace

// The first sample is the stream's header, too.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto hardware = Samples::InstallHardware();
    static const Session::HostSession session;
    const auto input = Samples::ReadFuzzInput(data, size);
    if (!input || input->samples.empty())
        return 0;
    const auto& [type, format] = kCodecs[input->stream % std::size(kCodecs)];
    const int width = input->width, height = input->height;
    const Samples::Frame& header = input->samples.front();
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, CodecVendor::Intel);
    if (decoder->BeginDecompression(width, height, format, {header.begin(), header.end()}, {}) !=
        CodecErrorType::None)
        return 0;

    std::atomic<int> taken = 0, answered = 0;
    std::vector<Picture> pictures;
    for (const Samples::Frame& frame : input->samples) {
        const auto sample = quoncore::allocator::RecycledMemory::Create(frame.size());
        std::copy(frame.begin(), frame.end(), reinterpret_cast<uint8_t*>(sample->Data()));
        const auto answer = [&](CodecErrorType, KPixHand) {
            ++answered;
            answered.notify_all();
        };
        // A completion may run before its call is counted here, so the two counts are compared
        // only after the loop.
        taken += decoder->DecompressPixelsMultipleSamplesAsync(
                     answer, {sample}, width, height, format,
                     {pictures.emplace_back(format, width, height).Handle()},
                     {}) == CodecErrorType::None;
    }
    // Sleeps only while the count is still the one just read: with 3 taken and 1 answered it waits
    // for the 1 to change, then looks again.
    for (int count = answered; count < taken; count = answered)
        answered.wait(count);
    decoder.reset();
    // The wait has ruled out too few answers. A difference now means a second answer, or one for a
    // refused sample, even if it came during the decoder's release.
    if (answered != taken)
        std::abort();
    return 0;
}
