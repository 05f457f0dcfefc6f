// One file of streams that are still being written.
#pragma once

#include "LiveTracks.h"

#include <mutex>
#include <vector>

namespace MainConceptSDK {

// Takes whatever comes when it comes: a host that pushes both streams from one thread would wait
// for ever if one stream had to wait for the other.
class LiveMuxing {
public:
    LiveMuxing(const mp4mux_settings& settings, bufstream& output)
        : mSettings(settings), mOutput(output) {}
    ~LiveMuxing();

    // False for an unknown stream, for what is no pipe's reading side, and once bytes have come.
    bool Add(const mp4mux_stream_settings& settings, bufstream& input);

    // Ends the file. False when a stream was empty or a part is missing.
    bool Finish();

private:
    struct Stream {
        bufstream_pipe* pipe;
        std::unique_ptr<LiveTrack> track;
    };

    bool Take(LiveTrack& track, bufstream& input, uint32_t id, const void* record, uint32_t size);
    bool Begin();
    void Detach();

    const mp4mux_settings mSettings;
    bufstream& mOutput;
    std::mutex mMutex; // each stream may be written by a thread of its own
    std::vector<Stream> mStreams;
    std::unique_ptr<FFmpegBridge::MediaFile> mFile;
    bool mIsBroken = false;
};

} // namespace MainConceptSDK
