#include "Containers.h"

#include <algorithm>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

struct Container {
    int32_t preset;
    int32_t flavor;
    const char* format;
    const char* brand; // of the format's own, for what its muxer refuses
    bool hasMPEGSound;
    bool needsBothTracks = false; // or its muxer refuses them
};

constexpr Container kContainers[] = {
    {kContainerMP4, kFlavorStandard, "mp4", nullptr, true},
    {kContainerMP4, kFlavorNone, "mp4", nullptr, true},
    {kContainerMP4, kFlavorIPOD, "ipod", "M4V ", false},
    {kContainerMP4, kFlavorPSP, "psp", "MSNV", false, true},
    {kContainer3GPP, kFlavorNone, "3gp", "3gp6", false},
};

} // namespace

std::optional<MediaFileSettings> FindContainer(const mp4mux_settings& settings,
                                               std::span<const MediaTrack> tracks) {
    const auto* const container =
        std::ranges::find_if(kContainers, [&](const Container& candidate) {
            return candidate.preset == settings.preset && candidate.flavor == settings.flavor;
        });
    if (container == std::end(kContainers))
        return std::nullopt;
    MediaFileSettings found{container->format};
    bool isRefused = container->needsBothTracks && tracks.size() != 2;
    for (const MediaTrack& track : tracks) {
        const bool isMPEGSound =
            track.codec == TrackCodec::MPEGLayer1 || track.codec == TrackCodec::MPEGLayer2;
        if (isMPEGSound && !container->hasMPEGSound)
            return std::nullopt;
        isRefused |= track.codec == TrackCodec::HEVC;
    }
    if (!isRefused)
        return found;
    found.format = "mp4";
    if (container->brand)
        found.options["brand"] = container->brand;
    return found;
}

} // namespace MainConceptSDK
