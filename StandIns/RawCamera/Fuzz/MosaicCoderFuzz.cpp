// Bits, width and height in a byte each, then coded samples.
#include "RawCamera/MosaicCoder.h"

#include <Require.h>

#include <algorithm>

using namespace RawCamera;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3)
        return 0;
    // Every input gives a valid size: 1 to 16 bits, 2 to 257 columns and 2 to 17 rows. The bytes
    // 11, 0, 0 mean 12 bits and 2 x 2 samples.
    const int32_t bits = data[0] % 16 + 1, width = data[1] + 2, height = data[2] % 16 + 2;
    const std::vector<uint8_t> coded(data + 3, data + size); // a sanitizer sees its end
    Mosaic mosaic{width, height, ColorFilter::RGGB, {}};
    mosaic.samples.resize(size_t(width) * size_t(height));
    // Refusing damaged data is a right answer; what follows holds for accepted data.
    if (!DecodeMosaic(coded, bits, mosaic.samples.data(), width, width, height))
        return 0;
    Require(coded.size() >= LeastCodedBytes(width, height), "fewer bytes than possible");
    Require(std::ranges::all_of(mosaic.samples, [&](uint16_t s) { return s >> bits == 0; }),
            "a sample with too many bits");

    // Samples are compared, not bytes: `coded` may have ignored bytes behind its last row, which
    // `again` lacks.
    std::vector<uint8_t> again;
    EncodeMosaic(mosaic, bits, again);
    std::vector<uint16_t> samples(mosaic.samples.size());
    Require(DecodeMosaic(again, bits, samples.data(), width, width, height) &&
                samples == mosaic.samples,
            "other samples after coding them again");
    return 0;
}
