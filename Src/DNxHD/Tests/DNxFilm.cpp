/*
 * Draws test pictures with a known alpha, reads alpha back as numbers and begins both sides of the
 * codec for the tests. DrawPicture and AlphaOf find the alpha sample through the same helper, so
 * they agree on which formats have one and where it lies. Their numbers are in the steps of each
 * format and can't be compared between formats without scaling.
 */
#include "DNxFilm.h"

#include <Samples/FFmpegCodec.h>

#include <cmath>
#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// 0 for formats without alpha, or with another layout than four samples with alpha last.
int AlphaSampleBytes(const PixelFormat& format) {
    // 'argb' is ruled out by name as its alpha comes first. Otherwise 4, 8 or 16 bytes per pixel
    // give samples of 1, 2 or 4 bytes.
    const bool isFirst = format == kPixelFormat_argb;
    return format.HasAlpha() && !isFirst ? int(GetBytesPerPixel(format)) / 4 : 0;
}

double ReadSample(const uint8_t* from, int bytes) {
    if (bytes == 1)
        return *from;
    if (bytes == 2) {
        uint16_t word;
        std::memcpy(&word, from, 2);
        return word;
    }
    float value;
    std::memcpy(&value, from, 4);
    // Floats are put on a scale of 65535 steps, so that 1.0 reads as 65535 and small rounding
    // errors vanish.
    return std::round(value * 65535);
}

// Steps run from 0 to 255. The highest becomes 255 in a byte, 32640 in a word, just below the
// host's white of 32768, and 1.0 in a float.
void WriteSample(uint8_t* to, int bytes, int step) {
    const auto word = uint16_t(step * 128);
    const float value = float(step) / 255;
    if (bytes == 1)
        *to = uint8_t(step);
    else
        std::memcpy(to, bytes == 2 ? static_cast<const void*>(&word) : &value, size_t(bytes));
}

} // namespace

Picture DrawPicture(const PixelFormat& format, int width, int height) {
    Picture picture = Samples::DrawFrame(3, width, height).ConvertedTo(format);
    // The alpha that the conversion left is replaced. Neighbours differ by 7 across and 31 down,
    // so a picture shifted by a column or row is noticed; the pixel at 1, 1 gets 38.
    if (const int bytes = AlphaSampleBytes(format))
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                WriteSample(picture.Row(y) + bytes * (4 * x + 3), bytes, (7 * x + 31 * y) % 256);
    return picture;
}

std::vector<double> AlphaOf(const Picture& picture) {
    std::vector<double> alpha;
    if (const int bytes = AlphaSampleBytes(picture.Format()))
        for (int y = 0; y < picture.Height(); ++y)
            for (int x = 0; x < picture.Width(); ++x)
                alpha.push_back(ReadSample(picture.Row(y) + bytes * (4 * x + 3), bytes));
    return alpha;
}

Picture ReadByFFmpeg(const Bytes& frame) {
    return Samples::FromFFmpeg(Samples::FFmpegDecoder({.codec = "dnxhd"}).Decode(frame));
}

std::shared_ptr<CompressorBase> DNxTest::BeginCompression(int id, const PixelFormat& format,
                                                          int width, int height) {
    auto compressor = MakeCompressor(CodecType::DNxHD);
    // The cast needs both enumerations to number their kinds of alpha alike. A failure is only
    // noted, and the compressor is returned all the same.
    EXPECT_EQ(compressor->BeginCompression(
                  width, height, false, 0, format,
                  MakeDNxHDCodecParams(format, id, 0, DnxAlphaType(format.Alpha()))),
              CodecErrorType::None)
        << id << " " << format;
    return compressor;
}

Bytes DNxTest::Encode(int id, const Picture& picture) {
    // A new compressor for each picture, so no frame depends on one before it.
    return Compress(*BeginCompression(id, picture.Format(), picture.Width(), picture.Height()),
                    picture);
}

std::shared_ptr<DecompressorBase> DNxTest::BeginDecompression(int id, int width, int height,
                                                              bool hasLegacyAlpha,
                                                              const PixelFormat& format) {
    auto decompressor = MakeDecompressor(CodecType::DNxHD);
    quoncore::proplist::PropList properties;
    if (hasLegacyAlpha)
        properties.SetValue("DNxSourceContainsLegacyAlpha", true);
    // The parameters speak of a source without alpha in the id's preferred format. Alpha behind
    // the frame is made known by the property alone, and the format given here is the one wanted
    // for the decoded pixels.
    EXPECT_EQ(decompressor->BeginDecompression(
                  width, height, format,
                  MakeDNxHDCodecParams(GetPreferredPixelFormat(id, DnxAlphaType::None), id, 0,
                                       DnxAlphaType::None),
                  properties),
              CodecErrorType::None);
    return decompressor;
}
