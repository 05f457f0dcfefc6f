/*
 * Writes finished video and sound into one MPEG transport stream in a single call. Each input is
 * opened as a track, the rates they need are added up, and the sum decides whether the caller's
 * multiplex rate is used. No state outlives the call.
 */
#include "MainConceptSDK/MPEG2Muxer.h"

#include "Entry.h"
#include "FinishedTracks.h"

using namespace MainConceptSDK;

namespace {

constexpr int32_t kTransportPacket = 188;

// The clock must not overtake the pictures: a rate that doesn't suffice is left out, and the stream
// is as long as it has to be.
FFmpegBridge::MediaFileSettings TransportStream(const mp2muxer_set_struct& settings,
                                                double needed) {
    FFmpegBridge::MediaFileSettings result{"mpegts", {{"max_delay", "700000"}}};
    // If the tracks need 8,400,000, a rate of 8,000,000 is dropped and 10,000,000 is kept. Without
    // the option, FFmpeg writes a variable rate.
    if (settings.muxRate > needed)
        result.options["muxrate"] = std::to_string(settings.muxRate);
    constexpr int64_t kLongestLead = 500'000; // pictures and sound begin below 0
    result.shift = kLongestLead;
    return result;
}

bool WriteStream(const mp2muxer_set_struct& settings, const mp4mux_stream_settings* videoSettings,
                 bufstream* video, bufstream* audio, bufstream& output) {
    FinishedTracks tracks;
    // Headers stay in the samples, as a transport stream has no description to hold them. Video
    // without settings is left out.
    if (video && videoSettings)
        tracks.push_back(OpenVideoTrack(*videoSettings, *video, SampleHeaders::KeptInSamples));
    if (audio)
        tracks.push_back(
            OpenAudioTrack(*audio, SampleHeaders::KeptInSamples, settings.soundStartTime));
    double needed = 0;
    for (const auto& track : tracks) {
        // One unreadable input fails the call before anything is written.
        if (!track)
            return false;
        needed += track->NeededRate();
    }
    return !tracks.empty() &&
           WriteTracks(TransportStream(settings, needed), tracks, OutputTo(output, false));
}

} // namespace

void mp2MuxDefaults(mp2muxer_set_struct* settings, int32_t) {
    *settings = {};
    // The only size that mp2MuxFiles accepts.
    settings->packetSize = kTransportPacket;
}

int32_t mp2MuxFiles(const mp2muxer_set_struct* settings,
                    const mp4mux_stream_settings* videoSettings, bufstream* video, bufstream* audio,
                    bufstream* output) {
    return Enter("mp2MuxFiles", [&] {
        return settings && output && settings->packetSize == kTransportPacket &&
               WriteStream(*settings, videoSettings, video, audio, *output);
    });
}
