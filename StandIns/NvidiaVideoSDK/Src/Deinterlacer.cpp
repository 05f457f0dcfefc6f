#include "Deinterlacer.h"

#include <algorithm>
#include <cstring>

namespace NvidiaVideoSDK {

using namespace FFmpegBridge;

namespace {

template<class Sample>
void MergeRow(const uint8_t* aboveRow, const uint8_t* ownRow, const uint8_t* belowRow,
              uint8_t* targetRow, size_t samples, int tolerance) {
    const auto *above = reinterpret_cast<const Sample*>(aboveRow),
               *own = reinterpret_cast<const Sample*>(ownRow),
               *below = reinterpret_cast<const Sample*>(belowRow);
    auto* const target = reinterpret_cast<Sample*>(targetRow);
    for (size_t i = 0; i < samples; ++i) {
        const int a = above[i], b = below[i], sample = own[i];
        const bool fits =
            sample >= std::min(a, b) - tolerance && sample <= std::max(a, b) + tolerance;
        target[i] = Sample(fits ? sample : (a + b + 1) / 2);
    }
}

} // namespace

PictureView Deinterlacer::Deinterlace(const PictureView& picture) {
    mMemory.resize(PictureBytes(picture.format, picture.width, picture.height));
    PictureTarget target =
        LayOutPicture(picture.format, picture.width, picture.height, mMemory.data());
    const bool isDeep = picture.format.bits > 8;
    const int tolerance = 10 << (picture.format.bits - 8); // noise, and slopes between rows
    for (size_t plane = 0; plane < picture.planes.size(); ++plane) {
        const PlaneSize size =
            SizeOfPlane(picture.format, picture.width, picture.height, int(plane));
        const auto source = [&](int row) {
            return picture.planes[plane] + row * picture.rowSteps[plane];
        };
        for (int row = 0; row < size.rows; ++row) {
            uint8_t* const output = target.planes[plane] + row * target.rowSteps[plane];
            if (row % 2 == 0) {
                std::memcpy(output, source(row), size.rowBytes);
                continue;
            }
            const uint8_t* const below = source(row + 1 < size.rows ? row + 1 : row - 1);
            if (isDeep)
                MergeRow<uint16_t>(source(row - 1), source(row), below, output, size.rowBytes / 2,
                                   tolerance);
            else
                MergeRow<uint8_t>(source(row - 1), source(row), below, output, size.rowBytes,
                                  tolerance);
        }
    }
    return target;
}

} // namespace NvidiaVideoSDK
