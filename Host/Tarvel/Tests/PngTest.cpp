/*
 * Checks the PNG decoder against files written on the spot by libpng. MakeSamples invents the
 * pixels, Encode turns them into a file in memory, Decode hands that to the decoder, and
 * GetExpected works out from the same samples what each pixel should be. All comparisons are made
 * in 16 bits, so that one loop serves both depths. The other tests damage, shorten or forge such a
 * file and expect no frame at all.
 */
#include "Tarvel/Png.h"
#include "Tarvel/Interfaces.h"
#include "Tarvel/KPix.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include <png.h>
#include <zlib.h>

using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;
using quoncore::classref::Query;

namespace {

struct Image {
    int width, height;
    int colorType;
    // For one sample in the file. In memory a 4-bit sample still takes a whole byte.
    int bits;
    bool interlaced;
};

// Indexed by the PNG colour type: gray 0, RGB 2, palette 3, gray with alpha 4, RGB with alpha 6.
// Types 1 and 5 do not exist.
constexpr int kChannels[] = {1, 0, 3, 1, 2, 0, 4};

std::vector<uint8_t> MakeSamples(const Image& image) {
    std::vector<uint8_t> samples(size_t(image.height) * size_t(image.width) *
                                 size_t(kChannels[image.colorType] * (image.bits == 16 ? 2 : 1)));
    // The fixed seed gives the same picture in each run, so a failure can be repeated.
    std::mt19937 random(3);
    for (uint8_t& byte : samples)
        byte = uint8_t(image.colorType == PNG_COLOR_TYPE_PALETTE ? random() % 16 : random());
    return samples;
}

png_color GetPaletteColor(int index) {
    // Entry 15 is {240, 240, 45}; no two of the 16 entries are alike, so a wrong index shows.
    return {png_byte(index * 16), png_byte(255 - index), png_byte(index * 3)};
}

// With libpng's own writer.
std::vector<uint8_t> Encode(const Image& image, std::vector<uint8_t> samples) {
    std::vector<uint8_t> file;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    // libpng takes a plain function pointer, so the lambda cannot capture; the vector travels as
    // the I/O pointer instead.
    png_set_write_fn(
        png, &file,
        [](png_structp writer, png_bytep bytes, size_t size) {
            auto& target = *static_cast<std::vector<uint8_t>*>(png_get_io_ptr(writer));
            target.insert(target.end(), bytes, bytes + size);
        },
        nullptr);
    png_set_IHDR(png, info, png_uint_32(image.width), png_uint_32(image.height), image.bits,
                 image.colorType, image.interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    if (image.colorType == PNG_COLOR_TYPE_PALETTE) {
        png_color palette[16];
        for (int i = 0; i < 16; ++i)
            palette[i] = GetPaletteColor(i);
        png_set_PLTE(png, info, palette, 16);
    }
    std::vector<png_bytep> rows;
    // Works for both depths, as the samples already count two bytes each at 16 bits: 7 x 5 RGB
    // gives 21 or 42 bytes for a row.
    const size_t rowBytes = samples.size() / size_t(image.height);
    for (int y = 0; y < image.height; ++y)
        rows.push_back(samples.data() + size_t(y) * rowBytes);
    png_set_rows(png, info, rows.data());
    // Packing squeezes the one-byte palette samples into 4 bits each. No byte swap is asked for,
    // so 16-bit samples are taken as big-endian, which is how GetExpected reads them.
    png_write_png(png, info, PNG_TRANSFORM_PACKING, nullptr);
    png_destroy_write_struct(&png, &info);
    return file;
}

Tarvel::VideoFrameRef Decode(const std::vector<uint8_t>& file) {
    const auto memory = RecycledMemory::Create(file.size());
    // The data pointer of an empty vector may be null, which memcpy does not allow even for no
    // bytes.
    if (!file.empty())
        std::memcpy(memory->Data(), file.data(), file.size());
    return Tarvel::DecompressPNG(memory);
}

// R, G, B, A of 16 bits.
std::array<uint32_t, 4> GetExpected(const Image& image, const std::vector<uint8_t>& samples, int x,
                                    int y) {
    const int channels = kChannels[image.colorType];
    // Counted in samples, not bytes; get doubles it for 16 bits.
    const size_t first = (size_t(y) * size_t(image.width) + size_t(x)) * size_t(channels);
    const auto get = [&](int i) -> uint32_t {
        if (image.bits == 16) // big-endian
            return uint32_t(samples[(first + i) * 2] << 8 | samples[(first + i) * 2 + 1]);
        // 257 is 0x101 and repeats the byte: 0x12 becomes 0x1212, and 255 becomes exactly 65535.
        return samples[first + i] * 257u;
    };
    switch (image.colorType) {
    case PNG_COLOR_TYPE_GRAY:
        return {get(0), get(0), get(0), 65535};
    case PNG_COLOR_TYPE_GRAY_ALPHA:
        return {get(0), get(0), get(0), get(1)};
    case PNG_COLOR_TYPE_PALETTE: {
        const png_color color = GetPaletteColor(samples[first]);
        return {color.red * 257u, color.green * 257u, color.blue * 257u, 65535};
    }
    case PNG_COLOR_TYPE_RGB:
        return {get(0), get(1), get(2), 65535};
    default:
        return {get(0), get(1), get(2), get(3)};
    }
}

TEST(Png, DecodesEveryKindOfImage) {
    for (const Image& image :
         {Image{7, 5, PNG_COLOR_TYPE_RGB_ALPHA, 8, false}, Image{7, 5, PNG_COLOR_TYPE_RGB, 8, true},
          Image{7, 5, PNG_COLOR_TYPE_GRAY, 8, false},
          Image{7, 5, PNG_COLOR_TYPE_GRAY_ALPHA, 8, false},
          Image{7, 5, PNG_COLOR_TYPE_PALETTE, 4, true}, Image{7, 5, PNG_COLOR_TYPE_RGB, 16, false},
          Image{7, 5, PNG_COLOR_TYPE_GRAY_ALPHA, 16, true},
          Image{7, 5, PNG_COLOR_TYPE_RGB_ALPHA, 16, false}}) {
        const std::vector<uint8_t> samples = MakeSamples(image);
        const Tarvel::VideoFrameRef frame = Decode(Encode(image, samples));
        ASSERT_TRUE(frame);
        const bool deep = image.bits == 16;
        EXPECT_EQ(frame->GetPixelFormat(), deep ? kPixelFormat_BgrA : kPixelFormat_bgra);
        EXPECT_EQ(frame->GetBounds(), (Rect{0, 0, image.width, image.height}));
        const auto* pixels = static_cast<const uint8_t*>(
            Query<Tarvel::IVideoFrameMemoryAccess>(frame)->GetAddress());
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x) {
                // The bottom row comes first and rows follow each other without padding: at 7 x 5
                // the top left pixel has index 28.
                const size_t index = size_t(image.height - 1 - y) * size_t(image.width) + size_t(x);
                const auto expected = GetExpected(image, samples, x, y);
                for (size_t i = 0; i < 4; ++i) {
                    // Expected values come as R, G, B, A while memory holds B, G, R, A, so 0, 1, 2
                    // become 2, 1, 0 and alpha stays.
                    const size_t channel = i == 3 ? 3 : 2 - i;
                    uint16_t value = uint16_t(pixels[index * 4 + channel] * 257);
                    // Deep samples are in the byte order of the machine, unlike those in the file.
                    if (deep)
                        std::memcpy(&value, pixels + (index * 4 + channel) * 2, 2);
                    ASSERT_EQ(value, expected[i])
                        << image.colorType << ' ' << image.bits << ' ' << x << ' ' << y;
                }
            }
    }
}

TEST(Png, RefusesDamagedAndCutOffImages) {
    const Image image{40, 30, PNG_COLOR_TYPE_RGB, 8, false};
    const std::vector<uint8_t> file = Encode(image, MakeSamples(image));
    EXPECT_FALSE(Tarvel::DecompressPNG(nullptr));
    // Starts with the empty file and stops short of the whole one, which would decode.
    for (size_t size = 0; size < file.size(); size += 41)
        EXPECT_FALSE(Decode({file.begin(), file.begin() + ptrdiff_t(size)})) << size;
    for (size_t i = 0; i < file.size(); i += 37) {
        std::vector<uint8_t> damaged = file;
        // PNG keeps a checksum over the type and data of each chunk, so one flipped bit there has
        // to be noticed even where the data would still unpack.
        damaged[i] ^= 0x10;
        EXPECT_FALSE(Decode(damaged)) << i;
    }
}

TEST(Png, DoesNotBelieveAHugeHeader) {
    const Image image{40, 30, PNG_COLOR_TYPE_RGB, 16, false};
    std::vector<uint8_t> file = Encode(image, MakeSamples(image));
    for (const uint8_t size : {0x00, 0x0F, 0x7F}) {
        // Big-endian, so the first round claims 0x000F0000 = 983040 pixels a side, which would
        // need terabytes. The data behind it is still that of a 40 x 30 picture.
        const uint8_t bytes[8] = {size, 0x0F, 0, 0, size, 0x0F, 0, 0}; // width and height
        std::memcpy(&file[16], bytes, 8);
        // The checksum covers the 4 bytes of the chunk type and the 13 of its data. It is made to
        // match again, so that the file is refused for its size and not for a bad checksum.
        const uint32_t checksum = uint32_t(crc32(0, &file[12], 17));
        for (int i = 0; i < 4; ++i)
            file[29 + size_t(i)] = uint8_t(checksum >> (24 - 8 * i));
        EXPECT_FALSE(Decode(file));
    }
}

} // namespace
