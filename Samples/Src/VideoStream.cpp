#include "Samples/VideoStream.h"

#include <FFmpegBridge/Planes.h>
#include <TestFilms/VideoSamples.h>

#include <stdexcept>

namespace Samples {

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr YCbCrCoding kBT709{ColorMatrix::BT709, false};

// The film in the encoder's own layout. The memory is one block for each picture.
std::vector<std::vector<uint8_t>> ToPlanes(const std::vector<Samples::Picture>& film,
                                           const PictureFormat& format,
                                           std::vector<PictureView>& views) {
    std::vector<std::vector<uint8_t>> memory;
    for (const Samples::Picture& picture : film) {
        PictureView source;
        source.format = kBGRA;
        source.width = picture.Width();
        source.height = picture.Height();
        source.planes[0] = picture.Row(0);
        source.rowSteps[0] = picture.RowStep();
        memory.emplace_back(PictureBytes(format, source.width, source.height));
        const PictureTarget target =
            LayOutPicture(format, source.width, source.height, memory.back().data());
        if (!ConvertPlanes(source, {}, target, kBT709))
            throw std::runtime_error("no conversion to Y'CbCr");
        views.push_back(target);
    }
    return memory;
}

} // namespace

Stream EncodeVideo(const std::vector<Samples::Picture>& film, VideoSettings settings) {
    settings.width = film.front().Width();
    settings.height = film.front().Height();
    settings.colors = {1, 1, 1, false};
    settings.quality = 16;
    std::vector<PictureView> views;
    const auto memory = ToPlanes(film, PlanarYCbCr(settings.chroma, settings.bits), views);
    VideoSamples samples = MakeVideoSamples(settings, views);
    if (!samples.fault.empty())
        throw std::runtime_error(samples.fault);
    Stream stream{settings.width, settings.height};
    for (VideoSample& sample : samples.samples) {
        stream.frames.push_back(std::move(sample.data));
        stream.displayNumbers.push_back(sample.displayNumber);
    }
    stream.parameters.assign(samples.parameterSets.begin(), samples.parameterSets.end());
    return stream;
}

} // namespace Samples
