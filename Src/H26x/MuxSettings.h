#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/MP4Muxer.h>

#include <string>

namespace Wendrix::H26x {

// Ends and frees a multiplexer that nobody has finished.
struct MuxerCloser {
    void operator()(mp4_muxer* muxer) const {
        mp4MuxDone(muxer, 1);
        mp4MuxFree(muxer);
    }
};
using MuxerPtr = std::unique_ptr<mp4_muxer, MuxerCloser>;

// Ends the file. False when it isn't whole.
bool Finish(MuxerPtr& muxer);

// Whether the file has a place for what the audio encoder makes.
bool HoldsSound(const H26xSettings& settings);

// Of an MP4 or 3GPP file, and the text they point at.
struct MuxSettings {
    // `adjust` is the host's.
    MuxSettings(const H26xSettings& settings, const std::function<void(mp4mux_settings&)>& adjust);
    MuxSettings(const MuxSettings&) = delete;
    MuxSettings& operator=(const MuxSettings&) = delete;

    // Null when they can't be used.
    MuxerPtr MakeMuxer() const;

    mp4mux_settings record{};
    std::string mMuxTempFolder;
};

} // namespace Wendrix::H26x
