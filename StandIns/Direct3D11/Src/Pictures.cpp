#include "Pictures.h"

#include <algorithm>
#include <cstring>

namespace Direct3D {

namespace {

constexpr Piece k8Bits[] = {{1, 1, 1}};
constexpr Piece k16Bits[] = {{2, 1, 1}};
constexpr Piece k32Bits[] = {{4, 1, 1}};
constexpr Piece k64Bits[] = {{8, 1, 1}};
constexpr Piece k8Bits422[] = {{4, 2, 1}};
constexpr Piece k16Bits422[] = {{8, 2, 1}};
constexpr Piece k8Bits420[] = {{1, 1, 1}, {2, 2, 2}};
constexpr Piece k16Bits420[] = {{2, 1, 1}, {4, 2, 2}};

constexpr uint32_t CountPieces(uint32_t pixels, uint32_t pieceSize) {
    return pixels / pieceSize + (pixels % pieceSize != 0);
}

bool IsOnPieces(uint32_t begin, uint32_t end, uint32_t size, uint32_t pieceSize) {
    return begin % pieceSize == 0 && (end % pieceSize == 0 || end == size);
}

} // namespace

std::span<const Piece> FindPlanes(DXGI_FORMAT format) {
    switch (format) {
    case DXGI_FORMAT_P8:
        return k8Bits;
    case DXGI_FORMAT_R16_UNORM:
    case DXGI_FORMAT_R16_UINT:
        return k16Bits;
    case DXGI_FORMAT_R10G10B10A2_UNORM:
    case DXGI_FORMAT_B8G8R8A8_UNORM:
    case DXGI_FORMAT_AYUV:
    case DXGI_FORMAT_Y410:
        return k32Bits;
    case DXGI_FORMAT_Y416:
        return k64Bits;
    case DXGI_FORMAT_YUY2:
        return k8Bits422;
    case DXGI_FORMAT_Y210:
    case DXGI_FORMAT_Y216:
        return k16Bits422;
    case DXGI_FORMAT_NV12:
    case DXGI_FORMAT_420_OPAQUE:
        return k8Bits420;
    case DXGI_FORMAT_P010:
    case DXGI_FORMAT_P016:
        return k16Bits420;
    case DXGI_FORMAT_UNKNOWN:
        break;
    }
    return {};
}

size_t Layout::RowBytes() const {
    size_t bytes = 0;
    for (const Piece& piece : planes)
        bytes = std::max(bytes, size_t(CountPieces(width, piece.width)) * piece.bytes);
    return bytes;
}

size_t Layout::Rows() const {
    size_t rows = 0;
    for (const Piece& piece : planes)
        rows += CountPieces(height, piece.height);
    return rows;
}

bool CopyPixels(const Picture& to, uint32_t toX, uint32_t toY, const Picture& from,
                const Rectangle& rectangle) {
    const auto& [left, top, right, bottom] = rectangle;
    if (left >= right || top >= bottom || right > from.layout.width ||
        bottom > from.layout.height || toX > to.layout.width || toY > to.layout.height ||
        right - left > to.layout.width - toX || bottom - top > to.layout.height - toY)
        return false;
    for (const Piece& piece : from.layout.planes)
        if (!IsOnPieces(left, right, from.layout.width, piece.width) ||
            !IsOnPieces(top, bottom, from.layout.height, piece.height) || toX % piece.width != 0 ||
            toY % piece.height != 0)
            return false;

    const std::byte* fromPlane = from.address;
    std::byte* toPlane = to.address;
    for (const Piece& piece : from.layout.planes) {
        const std::byte* source = fromPlane + top / piece.height * from.rowPitch +
                                  size_t(left / piece.width) * piece.bytes;
        std::byte* target =
            toPlane + toY / piece.height * to.rowPitch + size_t(toX / piece.width) * piece.bytes;
        const size_t rowBytes = size_t(CountPieces(right - left, piece.width)) * piece.bytes;
        for (uint32_t row = CountPieces(bottom - top, piece.height); row > 0; --row) {
            std::memcpy(target, source, rowBytes);
            source += from.rowPitch;
            target += to.rowPitch;
        }
        fromPlane += CountPieces(from.layout.height, piece.height) * from.rowPitch;
        toPlane += CountPieces(to.layout.height, piece.height) * to.rowPitch;
    }
    return true;
}

} // namespace Direct3D
