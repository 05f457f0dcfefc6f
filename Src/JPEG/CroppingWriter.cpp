/*
 * Receives the decoded image stripe by stripe in one buffer that is used again, and copies from it
 * the rows and columns that fall inside the picture.
 */
#include "JPEG/CroppingWriter.h"

#include <algorithm>
#include <cstring>

namespace Wendrix::JPEG {

// The first stripe has the most rows.
bool CroppingWriter::Start(uint32_t rows, uint32_t width, uint8_t) {
    mStripe.resize(size_t(kPixelBytes) * width * rows);
    return true;
}

bool CroppingWriter::Tile(JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) {
    *layout = mOrder.LayOut({mStripe.data(), ptrdiff_t(kPixelBytes) * stripe.columnCount});
    return true;
}

bool CroppingWriter::TileDone(JexJPEGStripe stripe, JexJPEGPlaneLayout) {
    const int columns = std::min<int>(stripe.columnCount, mWidth);
    const int endRow = std::min(stripe.firstRow + stripe.rowCount, mHeight);
    const uint8_t* from = mStripe.data();
    for (int y = stripe.firstRow; y < endRow; ++y) {
        std::memcpy(mPicture.Row(y), from, size_t(kPixelBytes) * columns);
        // Rows in the buffer have the stripe's full width: of 83 columns with 30 wanted, 120 bytes
        // are copied, but the source moves on by 332.
        from += ptrdiff_t(kPixelBytes) * stripe.columnCount;
    }
    return true;
}

} // namespace Wendrix::JPEG
