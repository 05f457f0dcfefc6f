// Samples with start codes or lengths, cut out of the input: first byte codec and form, then a
// length of two bytes before each sample. A sample of length 0 is a flush.
#include "FFmpegBridge/DecodingOrder.h"

#include <algorithm>

using namespace FFmpegBridge;

namespace {

// Reads every visible byte, so that a wrong address shows.
unsigned Sum(const PictureView& picture) {
    unsigned sum = 0;
    for (int plane = 0; plane < 4; ++plane) {
        const PlaneSize size = SizeOfPlane(picture.format, picture.width, picture.height, plane);
        for (int y = 0; y < size.rows; ++y)
            for (size_t at = 0; at < size.rowBytes; ++at)
                sum +=
                    picture
                        .planes[size_t(plane)][picture.rowSteps[size_t(plane)] * y + ptrdiff_t(at)];
    }
    return sum;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::span<const uint8_t> rest(data, size);
    auto take = [&](size_t bytes) {
        const auto taken = rest.first(std::min(bytes, rest.size()));
        rest = rest.subspan(taken.size());
        return taken;
    };
    auto takeSample = [&] {
        const auto length = take(2);
        return length.size() < 2 ? length.first(0) : take(size_t(length[0] << 8 | length[1]));
    };
    if (rest.empty())
        return 0;
    constexpr const char* kCodecs[] = {"h264", "hevc", "mpeg4"};
    const uint8_t choice = take(1)[0];
    CodecSettings settings{.codec = kCodecs[(choice & 0x7F) % 3], .threads = 1};
    if (choice & 0x80) {
        const auto extradata = takeSample();
        settings.extradata.assign(extradata.begin(), extradata.end());
    }
    const auto decoder = DecodingOrder::Open(settings);
    if (!decoder)
        return 0;
    volatile unsigned sum = 0;
    while (!rest.empty()) {
        const auto sample = takeSample();
        if (sample.empty())
            decoder->Flush();
        else
            sum = sum + Sum(decoder->Decode(sample).picture.view);
    }
    return 0;
}
