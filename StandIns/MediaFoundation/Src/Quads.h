// Smaller pictures of a sensor: four samples a pixel, R G G B.
#pragma once

#include <RawCamera/Mosaic.h>

#include <array>
#include <optional>
#include <vector>

namespace MediaFoundation {

// How often a sensor of `whole` is halved for `size`, 1 to 3 times; every time each side is rounded
// up or down. Empty for other sizes.
struct PixelSize {
    int32_t width = 0, height = 0;
};
std::optional<int32_t> FindHalvings(const PixelSize& whole, const PixelSize& size);

// All but the last of these steps, where there are any: `size` is half of what they give.
RawCamera::Mosaic HalveDownTo(const RawCamera::MosaicRows& whole, const PixelSize& size,
                              int32_t halvings);

// A picture of half the mosaic's size. Each sample is of its pixel's centre, so that colours don't
// shift.
class QuadWriter {
public:
    QuadWriter(const RawCamera::MosaicRows& mosaic, const PixelSize& size);

    // Any rows, on any thread. `quads` is the first one's place.
    void WriteRows(int32_t firstRow, int32_t rowCount, uint16_t* quads) const;

private:
    // The two rows or columns of a colour that are nearest to a pixel's centre, half a sample and
    // one and a half away. At an edge both are the same.
    struct Neighbors {
        int32_t near, far;
    };
    static Neighbors FindNeighbors(int32_t pixel, int32_t phase, int32_t side);

    const RawCamera::MosaicRows mMosaic;
    std::vector<std::array<Neighbors, 2>> mColumns; // even ones, odd ones
};

} // namespace MediaFoundation
