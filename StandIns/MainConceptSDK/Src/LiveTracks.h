// Streams that are written while a file is made of them: their bytes lie in pipes, and messages say
// what they are.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/SettingsRecords.h"

#include <FFmpegBridge/MediaFile.h>

#include <memory>

namespace MainConceptSDK {

class LiveTrack {
public:
    virtual ~LiveTrack() = default;

    virtual FFmpegBridge::MediaTrack Track() const = 0;

    // Writes what has become whole with the bytes before this message. False when they are damaged
    // or the file takes no more.
    virtual bool Take(bufstream& input, uint32_t id, const void* record, uint32_t size,
                      FFmpegBridge::MediaFile& file) = 0;

    // Something has come, and nothing is left over.
    virtual bool IsWhole() const = 0;
};

// Null for an unknown stream. `index` is its place in the file.
std::unique_ptr<LiveTrack> OpenLiveTrack(const mp4mux_stream_settings& settings, size_t index);

} // namespace MainConceptSDK
