// A picture in the host's memory.
#pragma once

#include <Tarvel/KPix.h>

#include <memory>
#include <string>

struct DisposePixels {
    void operator()(KPixHand pixels) const { Tarvel::DisposeKPixFromVideoFrame(pixels); }
};

class Picture {
public:
    Picture(quonmediatypes::PixelFormat format, int width, int height); // all bytes 0

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }
    const quonmediatypes::PixelFormat& Format() const { return mFormat; }
    KPixHand Pixels() const { return mPixels.get(); }

    // Some formats store the bottom row first. From here on, the next row below is RowStep() bytes
    // on.
    char* TopRow() const;
    int RowStep() const;
    size_t Size() const;

    // The same picture in another format.
    Picture ConvertedTo(quonmediatypes::PixelFormat format) const;

private:
    quonmediatypes::PixelFormat mFormat;
    int mWidth;
    int mHeight;
    std::unique_ptr<KPix*, DisposePixels> mPixels;
};

// Of the colours, in dB; 99 for identical pictures. Both 'bgra'.
double PSNR(const Picture& a, const Picture& b);
