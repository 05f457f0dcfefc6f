/*
 * Draws the pictures of a synthetic film and reads their numbers back. Each sample follows from
 * the film's settings and the picture's number alone, so pictures can be drawn in any order and
 * again with the same result. DrawPlane fills one planar component with Luma or Chroma and puts
 * the number in a strip along the top; DrawMovingPicture then copies the planes to the film's own
 * layout if it differs. ReadPictureNumber finds the strip by the same proportions of the width, so
 * the two have to change together.
 */
#include "TestFilms/MovingPicture.h"

#include <FFmpegBridge/Planes.h>

#include <algorithm>
#include <vector>

namespace TestFilms {

using namespace FFmpegBridge;

namespace {

// All samples are drawn with 16 bits and cut to the format's own.
constexpr int kBlack = 16 << 8, kWhite = 235 << 8, kNeutral = 128 << 8;
constexpr int kDigits = 16;

// Up and down again once while the phase runs through its 32 bits: 0 to 65535.
constexpr int Triangle(uint32_t phase) {
    // With the top bit set all bits are turned over, so the second half runs back down: 0x40000000
    // gives 32768 and 0xC0000000 gives 32767.
    return int((phase ^ -(phase >> 31)) >> 15);
}

// A hash without state: the same place and time give the same value, from -32768 to 32767.
constexpr int Noise(uint32_t x, uint32_t y, uint32_t time) {
    uint32_t value = x * 0x9e3779b1u ^ (y * 0x85ebca77u + time * 0xc2b2ae3du);
    value = (value ^ value >> 15) * 0x2c1b3c6du;
    value = (value ^ value >> 12) * 0x297a2d39u;
    return int(value >> 16) - 32768;
}

// What moves, and how far it has come: in half pictures, one for each field.
struct Scene {
    // The disc moves by 1/150 of the width for each half picture and comes in again at the left,
    // so it is back after 75 pictures. Members are set in the order of their declaration, and
    // discY needs time before it.
    Scene(const FilmSettings& film, int halfPictures)
        : width(film.width), noise(film.noise), time(uint32_t(halfPictures)),
          turn(UINT32_MAX / uint32_t(film.width)), radius(film.width / 12),
          discX((film.width / 5 + int64_t(halfPictures) * film.width / 150) % film.width),
          discY(film.height * 5 / 9 +
                film.height / 4 * (Triangle(time * 0x5000000u) - 32768) / 65536) {}

    bool IsDisc(int64_t x, int64_t y) const {
        return (x - discX) * (x - discX) + (y - discY) * (y - discY) < radius * radius;
    }

