#include "Dravik/Fill.h"

#include "Dravik/CommandQueue.h"
#include "Dravik/HalfFloat.h"
#include "Dravik/PictureLayout.h"
#include "Plexar/Convert.h"
#include "Results.h"

#include <cstring>
#include <vector>

namespace Dravik {

using namespace quonmediatypes;

namespace {

// One row of each plane.
struct ColoredRows {
    std::vector<std::byte> luma, chroma;
};

template<typename Sample>
std::vector<std::byte> GetBytes(const std::vector<Sample>& samples) {
    const auto* first = reinterpret_cast<const std::byte*>(samples.data());
    return {first, first + samples.size() * sizeof(Sample)};
}

// Empty for formats that can't be converted to.
ColoredRows MakeRows(const PixelFormat& format, int32_t width, const std::array<float, 4>& color) {
    constexpr int32_t kRows = 2; // that share a row of chroma
    std::vector<float> floats;
    for (int32_t i = 0; i < width * kRows; ++i)
        floats.insert(floats.end(), {color[2], color[1], color[0], color[3]});
    if (format == kPixelFormat_GPU32f)
        return {GetBytes(floats), {}};
    if (format == kPixelFormat_GPU16f) {
        std::vector<uint16_t> halves(floats.size());
        ConvertFloatToHalf(floats.data(), halves.data(), halves.size());
        return {GetBytes(halves), {}};
    }

    const Plexar_PixelFormat code = Plexar_QUONPixelFormatToPlexarPixelFormat(format);
    const int32_t rowBytes = UncompressedPixelFormatRowBytes(format, width);
    ColoredRows rows{std::vector<std::byte>(PixelFormatSize(format, width, kRows)), {}};
    if (Plexar_Convert(floats.data(), width * int32_t(4 * sizeof(float)),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_BGra),
                       rows.luma.data(), rowBytes, code, width, kRows, 4) != kPlexar_Success)
        return {};
    if (format.IsPlanar())
        rows.chroma.assign(rows.luma.begin() + ptrdiff_t(rowBytes) * kRows, rows.luma.end());
    return rows;
}

} // namespace

int32_t FillWithColor(const std::shared_ptr<Device>& device, void* address, int32_t rowBytes,
                      const PixelFormat& format, int32_t, int32_t, int32_t width, int32_t height,
                      const std::array<float, 4>& color) {
    const PictureLayout layout = GetPictureLayout(format, width, height);
    if (!device || !address || layout.size == 0 || rowBytes < layout.rowBytes ||
        !device->Accepts(DeviceCall::Launch))
        return kResult_Failed;
    // Planar rows are padded, with the same colour.
    ColoredRows rows = MakeRows(format, format.IsPlanar() ? layout.rowBytes : width, color);
    if (rows.luma.empty())
        return kResult_Failed;
    device->GetCommandQueue().Post([=, rows = std::move(rows)] {
        auto* row = static_cast<std::byte*>(address);
        for (int32_t y = 0; y < layout.lumaRows; ++y, row += rowBytes)
            std::memcpy(row, rows.luma.data(), size_t(layout.rowBytes));
        if (rows.chroma.empty())
            return;
        row = static_cast<std::byte*>(address) + ptrdiff_t(layout.lumaRows) * rowBytes;
        for (int32_t y = 0; y < layout.lumaRows / 2; ++y, row += rowBytes)
            std::memcpy(row, rows.chroma.data(), size_t(layout.rowBytes));
    });
    return kResult_Success;
}

} // namespace Dravik
