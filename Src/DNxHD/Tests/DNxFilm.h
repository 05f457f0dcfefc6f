// Frames for the tests of compressor and decompressor.
#pragma once

#include "CodecTest.h"
#include "Wendrix/DNxHD.h"

#include <Samples/MovingPicture.h>

// Soft colours without symmetry, and alpha that differs in every pixel where the format has one.
Picture DrawPicture(const quonmediatypes::PixelFormat& format, int width, int height);

// Of each pixel from the top, in the format's own steps; empty without alpha.
std::vector<double> AlphaOf(const Picture& picture);

// As another program sees it, in 'bgra'.
Picture ReadByFFmpeg(const Bytes& frame);

class DNxTest : public CodecTest {
protected:
    // Begun for frames of this format.
    static std::shared_ptr<Wendrix::CompressorBase>
    BeginCompression(int id, const quonmediatypes::PixelFormat& format, int width, int height);
    static Bytes Encode(int id, const Picture& picture);

    static std::shared_ptr<Wendrix::DecompressorBase> BeginDecompression(
        int id, int width, int height, bool hasLegacyAlpha = false,
        const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_bgra);
};
