// Elementary streams that lie in files, as the samples of a container. Their pictures carry no
// times: these follow from the order in which they are shown.
#pragma once

#include "MainConceptSDK/Bufstreams.h"
#include "MainConceptSDK/SettingsRecords.h"

#include <FFmpegBridge/MediaFile.h>

#include <memory>
#include <optional>
#include <vector>

namespace MainConceptSDK {

struct TrackSample {
    FFmpegBridge::MediaSample sample; // its data is valid until the next one is asked for
    double decodingSecond = 0;
};

class FinishedTrack {
public:
    virtual ~FinishedTrack() = default;

    virtual FFmpegBridge::MediaTrack Track() const = 0;
    // Containers with an index store what all samples share only once.
    virtual void Describe(FFmpegBridge::MediaFile& file, size_t track) const = 0;

    // Empty at the end.
    virtual std::optional<TrackSample> Next() = 0;
    // Whether the last Next() was the end of a sound stream.
    virtual bool IsWhole() const = 0;

    // Bits a second that a transport stream needs, so that no sample comes later than it is
    // decoded.
    virtual double NeededRate() const = 0;
};

enum class SampleHeaders : uint8_t { KeptInSamples, InDescription };

// Null when the input holds no such stream, or a damaged one. The input has to outlive the track.
std::unique_ptr<FinishedTrack> OpenVideoTrack(const mp4mux_stream_settings& settings,
                                              bufstream& input, SampleHeaders headers);
// `startTime` counts 27 MHz.
std::unique_ptr<FinishedTrack> OpenAudioTrack(bufstream& input, SampleHeaders headers,
                                              int64_t startTime);

using FinishedTracks = std::vector<std::unique_ptr<FinishedTrack>>;
std::vector<FFmpegBridge::MediaTrack> DescribeTracks(const FinishedTracks& tracks);

// Side by side. False when a part is missing.
bool WriteTracks(const FFmpegBridge::MediaFileSettings& settings, const FinishedTracks& tracks,
                 FFmpegBridge::MediaOutput output);

FFmpegBridge::MediaOutput OutputTo(bufstream& stream, bool canSeek);

std::optional<FFmpegBridge::VideoCodec> CodecOf(int32_t streamType);
// Of the exact numbers, or of the rounded duration.
std::optional<FFmpegBridge::Ratio> RateOf(const mc_video_format* format);

} // namespace MainConceptSDK
