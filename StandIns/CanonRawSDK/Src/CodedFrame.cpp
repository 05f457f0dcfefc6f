#include "CodedFrame.h"

#include <RawCamera/MosaicCoder.h>

#include <algorithm>

namespace CanonRawSDK {
namespace {

constexpr size_t kHeaderSize = 12;

void MakeFiner(uint16_t* samples, ptrdiff_t step, int32_t width, int32_t height) {
    for (int32_t y = 0; y < height; ++y, samples += step)
        for (int32_t x = 0; x < width; ++x)
            samples[x] = uint16_t(samples[x] << kFinerBits);
}

} // namespace

bool ReadSamples(Bytes frame, uint32_t width, uint32_t height, uint32_t scale, uint16_t* samples,
                 ptrdiff_t step) {
    if (frame.size() < kHeaderSize || NumberAt<uint32_t>(frame, 0) != kFrameMark ||
        NumberAt<uint32_t>(frame, 4) != width || NumberAt<uint32_t>(frame, 8) != height)
        return false;
    const Bytes coded = frame.subspan(kHeaderSize);
    const auto fullWidth = int32_t(width), fullHeight = int32_t(height);
    if (coded.size() < RawCamera::LeastCodedBytes(fullWidth, fullHeight))
        return false;
    if (scale == 1) {
        if (!RawCamera::DecodeMosaic(coded, kBits, samples, step, fullWidth, fullHeight))
            return false;
        MakeFiner(samples, step, fullWidth, fullHeight);
        return true;
    }
    RawCamera::Mosaic mosaic{fullWidth, fullHeight, RawCamera::ColorFilter::RGGB,
                             std::vector<uint16_t>(size_t(width) * height)};
    if (!RawCamera::DecodeMosaic(coded, kBits, mosaic.samples.data(), fullWidth, fullWidth,
                                 fullHeight))
        return false;
    MakeFiner(mosaic.samples.data(), fullWidth, fullWidth, fullHeight);
    for (; scale > 1; scale /= 2)
        mosaic = RawCamera::HalveMosaic(mosaic);
    for (int32_t y = 0; y < mosaic.height; ++y)
        std::copy_n(mosaic.samples.data() + size_t(y) * mosaic.width, mosaic.width,
                    samples + y * step);
    return true;
}

std::vector<uint8_t> WriteFrame(const RawCamera::Mosaic& mosaic) {
    std::vector<uint8_t> frame;
    Append(frame, kFrameMark);
    Append(frame, uint32_t(mosaic.width));
    Append(frame, uint32_t(mosaic.height));
    RawCamera::EncodeMosaic(mosaic, kBits, frame);
    return frame;
}

} // namespace CanonRawSDK
