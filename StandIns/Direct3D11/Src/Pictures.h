// How a format's pixels lie in memory, and copies of rectangles between two pictures of one format.
#pragma once

#include "Direct3D11/D3D11.h"

#include <cstddef>
#include <span>

namespace Direct3D {

// The smallest piece of a plane: so many bytes for so many pixels. Pictures of odd size have whole
// pieces at their right and lower edge.
struct Piece {
    uint32_t bytes;
    uint32_t width;
    uint32_t height;
};

// A piece for each plane; none for a format that textures can't have.
std::span<const Piece> FindPlanes(DXGI_FORMAT format);

struct Layout {
    std::span<const Piece> planes;
    uint32_t width = 0;
    uint32_t height = 0;

    size_t RowBytes() const; // of the longest rows
    size_t Rows() const;     // of all planes
};

// Every plane follows the one before it, in rows of the same length.
struct Picture {
    Layout layout;
    std::byte* address = nullptr;
    size_t rowPitch = 0;
};

struct Rectangle {
    uint32_t left, top, right, bottom;
};

// False, and nothing is copied, when the rectangle cuts a piece or reaches beyond either picture.
bool CopyPixels(const Picture& to, uint32_t toX, uint32_t toY, const Picture& from,
                const Rectangle& rectangle);

} // namespace Direct3D
