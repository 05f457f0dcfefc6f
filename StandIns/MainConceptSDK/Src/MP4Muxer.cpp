/*
 * Makes MP4 files in two ways from one handle. Finished streams are collected by mp4MuxInitFiles
 * and mp4MuxAddFile and written at once by mp4MuxRun; live ones are hooked up by mp4MuxInitLive
 * and mp4MuxAddLive and written as they come. Both ways end in mp4MuxDone, which reports whether
 * the file became whole.
 */
#include "MainConceptSDK/MP4Muxer.h"

#include "Containers.h"
#include "Entry.h"
#include "FinishedTracks.h"
#include "LiveMuxing.h"

#include <optional>

using namespace MainConceptSDK;

struct mp4_muxer {
    Calls::Alive alive{"MP4 multiplexer"};
    mp4mux_settings settings;
    bufstream* output = nullptr; // of finished streams
    FinishedTracks tracks;
    // Set by mp4MuxRun or by the end of live muxing, and read by mp4MuxDone.
    bool isWhole = false;
    std::optional<LiveMuxing> live;
};

// `settings` must point to a record; whatever it held is lost.
void mp4MuxDefaults(mp4mux_settings* settings, int32_t preset) {
    *settings = {};
    settings->preset = preset;
    settings->flavor = preset == kContainer3GPP ? kFlavorNone : kFlavorStandard;
}

int32_t mp4MuxChkSettings(const mc_callbacks*, const mp4mux_settings* settings, uint32_t,
                          uint32_t) {
    // With no tracks yet, only the settings are judged; mp4MuxRun asks again with the real ones.
    return Enter("mp4MuxChkSettings",
                 [&] { return settings && FindContainer(*settings, {}).has_value(); });
}

mp4_muxer* mp4MuxNew(const mc_callbacks*, const mc_callbacks*, const mp4mux_settings* settings) {
    mp4_muxer* muxer = nullptr;
    Enter("mp4MuxNew", [&] {
        if (settings && FindContainer(*settings, {}))
            muxer = new mp4_muxer{.settings = *settings};
        return muxer != nullptr;
    });
    return muxer;
}

int32_t mp4MuxInitFiles(mp4_muxer* muxer, uint32_t, bufstream* output) {
    return Enter("mp4MuxInitFiles", [&] {
        muxer->output = output;
        return output != nullptr;
    });
}

int32_t mp4MuxAddFile(mp4_muxer* muxer, const mp4mux_stream_settings* settings, bufstream* input) {
    return Enter("mp4MuxAddFile", [&] {
        if (!input)
            return false;
        // Without settings the stream is sound that starts at 0, so video always has settings to
        // read.
        const bool isSound = !settings || settings->type == kStreamAudio;
        auto track = isSound ? OpenAudioTrack(*input, SampleHeaders::InDescription,
                                              settings ? settings->startTime : 0)
                             : OpenVideoTrack(*settings, *input, SampleHeaders::InDescription);
        if (!track)
            return false;
        muxer->tracks.push_back(std::move(track));
        return true;
    });
}

int32_t mp4MuxRun(mp4_muxer* muxer) {
    return Enter("mp4MuxRun", [&] {
        // The choice depends on all tracks, so they must be added before.
        const auto container = FindContainer(muxer->settings, DescribeTracks(muxer->tracks));
        muxer->isWhole = muxer->output && !muxer->tracks.empty() && container &&
                         WriteTracks(*container, muxer->tracks, OutputTo(*muxer->output, true));
        return muxer->isWhole;
    });
}

int32_t mp4MuxInitLive(mp4_muxer* muxer, uint32_t, bufstream* output) {
    return Enter("mp4MuxInitLive", [&] {
        // Built in place, since its mutex can't be moved. A second call drops the earlier muxing.
        // The output is held by reference and must last until mp4MuxDone.
        if (output)
            muxer->live.emplace(muxer->settings, *output);
        return output != nullptr;
    });
}

int32_t mp4MuxAddLive(mp4_muxer* muxer, const mp4mux_stream_settings* settings, bufstream* input) {
    return Enter("mp4MuxAddLive", [&] {
        return muxer->live && settings && input && muxer->live->Add(*settings, *input);
    });
}

int32_t mp4MuxDone(mp4_muxer* muxer, int32_t abort) {
    return Enter("mp4MuxDone", [&] {
        if (muxer->live)
            muxer->isWhole = !abort && muxer->live->Finish();
        // Unhooks the pipes, also after an abort, when Finish wasn't called. The result of
        // mp4MuxRun isn't touched if nothing was live.
        muxer->live.reset();
        return muxer->isWhole && !abort;
    });
}

void mp4MuxFree(mp4_muxer* muxer) {
    delete muxer;
}
