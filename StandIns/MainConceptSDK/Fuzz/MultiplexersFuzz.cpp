// A stream of pictures or sound into files of both kinds, finished and while it is written. The
// first byte says what it is.
#include "Require.h"

#include <MainConceptSDK/MP4Muxer.h>
#include <MainConceptSDK/MPEG2Muxer.h>

#include <algorithm>
#include <cstring>
#include <span>

namespace {

class MemoryReader final : public bufstream {
public:
    explicit MemoryReader(std::span<const uint8_t> data) : mData(data) {}

    uint32_t read(uint8_t* to, uint32_t size) override {
        const size_t taken = std::min<size_t>(size, mData.size() - mPosition);
        std::copy_n(mData.data() + mPosition, taken, to);
        mPosition += taken;
        return uint32_t(taken);
    }
    bool seek(int64_t position) override {
        mPosition = size_t(position);
        return mPosition <= mData.size();
    }

private:
    std::span<const uint8_t> mData;
    size_t mPosition = 0;
};

// Takes everything and keeps nothing, but reads what it gets.
class Output final : public bufstream {
public:
    uint8_t* request(uint32_t size) override { return size <= sizeof(mRoom) ? mRoom : nullptr; }
    uint32_t confirm(uint32_t size) override { return size; }
    bool seek(int64_t position) override { return position >= 0; }

private:
    uint8_t mRoom[4096];
};

void WriteMP4(const mp4mux_stream_settings* video, std::span<const uint8_t> data) {
    mp4mux_settings settings;
    mp4MuxDefaults(&settings, kContainerMP4);
    mp4_muxer* const muxer = mp4MuxNew(nullptr, nullptr, &settings);
    Require(muxer, "no multiplexer");
    Output output;
    MemoryReader input(data);
    Require(mp4MuxInitFiles(muxer, 0, &output) == 0, "no output");
    if (mp4MuxAddFile(muxer, video, &input) == 0)
        mp4MuxRun(muxer);
    mp4MuxDone(muxer, 0);
    mp4MuxFree(muxer);
}

void WriteTransportStream(const mp4mux_stream_settings* video, std::span<const uint8_t> data) {
    mp2muxer_set_struct settings;
    mp2MuxDefaults(&settings, 5);
    settings.muxRate = 2'000'000;
    Output output;
    MemoryReader input(data);
    mp2MuxFiles(&settings, video, video ? &input : nullptr, video ? nullptr : &input, &output);
}

// In pieces of any size, each with a message.
void WriteLive(const mp4mux_stream_settings* video, std::span<const uint8_t> data) {
    mp4mux_settings settings;
    mp4MuxDefaults(&settings, kContainerMP4);
    mp4_muxer* const muxer = mp4MuxNew(nullptr, nullptr, &settings);
    Output output;
    bufstream_pipe* const pipe = MainConceptSDK::NewPipe(1 << 20, 1 << 14);
    const mp4mux_stream_settings audio{.type = kStreamAudio};
    Require(mp4MuxInitLive(muxer, 0, &output) == 0, "no output");
    Require(mp4MuxAddLive(muxer, video ? video : &audio, pipe->reader()) == 0, "no stream");
    int64_t time = 0;
    while (!data.empty()) {
        const size_t size = std::min<size_t>(data.size(), data[data.size() / 2] * 16 + 1);
        const access_unit_info info{.time = time, .size = uint32_t(size)};
        if (!pipe->copy(data.data(), size) || pipe->auxinfo(kAuxAccessUnit, &info, sizeof(info)))
            break;
        data = data.subspan(size);
        time += 900'900;
    }
    mp4MuxDone(muxer, 0);
    mp4MuxFree(muxer);
    pipe->done(false);
    pipe->free();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0)
        return 0;
    const mc_video_format format{
        .frameRateNumerator = 30000, .frameRateDenominator = 1001, .width = 64, .height = 64};
    const mp4mux_stream_settings streams[] = {{.type = kStreamH264, .video = &format},
                                              {.type = kStreamHEVC, .video = &format}};
    const mp4mux_stream_settings* const video = data[0] % 3 < 2 ? &streams[data[0] % 3] : nullptr;
    WriteMP4(video, {data + 1, size - 1});
    WriteLive(video, {data + 1, size - 1});
    WriteTransportStream(video, {data + 1, size - 1});
    return 0;
}
