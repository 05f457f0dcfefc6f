#include "Headers/EncodedUnits.h"

#include "Headers/Units.h"

namespace FFmpegBridge {

namespace {

constexpr size_t kStartCodeBytes = 3;

int TypeOf(VideoCodec codec, std::span<const uint8_t> unit) {
    return codec == VideoCodec::H264 ? unit[0] & 31 : unit[0] >> 1 & 63;
}

} // namespace

std::vector<std::span<const uint8_t>> SplitEncoded(std::span<const uint8_t> stream) {
    std::vector<std::span<const uint8_t>> units;
    for (auto rest = SkipStartCode(stream); !rest.empty();) {
        const auto next = SkipStartCode(rest);
        size_t size = rest.size() - (next.empty() ? 0 : next.size() + kStartCodeBytes);
        while (size > 0 && rest[size - 1] == 0)
            --size;
        if (size > 0)
            units.push_back(rest.first(size));
        rest = next;
    }
    return units;
}

bool IsParameterSet(VideoCodec codec, std::span<const uint8_t> unit) {
    const int type = TypeOf(codec, unit);
    return codec == VideoCodec::H264 ? type == 7 || type == 8 : type >= 32 && type <= 34;
}

bool IsGreeting(std::span<const uint8_t> unit) {
    constexpr int kAdditionalInformation = 6, kUnregisteredUserData = 5;
    return unit.size() > 1 && TypeOf(VideoCodec::H264, unit) == kAdditionalInformation &&
           unit[1] == kUnregisteredUserData;
}

} // namespace FFmpegBridge
