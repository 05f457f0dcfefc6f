/*
 * Makes films whose pictures are known, runs them through the decoder and works out what the
 * host's frames must hold. MakeFilm keeps the drawn pictures beside the encoded samples.
 * ExpectFrame lays such a picture out as a surface and repeats the decoder's halving and depth
 * conversion on it sample by sample, so a change of rounding in SurfaceCopy.cpp has to be made
 * here too. The fixture's Begin comes before Decode, whose answers arrive in mReports.
 */
#include "Decodes.h"

#include "IntelVPL/Decoder/SurfacePool.h"
#include "Wendrix/HWDecoderLimits.h"

#include <FFmpegBridge/Planes.h>
#include <Plexar/Format.h>
#include <quoncore/debug.h>
#include <TestFilms/MovingPicture.h>

#include <cstring>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace Wendrix;
using quonmediatypes::SampleLayout;

Film MakeFilm(const VideoSettings& settings, int pictures) {
    Film film{settings, MakeVideoSamples(settings, pictures), {}};
    // EXPECT and not ASSERT, since googletest's fatal checks need a function that returns void.
    EXPECT_EQ(film.stream.fault, "");
    for (int i = 0; i < pictures; ++i)
        film.pictures.push_back(
            DrawMovingPicture({.format = PlanarYCbCr(settings.chroma, settings.bits),
                               .width = settings.width,
                               .height = settings.height},
                              i));
    return film;
}

namespace {

// A picture as a surface has it.
class SurfaceSamples {
public:
    // 4:2:2 becomes Y210 whatever its bits; among the others more than 8 bits choose P010.
    explicit SurfaceSamples(const PictureView& picture)
        : format(picture.format.chroma == ChromaSampling::Half422 ? kY210
                 : picture.format.bits > 8                        ? kP010
                                                                  : kNV12),
          mBytes(DecodeTools::SamplesOf(picture, format)),
          mLayout(LayOutPicture(format, picture.width, picture.height, mBytes.data())) {}
    // mLayout points into mBytes, so a copy would go on reading the first object's memory.
    SurfaceSamples(const SurfaceSamples&) = delete;
    SurfaceSamples& operator=(const SurfaceSamples&) = delete;

    // `x` counts samples of the plane's rows. Beyond the picture its edge goes on.
    uint32_t At(size_t plane, int x, int y) const {
        const bool isPacked = format == kY210;
        const bool isChroma = isPacked ? x % 2 == 1 : plane == 1;
        // In samples: 2 for Y210's luma and 4 for its chroma, 1 for luma and 2 for chroma in
        // planes of their own.
        const int distance = (isPacked ? 2 : 1) * (isChroma ? 2 : 1); // to the next of its kind
        const int columns = isChroma ? (mLayout.width + 1) / 2 : mLayout.width;
        const int rows = plane == 1 ? (mLayout.height + 1) / 2 : mLayout.height;
        // Holds the sample's number at the last column but keeps its channel. In Y210 of width
        // 161, x = 325 is the U of pair 81; the last pair is 80, so x becomes 80 * 4 + 1 = 321.
        x = std::min(x / distance, columns - 1) * distance + x % distance;
        y = std::min(y, rows - 1);
        const uint8_t* const row = mLayout.planes[plane] + y * mLayout.rowSteps[plane];
        return format == kNV12 ? row[x] : reinterpret_cast<const uint16_t*>(row)[x];
    }
    // Of two samples so far apart, or the sample alone.
    uint32_t Read(size_t plane, int x, int y, int distance) const {
        // The same rounding as in the copies: one 10-bit step for Y210, 1 for the others. A
        // distance of 0 skips it and gives the sample unchanged.
        const uint32_t rounding = format == kY210 ? 64 : 1;
        return distance == 0 ? At(plane, x, y)
                             : (At(plane, x, y) + At(plane, x + distance, y) + rounding) / 2;
    }

    // Declared before mBytes and mLayout, because they are initialised from it in this order.
    const PictureFormat format;

private:
    Bytes mBytes;
    const PictureTarget mLayout;
};

} // namespace

