/*
 * Describes small films, decodes them with FFmpeg alone for reference, and brings hosts' frames
 * and decoded pictures into one planar form in which their bytes can be compared. The settings
 * build on each other: ReorderedFilm starts from SmallFilm, and MakeGroupedFilm adds open groups
 * before it encodes. A host's frame passes through ViewOf, which finds its planes, and PlanesOf,
 * which copies them without padding by way of SamplesOf. DecodeAlone ends in the same PlanesOf, so
 * both sides of a comparison are laid out alike.
 */
#include "DecodeTools.h"

#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <Plexar/Format.h>

#include <algorithm>
#include <cmath>
#include <limits>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace DecodeTools {

namespace {

PictureFormat FormatOf(const quonmediatypes::PixelFormat& format) {
    using enum quonmediatypes::SampleLayout;
    switch (GetSampleLayout(format)) {
    case NV12:
        return kNV12;
    case P010:
        return kP010;
    case P216: // decoders fill in 10 bits
        return {SampleOrder::BiPlanar, ChromaSampling::Half422, 10, false, false, true};
    case YV12:
        return kI420;
    case BGRA8:
        return kBGRA;
    case ARGB8:
        return kARGB;
    case BGRA16:
        return kBGRA16;
    case UYVY8:
        return kUYVY;
    case V210:
        return kV210;
    default:
        // Marks the test as failed but lets it run on with an empty format; a new layout needs a
        // case above.
        ADD_FAILURE() << "a format that no test has needed";
        return {};
    }
}

} // namespace

VideoSettings SmallFilm(VideoCodec codec) {
    return {.codec = codec,
            .width = kWidth,
            .height = kHeight,
            .speed = EncoderSpeed::Veryfast,
            .rateControl = RateControl::Lossless,
            .keyDistance = 12};
}

VideoSettings ReorderedFilm(VideoCodec codec, int bits) {
    VideoSettings film = SmallFilm(codec);
    film.bits = bits;
    film.bPictures = 3;
    if (codec == VideoCodec::H264) {
        film.rateControl = RateControl::ConstantQuality;
        film.quality = 1;
    }
    return film;
}

VideoSettings WithOpenGroups(VideoSettings film) {
    film.bPyramid = film.openGroups = true;
    return film;
}

VideoSettings WithFields(VideoSettings film) {
    film.fieldOrder = FieldOrder::TopFirst;
    // Rounds up to a multiple of 4: 90 becomes 93 / 4 * 4 = 92, and 92 stays.
    film.height = (film.height + 3) / 4 * 4; // x264 takes no others
    return film;
}

Wendrix::CodecType TypeOf(VideoCodec codec) {
    return codec == VideoCodec::H264 ? Wendrix::CodecType::H264 : Wendrix::CodecType::HEVC;
}

Wendrix::CompressedSamples ToSamples(std::span<const VideoSample> samples) {
    Wendrix::CompressedSamples result;
    for (const VideoSample& sample : samples)
        result.push_back(ToMemory(sample.data));
    return result;
}

// The view only points into the frame's pixels, so the frame's memory must outlive it. Plexar
// finds the planes of planar formats; where it answers anything but success, the frame is taken as
// one plane that starts at row 0.
PictureTarget ViewOf(const Samples::Picture& frame) {
    PictureTarget view;
    view.format = FormatOf(frame.Format());
    view.width = frame.Width();
    view.height = frame.Height();
    int32_t rowBytes[3];
    if (Plexar_GetPlanarBuffers(kpixGetPixels(frame.Handle()),
                                Plexar_QUONPixelFormatToPlexarPixelFormat(frame.Format()),
                                view.width, view.height, view.planes.data(),
                                rowBytes) == kPlexar_Success) {
        std::copy(rowBytes, rowBytes + 3, view.rowSteps.begin());
    } else {
        view.planes[0] = frame.Row(0);
        view.rowSteps[0] = frame.RowStep();
    }
    return view;
}

// The buffer has exactly the size of the layout without padding, so two pictures of the same size
// and format give buffers that can be compared whole.
Bytes SamplesOf(const PictureView& picture, const PictureFormat& format) {
    Bytes samples(PictureBytes(format, picture.width, picture.height));
    EXPECT_TRUE(
        CopyPlanes(picture, LayOutPicture(format, picture.width, picture.height, samples.data())));
    return samples;
}

Bytes PlanesOf(const PictureView& picture, int bits) {
    return SamplesOf(picture,
                     PlanarYCbCr(picture.format.chroma, bits != 0 ? bits : picture.format.bits));
}

Bytes PlanesOf(const Samples::Picture& frame) {
    return PlanesOf(ViewOf(frame));
}

// The differences are taken as int, so they can be negative without wrapping. Equal buffers give
// infinity, which passes any lower bound. When every sample is off by 1, the sum equals the size
// and the result is 10 * log10(65025), about 48.1 dB.
double PSNR(const Bytes& a, const Bytes& b) {
    EXPECT_EQ(a.size(), b.size());
    double sum = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        sum += double(a[i] - b[i]) * (a[i] - b[i]);
    return sum == 0 ? std::numeric_limits<double>::infinity()
                    : 10 * std::log10(255. * 255 * double(a.size()) / sum);
}

std::vector<Bytes> DecodeAlone(std::span<const VideoSample> samples, const char* codec, int bits) {
    const auto decoder = Decoder::Open({.codec = codec});
    for (const VideoSample& sample : samples)
        EXPECT_TRUE(decoder->Send(sample.data));
    // Tells the decoder that no more samples follow, so that it also gives out the pictures it
    // holds back for reordering. Receive then ends the loop with null.
    decoder->Drain();
    std::vector<Bytes> pictures;
    while (const auto picture = decoder->Receive())
        pictures.push_back(PlanesOf(picture->view, bits));
    return pictures;
}

std::vector<Bytes> DecodeAlone(const VideoSamples& stream, VideoCodec codec, int bits) {
    return DecodeAlone(stream.samples, CodecName(codec), bits);
}

// If a group's key picture has the display number 12, a sample of that group with the number 10
// needs the former group, and one with 13 doesn't.
bool GroupedFilm::NeedsFormerGroup(size_t group, size_t sample) const {
    return stream.samples[sample].displayNumber < stream.samples[groups[group]].displayNumber;
}

GroupedFilm MakeGroupedFilm(VideoSettings settings) {
    constexpr int kGroups = 3;
    settings = WithOpenGroups(settings);
    // With a key distance of 12 this makes 36 pictures, and the key frames found below must then
    // number three.
    const int pictures = kGroups * settings.keyDistance;
    GroupedFilm film{settings, MakeVideoSamples(settings, pictures), {}, {}};
    EXPECT_EQ(film.stream.fault, "");
    film.pictures = DecodeAlone(film.stream, settings.codec);
    EXPECT_EQ(film.pictures.size(), size_t(pictures));
    for (size_t sample = 0; sample < film.stream.samples.size(); ++sample)
        if (film.stream.samples[sample].isKeyFrame)
            film.groups.push_back(sample);
    EXPECT_EQ(film.groups.size(), size_t(kGroups));
    // The end serves as one more beginning, so that group g is always the samples from groups[g]
    // up to groups[g + 1], the last group included.
    film.groups.push_back(film.stream.samples.size());
    return film;
}

} // namespace DecodeTools
