#include "Quads.h"

#include <algorithm>

namespace MediaFoundation {

namespace {

constexpr int32_t kMostHalvings = 3;

// Half of `side`, from which `halvings` more lead to `target`.
int32_t HalveSide(int32_t side, int32_t target, int32_t halvings) {
    return std::clamp(target << halvings, side / 2, (side + 1) / 2);
}

bool IsReached(int32_t side, int32_t target, int32_t halvings) {
    return target == side >> halvings || target == (side + (1 << halvings) - 1) >> halvings;
}

} // namespace

std::optional<int32_t> FindHalvings(const PixelSize& whole, const PixelSize& size) {
    if (std::min(size.width, size.height) < 1)
        return std::nullopt;
    for (int32_t halvings = 1; halvings <= kMostHalvings; ++halvings)
        if (IsReached(whole.width, size.width, halvings) &&
            IsReached(whole.height, size.height, halvings))
            return halvings;
    return std::nullopt;
}

RawCamera::Mosaic HalveDownTo(const RawCamera::MosaicRows& whole, const PixelSize& size,
                              int32_t halvings) {
    const auto halve = [&size](const RawCamera::MosaicRows& mosaic, int32_t left) {
        return RawCamera::HalveMosaic(mosaic, HalveSide(mosaic.width, size.width, left),
                                      HalveSide(mosaic.height, size.height, left));
    };
    RawCamera::Mosaic mosaic = halve(whole, halvings - 1);
    for (int32_t left = halvings - 2; left > 0; --left)
        mosaic = halve(mosaic, left);
    return mosaic;
}

QuadWriter::Neighbors QuadWriter::FindNeighbors(int32_t pixel, int32_t phase, int32_t side) {
    const int32_t place = 2 * pixel + phase;
    const int32_t near = place < side ? place : place - 2;
    const int32_t far = phase == 0 ? place + 2 : place - 2;
    return {near, far < 0 || far >= side ? near : far};
}

QuadWriter::QuadWriter(const RawCamera::MosaicRows& mosaic, const PixelSize& size)
    : mMosaic(mosaic) {
    for (int32_t x = 0; x < size.width; ++x)
        mColumns.push_back({FindNeighbors(x, 0, mosaic.width), FindNeighbors(x, 1, mosaic.width)});
}

void QuadWriter::WriteRows(int32_t firstRow, int32_t rowCount, uint16_t* quads) const {
    for (int32_t y = firstRow; y < firstRow + rowCount; ++y, quads += 4 * mColumns.size())
        for (int32_t phase = 0; phase < 2; ++phase) { // R G, then G B
            const Neighbors rows = FindNeighbors(y, phase, mMosaic.height);
            const uint16_t* const near = mMosaic.samples + mMosaic.step * rows.near;
            const uint16_t* const far = mMosaic.samples + mMosaic.step * rows.far;
            uint16_t* samples = quads + 2 * phase;
            for (const auto& pair : mColumns) {
                for (size_t color = 0; color < 2; ++color) {
                    const auto [x, farX] = pair[color];
                    const int32_t sum = 3 * (3 * near[x] + near[farX]) + 3 * far[x] + far[farX];
                    samples[color] = uint16_t((sum + 8) >> 4);
                }
                samples += 4;
            }
        }
}

} // namespace MediaFoundation
