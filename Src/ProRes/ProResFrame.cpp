#include "ProRes/ProResFrame.h"

#include <cstring>

namespace Wendrix::ProRes {
namespace {

constexpr size_t kSmallestHeader = 28; // with size and identifier
constexpr uint32_t kMostBytesBefore = 255;

bool HasIdentifier(std::span<const uint8_t> bytes) {
    return bytes.size() >= 8 && std::memcmp(bytes.data() + 4, "icpf", 4) == 0;
}

} // namespace

FrameInSample FindFrame(std::span<const uint8_t> sample) {
    using enum CodecErrorType;
    if (sample.size() < 4)
        return {{}, FrameTooShort, "Compressed size too small."};
    if (!HasIdentifier(sample)) {
        const uint32_t before = uint32_t(sample[0]) | uint32_t(sample[1]) << 8 |
                                uint32_t(sample[2]) << 16 | uint32_t(sample[3]) << 24;
        if (before <= kMostBytesBefore && before <= sample.size())
            sample = sample.subspan(before);
        if (!HasIdentifier(sample))
            return {{}, Failed, "Bitstream corrupt."};
    }
    const uint32_t size = uint32_t(sample[0]) << 24 | uint32_t(sample[1]) << 16 |
                          uint32_t(sample[2]) << 8 | uint32_t(sample[3]);
    if (size > sample.size())
        return {{}, FrameTooShort, "Compressed size truncated."};
    if (size < kSmallestHeader)
        return {{}, Failed, "Bitstream corrupt."};
    return {sample.first(size)};
}

FrameShape ReadShape(std::span<const uint8_t> frame) {
    constexpr int k444 = 3;
    return {frame[16] << 8 | frame[17], frame[18] << 8 | frame[19], frame[20] >> 6 != k444};
}

} // namespace Wendrix::ProRes