// Averages at the surface's depth and converts afterwards, in the order of the copies; the other
// way round could round differently.
Bytes ExpectFrame(const PictureView& picture, const Samples::Picture& frame, bool isHalfSize) {
    const SurfaceSamples surface(picture);
    const SampleLayout layout = GetSampleLayout(frame.Format());
    const bool isWide = layout == SampleLayout::P010 || layout == SampleLayout::YUYV10;
    const int scale = isHalfSize ? 2 : 1;
    const int width = frame.Width(), height = frame.Height(), pairs = (width + 1) / 2;

    // A new frame of the same format and size. Bytes that `set` doesn't reach are compared as
    // well, so a copy that writes outside the picture shows up.
    Samples::Picture expected(frame.Format(), width, height);
    // The third plane starts as null, which later tells interleaved chroma from chroma in two
    // planes.
    uint8_t* planes[3]{expected.Row(0)};
    int32_t rowBytes[3]{expected.RowStep()};
    if (layout != SampleLayout::YUYV10)
        Plexar_GetPlanarBuffers(kpixGetPixels(expected.Handle()),
                                Plexar_QUONPixelFormatToPlexarPixelFormat(frame.Format()), width,
                                height, planes, rowBytes);
    // `x` counts samples, not bytes. The memcpy takes the low one or two bytes of `sample`, which
    // come first on a little-endian machine.
    const auto set = [&](size_t plane, int x, int y, uint32_t sample) {
        if (isWide && surface.format == kNV12)
            sample <<= 8;
        if (!isWide && surface.format != kNV12)
            sample = std::min(255u, (sample + 128) / 256);
        uint8_t* const row = planes[plane] + ptrdiff_t(y) * rowBytes[plane];
        std::memcpy(row + x * (isWide ? 2 : 1), &sample, isWide ? 2 : 1);
    };

    // A half-size frame has as many pixels in a row as the surface has pairs.
    const auto distanceOfPairs = [&](int pair, int distance) {
        // The last pair of an odd width has no neighbour: at width 81, pair 39 gives 79 < 81 and
        // gets the distance, while pair 40 gives 81 and gets 0.
        return isHalfSize && 2 * pair + 1 < width ? distance : 0;
    };
    if (layout == SampleLayout::YUYV10) {
        for (int y = 0; y < height; ++y)
            for (int pair = 0; pair < pairs; ++pair) {
                // The first word of the pair in the surface. At half size, pair 3 of the frame
                // starts at word 24, which is pair 6 of the surface.
                const int first = 4 * scale * pair;
                const int distance = distanceOfPairs(pair, 4);
                set(0, 4 * pair, y, surface.Read(0, first, scale * y, isHalfSize ? 2 : 0));
                set(0, 4 * pair + 2, y,
                    surface.Read(0, isHalfSize ? first + distance : first + 2, scale * y,
                                 isHalfSize ? 2 : 0));
                // A lone last pair is averaged with itself in the copy, which adds half a 10-bit
                // step, 32. Read would leave it out at distance 0, so it is added here.
                for (const int chroma : {1, 3})
                    set(0, 4 * pair + chroma, y,
                        isHalfSize && distance == 0
                            ? surface.At(0, first + chroma, scale * y) + 32
                            : surface.Read(0, first + chroma, scale * y, distance));
            }
        return expected.Contents();
    }
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            set(0, x, y, surface.Read(0, scale * x, scale * y, isHalfSize ? 1 : 0));
    for (int y = 0; y < (height + 1) / 2; ++y)
        for (int pair = 0; pair < pairs; ++pair)
            for (int channel = 0; channel < 2; ++channel) {
                // Both channels of a pair lie next to each other, so the same channel of the next
                // pair is 2 samples on.
                const uint32_t sample = surface.Read(1, 2 * scale * pair + channel, scale * y,
                                                     distanceOfPairs(pair, 2));
                if (planes[2])
                    set(size_t(1 + channel), pair, y, sample);
                else
                    set(1, 2 * pair + channel, y, sample);
            }
    return expected.Contents();
}

IntelDecoderTest::IntelDecoderTest(const Road& road)
    : IVFAMachine(road.machine), mUsesSystemMemory(road.usesSystemMemory) {
    IntelVPL::surfacePasses = 6000; // half a minute, since all the tests run at once
}

// The decoder has to go first, since its places are counted right afterwards. By then there must
// be no Intel decoder left of either size class, and no message from Direct3D.
IntelDecoderTest::~IntelDecoderTest() {
    mDecoder.reset();
    for (const bool isUHD : {false, true})
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::Intel, isUHD), 0);
    EXPECT_EQ(Direct3D::TakeMessages(), (std::set<std::string, std::less<>>()));
}

std::shared_ptr<DecompressorBase> IntelDecoderTest::Make(CodecType type) {
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, CodecVendor::Intel);
    return decoder;
}

// The decoder is made on the first call, for that film's codec, and later calls begin anew on the
// same one. Width and height fall back to the film's separately.
CodecErrorType IntelDecoderTest::Begin(const Film& film, const quonmediatypes::PixelFormat& format,
                                       int width, int height) {
    if (!mDecoder)
        mDecoder = Make(DecodeTools::TypeOf(film.settings.codec));
    quoncore::proplist::PropList properties;
    if (mUsesSystemMemory)
        properties.SetValue("UseSystemMemory", true);
    const auto& sets = film.stream.parameterSets;
    return mDecoder->BeginDecompression(width ? width : film.settings.width,
                                        height ? height : film.settings.height, format,
                                        {sets.begin(), sets.end()}, properties);
}

// Takes as many samples as there are frames, so `first` plus their number mustn't go past the
// stream's end. A null handle stands for a sample whose picture nobody wants. The frames have to
// live until mReports has their answers.
CodecErrorType IntelDecoderTest::Decode(const Film& film, size_t first,
                                        std::span<const KPixHand> frames) {
    return mDecoder->DecompressPixelsMultipleSamplesAsync(
        mReports.Completion(),
        DecodeTools::ToSamples(std::span(film.stream.samples).subspan(first, frames.size())),
        film.settings.width, film.settings.height, {}, {frames.begin(), frames.end()}, {});
}

CodecErrorType IntelDecoderTest::Decode(const Film& film, size_t sample, const Frame& frame) {
    const KPixHand pixels = frame.Handle();
    return Decode(film, sample, {&pixels, 1});
}
