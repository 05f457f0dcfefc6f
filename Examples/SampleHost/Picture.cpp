/*
 * Owns the memory of one picture and lets callers read it from the top down, whichever row the
 * format stores first. TopRow and RowStep must be used together for that, as PSNR does. Conversion
 * makes a new picture and leaves the old one as it was.
 */
#include "Picture.h"

#include <cmath>
#include <cstring>
#include <stdexcept>

using quonmediatypes::PixelFormat;

Picture::Picture(PixelFormat format, int width, int height)
    : mFormat(format), mWidth(width), mHeight(height) {
    Tarvel::VideoFrameRef frame;
    if (Tarvel::CreateVideoFrame(frame, format, width, height, {}, {}, false, false) < 0)
        throw std::runtime_error("no memory for a picture");
    mPixels.reset(Tarvel::NewKPixFromVideoFrame(frame));
    // A new frame's memory comes with its first use: not while a codec's time is taken.
    std::memset(kpixGetPixels(Pixels()), 0, Size());
}

char* Picture::TopRow() const {
    // With 1080 rows of 7680 bytes stored bottom row first, the top row begins 7680 * 1079 =
    // 8286720 bytes in, and RowStep is -7680. The product is formed as ptrdiff_t so that a large
    // picture can't overflow an int.
    char* const first = kpixGetPixels(Pixels());
    return mFormat.IsBottomRowFirst() ? first + ptrdiff_t(kpixGetRowbytes(Pixels())) * (mHeight - 1)
                                      : first;
}

int Picture::RowStep() const {
    const int rowBytes = kpixGetRowbytes(Pixels());
    return mFormat.IsBottomRowFirst() ? -rowBytes : rowBytes;
}

size_t Picture::Size() const {
    return quonmediatypes::PixelFormatSize(mFormat, mWidth, mHeight);
}

Picture Picture::ConvertedTo(PixelFormat format) const {
    Picture result(format, mWidth, mHeight);
    const Rect area{0, 0, mWidth, mHeight};
    // Both areas are the whole picture, so nothing is scaled.
    if (kpixCopy(Pixels(), result.Pixels(), &area, &area, 0) < 0)
        throw std::runtime_error("no conversion between the pixel formats");
    return result;
}

// Both pictures need the same size and four bytes per pixel, of which the fourth is ignored.
double PSNR(const Picture& a, const Picture& b) {
    double sum = 0;
    for (int y = 0; y < a.Height(); ++y) {
        const auto* rowA =
            reinterpret_cast<const uint8_t*>(a.TopRow() + ptrdiff_t(a.RowStep()) * y);
        const auto* rowB =
            reinterpret_cast<const uint8_t*>(b.TopRow() + ptrdiff_t(b.RowStep()) * y);
        int64_t row = 0;
        for (int x = 0; x < a.Width(); ++x)
            for (int c = 0; c < 3; ++c) {
                const int difference = rowA[4 * x + c] - rowB[4 * x + c];
                row += difference * difference;
            }
        sum += double(row);
    }
    const double mean = sum / (3.0 * a.Width() * a.Height());
    // Equal pictures would divide by zero, so they get 99, which is also the ceiling. A mean
    // squared error of 65.025 gives 65025 / 65.025 = 1000, or 30 dB.
    return mean == 0 ? 99 : std::min(99.0, 10 * std::log10(255 * 255 / mean));
}
