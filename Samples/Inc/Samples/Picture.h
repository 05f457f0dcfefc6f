// A picture in the host's memory.
#pragma once

#include <Tarvel/KPix.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace Samples {

// Copies share the memory, so that whoever still writes into a picture can hold it.
class Picture {
public:
    // What a new picture is filled with, so that it shows where nobody wrote.
    static constexpr uint8_t kUnwritten = 0xCD;

    // Throws std::bad_alloc.
    Picture(const quonmediatypes::PixelFormat& format, int width, int height,
            uint8_t fill = kUnwritten);

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    const quonmediatypes::PixelFormat& Format() const { return mFormat; }
    KPixHand Handle() const { return mPixels.get(); }

    // From the top of the picture: some formats store the bottom row first. The next row below is
    // RowStep() bytes on.
    uint8_t* Row(int y) const;
    int RowStep() const;

    // All bytes as they lie in memory.
    size_t Size() const;
    std::vector<uint8_t> Contents() const;

    // The same picture in another format. Throws when the host has no conversion.
    Picture ConvertedTo(const quonmediatypes::PixelFormat& format) const;

private:
    quonmediatypes::PixelFormat mFormat;
    int mWidth;
    int mHeight;
    std::shared_ptr<KPix*> mPixels;
};

// Of the colours, in dB; infinite for identical pictures. Both 'bgra'.
double PSNR(const Picture& a, const Picture& b);

// Red, green and blue from 0 to 1, the top row first. Of 'bgra'.
std::vector<float> ReadRGB(const Picture& picture);

} // namespace Samples
