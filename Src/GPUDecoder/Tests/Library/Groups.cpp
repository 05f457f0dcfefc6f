#include "Groups.h"

#include <Tarvel/GPUFrames.h>

#include <algorithm>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

std::span<const uint8_t> GetMemory(const VideoFrameRef& frame) {
    Samples::WaitForPicture(frame);
    const auto memory = quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame);
    return {static_cast<const uint8_t*>(memory->GetDeviceAddress()), memory->GetSize()};
}

// As GPU frames lie: rows of whole words, chroma behind an even number of them.
PictureView ViewOf(const VideoFrameRef& frame) {
    const uint8_t* const bytes = GetMemory(frame).data();
    PictureView view;
    view.format = kNV12;
    view.width = frame->GetBounds().right;
    view.height = frame->GetBounds().bottom;
    const ptrdiff_t step = (view.width + 3) / 4 * 4;
    view.planes = {bytes, bytes + step * ((view.height + 1) / 2 * 2)};
    view.rowSteps = {step, step};
    return view;
}

} // namespace

VideoSettings SmallFilm(int width, int height) {
    return {.codec = VideoCodec::H264,
            .width = width,
            .height = height,
            .speed = EncoderSpeed::Veryfast,
            .quality = 20,
            .keyDistance = 12,
            .bPictures = 3,
            .bPyramid = true};
}

Group MakeGroup(const VideoSettings& settings, size_t firstKey, size_t keys) {
    const VideoSamples film =
        MakeVideoSamples(settings, int(firstKey + keys + 1) * settings.keyDistance);
    EXPECT_EQ(film.fault, "");
    std::vector<ptrdiff_t> places;
    for (size_t i = 0; i < film.samples.size(); ++i)
        if (film.samples[i].isKeyFrame)
            places.push_back(ptrdiff_t(i));
    const auto begin = film.samples.begin() + places[firstKey];
    Group group{settings,
                {begin, film.samples.begin() + places[firstKey + keys]},
                {},
                begin->displayNumber};

    const std::vector<Bytes> all = DecodeTools::DecodeAlone(film, settings.codec);
    const auto count = std::ranges::count_if(group.samples, [&](const VideoSample& sample) {
        return sample.displayNumber >= group.first; // else it needs the group before
    });
    group.pictures.assign(all.begin() + group.first, all.begin() + group.first + count);
    return group;
}

VideoFrameRef Group::ToSource(const quoncore::utility::Guid& video) const {
    Bytes stream;
    for (const VideoSample& sample : samples)
        stream.insert(stream.end(), sample.data.begin(), sample.data.end());
    return Samples::MakeGroup(
        stream, settings.width, settings.height, {.firstFrameNumber = first, .source = video},
        settings.fieldOrder == FieldOrder::Progressive ? quonmediatypes::FieldType::Progressive
                                                       : quonmediatypes::FieldType::UpperFirst);
}

Bytes Read(const VideoFrameRef& frame) {
    return DecodeTools::PlanesOf(ViewOf(frame));
}

bool IsBlue(const VideoFrameRef& frame) {
    const std::span<const uint8_t> memory = GetMemory(frame);
    const std::span<const uint8_t> luma = memory.first(memory.size() / 3 * 2);
    const std::span<const uint8_t> chroma = memory.subspan(luma.size());
    const auto is = [](int value) { return [value](uint8_t sample) { return sample == value; }; };
    return std::ranges::all_of(luma, is(32)) &&
           std::ranges::count_if(chroma, is(240)) == ptrdiff_t(chroma.size() / 2) &&
           std::ranges::count_if(chroma, is(118)) == ptrdiff_t(chroma.size() / 2);
}

GroupTest::GroupTest() : machine(std::in_place) {
    Calls::Reset();
    device = std::dynamic_pointer_cast<Dravik::SoftwareDevice>(
        Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA));
}

GroupTest::~GroupTest() {
    EndMachine();
}

void GroupTest::EndMachine() {
    device.reset();
    machine.reset();
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}

std::shared_ptr<Wendrix::Decoder> GroupTest::GetDecoder() {
    return Wendrix::Decoder::GetOrCreateDeviceDecoder(
        Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA));
}

std::vector<VideoFrameRef> GroupTest::AskForAll(Wendrix::Decoder& decoder, const Group& group,
                                                const VideoFrameRef& source) {
    std::vector<VideoFrameRef> frames;
    for (size_t i = 0; i < group.pictures.size(); ++i)
        frames.push_back(Samples::AskForPicture(decoder, source, group.first + int64_t(i)));
    return frames;
}

void GroupTest::ExpectPictures(const std::vector<VideoFrameRef>& frames, const Group& group) {
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_EQ(Read(frames[i]), group.pictures[i]) << i;
}
