#include "Samples/Picture.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <new>
#include <stdexcept>

namespace Samples {

using quonmediatypes::PixelFormat;

Picture::Picture(const PixelFormat& format, int width, int height, uint8_t fill)
    : mFormat(format), mWidth(width), mHeight(height),
      mPixels(Tarvel::CreateKPix(format, width, height)) {
    if (!mPixels)
        throw std::bad_alloc();
    // A new frame's memory comes with its first use: not while a codec's time is taken.
    std::memset(kpixGetPixels(Handle()), fill, Size());
}

uint8_t* Picture::Row(int y) const {
    auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(Handle()));
    const int row = mFormat.IsBottomRowFirst() ? mHeight - 1 - y : y;
    return first + ptrdiff_t(kpixGetRowbytes(Handle())) * row;
}

int Picture::RowStep() const {
    const int rowBytes = kpixGetRowbytes(Handle());
    return mFormat.IsBottomRowFirst() ? -rowBytes : rowBytes;
}

size_t Picture::Size() const {
    return quonmediatypes::PixelFormatSize(mFormat, mWidth, mHeight);
}

std::vector<uint8_t> Picture::Contents() const {
    const char* const first = kpixGetPixels(Handle());
    return {first, first + Size()};
}

Picture Picture::ConvertedTo(const PixelFormat& format) const {
    Picture result(format, mWidth, mHeight);
    const Rect area{0, 0, mWidth, mHeight};
    if (kpixCopy(Handle(), result.Handle(), &area, &area, 0) < 0)
        throw std::runtime_error("no conversion between the pixel formats");
    return result;
}

double PSNR(const Picture& a, const Picture& b) {
    double sum = 0;
    for (int y = 0; y < a.Height(); ++y) {
        const uint8_t* const rowA = a.Row(y);
        const uint8_t* const rowB = b.Row(y);
        int64_t row = 0;
        for (int x = 0; x < a.Width(); ++x)
            for (int c = 0; c < 3; ++c) {
                const int difference = rowA[4 * x + c] - rowB[4 * x + c];
                row += difference * difference;
            }
        sum += double(row);
    }
    const double mean = sum / (3.0 * a.Width() * a.Height());
    return mean == 0 ? std::numeric_limits<double>::infinity() : 10 * std::log10(255 * 255 / mean);
}

std::vector<float> ReadRGB(const Picture& picture) {
    std::vector<float> rgb;
    rgb.reserve(size_t(picture.Width()) * size_t(picture.Height()) * 3);
    for (int y = 0; y < picture.Height(); ++y)
        for (const uint8_t *pixel = picture.Row(y), *end = pixel + 4 * picture.Width();
             pixel != end; pixel += 4)
            for (const int channel : {2, 1, 0})
                rgb.push_back(float(pixel[channel]) / 255);
    return rgb;
}

} // namespace Samples
