#include "H26x/InlineMux.h"

#include "H26x/Bufstreams.h"

#include <Hessar/AudioEncoder.h>

namespace Wendrix::H26x {

namespace {

constexpr uint32_t kPipeSize = 0x4000000, kPipeChunk = 0x800000, kFileBuffer = 0x10000;

mp4mux_stream_settings DescribeAudio(AudioEncoder& encoder) {
    mp4mux_stream_settings settings{};
    settings.type = kStreamAudio;
    settings.audioKind = AudioKind(encoder);
    settings.sampleRate = encoder.GetSampleRate();
    return settings;
}

} // namespace

std::unique_ptr<InlineMux> InlineMux::Start(const H26xSettings& settings,
                                            const std::function<void(mp4mux_settings&)>& adjust,
                                            const mp4mux_stream_settings& video, AudioPipe& audio) {
    std::unique_ptr<InlineMux> inlineMux(new InlineMux(settings, adjust));
    const bool isOpen = inlineMux->Open(video, DescribeAudio(*settings.mAudioEncoder), audio);
    return isOpen ? std::move(inlineMux) : nullptr;
}

bool InlineMux::Open(const mp4mux_stream_settings& video, const mp4mux_stream_settings& audio,
                     AudioPipe& audioPipe) {
    mMP4Muxer = mSettings.MakeMuxer();
    mVideoPipe.reset(MainConceptSDK::NewPipe(kPipeSize, kPipeChunk));
    mMuxOutputBufstream.reset(
        MainConceptSDK::OpenMP4Output(mFile.GetTempFile().FullPath().u16string(), kFileBuffer));
    return mMP4Muxer && mVideoPipe && mMuxOutputBufstream &&
           mp4MuxInitLive(mMP4Muxer.get(), 0, mMuxOutputBufstream.get()) == 0 &&
           mp4MuxAddLive(mMP4Muxer.get(), &video, mVideoPipe->reader()) == 0 &&
           mp4MuxAddLive(mMP4Muxer.get(), &audio, audioPipe.Stream().reader()) == 0;
}

bool InlineMux::WriteAccessUnit(const exporter::EncodedBuffer& unit,
                                const quonmediatypes::TickTime& time) {
    constexpr int64_t kTicksAt27MHz = quonmediatypes::kTicksPerSecond / 27000000;
    const access_unit_info info{.time = time.ToFrameCount(kTicksAt27MHz), .size = unit.size};
    return mVideoPipe->copy(unit.data, unit.size) &&
           mVideoPipe->auxinfo(kAuxAccessUnit, &info, sizeof(info)) == 0 &&
           mVideoPipe->auxinfo(kAuxAccessUnitEnd, nullptr, 0) == 0;
}

bool InlineMux::Finish() {
    const bool hasIndex = H26x::Finish(mMP4Muxer);
    if (!Close(mMuxOutputBufstream) || !hasIndex)
        return false;
    mFile.Commit();
    return true;
}

} // namespace Wendrix::H26x