    int width;
    int noise;
    uint32_t time;
    uint32_t turn; // of a phase, for each column
    int64_t radius, discX, discY;
};

int Luma(const Scene& scene, int x, int y) {
    const uint32_t column = uint32_t(x), row = uint32_t(y);
    const int slope = Triangle(scene.turn * (column + row * 2 / 3) + scene.time * 0x1800000u);
    const int waves = Triangle(scene.turn * (5 * column - 3 * row) - scene.time * 0x4000000u);
    const int grain = Triangle((column * 5 + row * 3 + scene.time * 2) * 0x6000000u);
    const int value = (slope * 8 + waves * 5 + grain * 2) / 16; // to 15/16 of white
    // With value at most 61439, the disc has 175 to 235 in 8 bits and the background 16 to 225.
    return scene.IsDisc(x, y) ? kWhite - value / 4 : kBlack + value * 7 / 8;
}

int Chroma(const Scene& scene, int component, int x, int y) {
    if (scene.IsDisc(x, y))
        return component == 1 ? 60 << 8 : 170 << 8;
    const uint32_t column = uint32_t(x), row = uint32_t(y);
    // One component varies from left to right, the other mostly from top to bottom, so swapped
    // chroma planes can be told apart.
    const uint32_t phase = component == 1 ? scene.turn * column + scene.time * 0x1000000u
                                          : scene.turn * (row * 2 - column / 4) + 0x30000000u;
    return kNeutral + (Triangle(phase) - 32768) * 5 / 8;
}

// A sample of the plane covers 2^shift pixels of the picture's side.
int ShiftOf(int pixels, int samples) {
    // Odd sizes round up: 5 pixels in 3 samples give shift 1, as (4 >> 1) + 1 is 3. There must be
    // at least 1 sample, or the loop wouldn't end.
    int shift = 0;
    while (((pixels - 1) >> shift) + 1 > samples)
        ++shift;
    return shift;
}

template<class Sample>
void DrawPlane(const FilmSettings& film, int number, int component, const PictureTarget& picture) {
    const PlaneSize size = SizeOfPlane(picture.format, film.width, film.height, component);
    const int columns = int(size.rowBytes / sizeof(Sample)), digitRows = film.width / (2 * kDigits);
    const int columnShift = ShiftOf(film.width, columns),
              rowShift = ShiftOf(film.height, size.rows);
    const Scene scenes[2] = {{film, 2 * number}, {film, 2 * number + 1}};
    for (int row = 0; row < size.rows; ++row) {
        // Fields alternate by the plane's own rows, in chroma too. The later field shows the scene
        // half a picture further on; a progressive film uses only the first scene.
        const bool isLaterField = (film.fieldOrder == FieldOrder::TopFirst && row % 2 == 1) ||
                                  (film.fieldOrder == FieldOrder::BottomFirst && row % 2 == 0);
        const Scene& scene = scenes[isLaterField];
        const int y = row << rowShift;
        auto* const samples = reinterpret_cast<Sample*>(picture.planes[size_t(component)] +
                                                        picture.rowSteps[size_t(component)] * row);
        for (int column = 0; column < columns; ++column) {
            const int x = column << columnShift;
            int value = component == 0 ? Luma(scene, x, y) : Chroma(scene, component, x, y);
            // A noise of 1 is up to one step of 8 bits: 32768 / 128 is 256 in the 16 bits drawn
            // here.
            if (film.noise > 0)
                value +=
                    Noise(uint32_t(column), uint32_t(row), scene.time * 4 + uint32_t(component)) *
                    film.noise / 128;
            // The digits replace the noisy value, so noise can't disturb them. The lowest bit
            // stands at the left: number 5 makes the first and third digit white. At 640 pixels a
            // digit is 40 wide and 20 high.
            if (y < digitRows) {
                const int digit = int(int64_t(x) * kDigits / film.width);
                value = component > 0 ? kNeutral : (number >> digit & 1) != 0 ? kWhite : kBlack;
            }
            samples[column] =
                Sample(std::clamp(value, kBlack, kWhite) >> (16 - picture.format.bits));
        }
    }
}

Picture MakePicture(const PictureFormat& format, int width, int height, PictureTarget& target) {
    // The picture owns this memory. The target only points into it, so it is good no longer than
    // the picture or a copy of it.
    const auto memory = std::make_shared<std::vector<uint8_t>>(PictureBytes(format, width, height));
    target = LayOutPicture(format, width, height, memory->data());
    Picture picture;
    picture.view = target;
    picture.memory = memory;
    return picture;
}

} // namespace

Picture DrawMovingPicture(const FilmSettings& film, int number) {
    PictureTarget planes;
    Picture drawn = MakePicture(PlanarYCbCr(film.format.chroma, film.format.bits), film.width,
                                film.height, planes);
    for (int component = 0; component < 3 && planes.planes[size_t(component)]; ++component)
        planes.format.bits > 8 ? DrawPlane<uint16_t>(film, number, component, planes)
                               : DrawPlane<uint8_t>(film, number, component, planes);
    if (film.format != planes.format) {
        PictureTarget target;
        Picture converted = MakePicture(film.format, film.width, film.height, target);
        CopyPlanes(drawn.view, target);
        drawn = std::move(converted);
    }
    drawn.view.isInterlaced = film.fieldOrder != FieldOrder::Progressive;
    drawn.isTopFieldFirst = film.fieldOrder == FieldOrder::TopFirst;
    drawn.time = number;
    return drawn;
}

int ReadPictureNumber(const PictureView& picture) {
    PictureTarget planes;
    const Picture copy = MakePicture(kI420, picture.width, picture.height, planes);
    if (picture.width < 2 * kDigits || !CopyPlanes(picture, planes))
        return -1;
    int number = 0;
    // Reads the middle of the strip and of each digit, away from edges that scaling blurs: at 320
    // pixels row 5 and columns 10, 30, 50 and so on. The limit of 126 is halfway between black at
    // 16 and white at 235.
    const uint8_t* const row =
        planes.planes[0] + planes.rowSteps[0] * (picture.width / (4 * kDigits));
    for (int digit = 0; digit < kDigits; ++digit)
        if (row[(2 * digit + 1) * int64_t(picture.width) / (2 * kDigits)] >= 126)
            number |= 1 << digit;
    return number;
}

} // namespace TestFilms
