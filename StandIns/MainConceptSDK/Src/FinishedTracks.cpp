#include "FinishedTracks.h"

#include <algorithm>

namespace MainConceptSDK {

using namespace FFmpegBridge;

MediaOutput OutputTo(bufstream& stream, bool canSeek) {
    MediaOutput output{
        [&stream](std::span<const uint8_t> data) { return stream.copy(data.data(), data.size()); }};
    if (canSeek)
        output.seek = [&stream](int64_t position) { return stream.seek(position); };
    return output;
}

std::optional<VideoCodec> CodecOf(int32_t streamType) {
    if (streamType == kStreamH264)
        return VideoCodec::H264;
    if (streamType == kStreamHEVC)
        return VideoCodec::HEVC;
    return std::nullopt;
}

std::optional<Ratio> RateOf(const mc_video_format* format) {
    if (!format)
        return std::nullopt;
    if (format->frameRateNumerator > 0 && format->frameRateDenominator > 0)
        return Ratio{format->frameRateNumerator, format->frameRateDenominator};
    constexpr int64_t kStepsPerSecond = 10'000'000;
    if (format->frameDuration <= 0 || format->frameDuration > INT32_MAX)
        return std::nullopt;
    return Ratio{kStepsPerSecond, int(format->frameDuration)};
}

std::vector<MediaTrack> DescribeTracks(const FinishedTracks& tracks) {
    std::vector<MediaTrack> descriptions;
    for (const auto& track : tracks)
        descriptions.push_back(track->Track());
    return descriptions;
}

bool WriteTracks(const MediaFileSettings& settings, const FinishedTracks& tracks,
                 MediaOutput output) {
    std::string reason;
    const auto file = MediaFile::Open(settings, DescribeTracks(tracks), std::move(output), reason);
    if (!file)
        return false;
    std::vector<std::optional<TrackSample>> next;
    for (size_t index = 0; index < tracks.size(); ++index) {
        tracks[index]->Describe(*file, index);
        next.push_back(tracks[index]->Next());
    }
    const auto isEarlier = [](const auto& left, const auto& right) {
        return left && (!right || left->decodingSecond < right->decodingSecond);
    };
    for (;;) {
        const auto first = std::ranges::min_element(next, isEarlier);
        if (first == next.end() || !*first)
            break;
        const auto index = size_t(first - next.begin());
        (*first)->sample.track = index;
        if (!file->Write((*first)->sample))
            return false;
        *first = tracks[index]->Next();
    }
    return std::ranges::all_of(tracks, [](const auto& track) { return track->IsWhole(); }) &&
           file->Finish();
}

} // namespace MainConceptSDK
