// Coded pictures and sound in one file, of any container that libavformat writes.
#pragma once

#include "FFmpegBridge/VideoDescription.h"

#include <functional>
#include <map>
#include <span>
#include <vector>

namespace FFmpegBridge {

enum class TrackCodec : uint8_t { H264, HEVC, AAC, MPEGLayer1, MPEGLayer2 };

constexpr TrackCodec TrackOf(VideoCodec codec) {
    return codec == VideoCodec::H264 ? TrackCodec::H264 : TrackCodec::HEVC;
}

struct MediaTrack {
    TrackCodec codec = TrackCodec::H264;
    Ratio
        rate; // units a second in which times are counted: pictures, or samples of sound as {n, 1}
    int width = 0;
    int height = 0;
    int channels = 0;
};

struct AudioDescription {
    int sampleRate = 0;
    int channels = 0;
    std::vector<uint8_t> configuration{}; // of AAC whose samples have no headers
};

struct MediaSample {
    size_t track = 0;
    std::span<const uint8_t> data; // pictures with start codes
    int64_t time = 0;              // when it is shown or heard; may begin below 0
    int64_t decodingTime = 0;      // grows within a track
    int64_t duration = 1;
    bool isKeyFrame = true;
};

struct MediaFileSettings {
    std::string format;                           // libavformat's name: "mp4", "3gp", "mpegts"
    std::map<std::string, std::string> options{}; // by their names in FFmpeg's manual
    int64_t shift = 0;                            // microseconds that are added to all times
};

struct MediaOutput {
    std::function<bool(std::span<const uint8_t>)> write;
    std::function<bool(int64_t)> seek{}; // from the beginning; empty for a stream
};

// One thread at a time. Samples of different tracks may come in any order; players like them near
// to each other. Nothing throws but std::bad_alloc.
class FFMPEG_BRIDGE_API MediaFile {
public:
    // Null when the container can't hold these tracks; `reason` says why. Begins to write.
    static std::unique_ptr<MediaFile> Open(const MediaFileSettings& settings,
                                           std::span<const MediaTrack> tracks, MediaOutput output,
                                           std::string& reason);
    ~MediaFile(); // without Finish, the file stays incomplete

    // It may be told after the first samples were written.
    void Describe(size_t track, const VideoDescription& description);
    void Describe(size_t track, const AudioDescription& description);

    bool Write(const MediaSample& sample);
    // Writes the index. False when anything is missing in the file.
    bool Finish();

private:
    struct State;
    explicit MediaFile(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

} // namespace FFmpegBridge
