/*
 * Finds the compressed frame inside a sample and reads its shape. FindFrame looks for the
 * identifier and the size, and returns a view into the caller's bytes, so the sample must outlive
 * the result. ReadShape takes such a frame and leaves the rest of the header to the decoder
 * library.
 */
#include "ProRes/ProResFrame.h"

#include <ProResEngine/ProResDecoder.h>

#include <cstring>

namespace Wendrix::ProRes {
namespace {

constexpr size_t kFrameStartBytes = 8; // size and identifier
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
        // This count is little-endian, unlike the frame's own size below, and covers its own four
        // bytes: 12 puts the frame at byte 12. A count past the end must not reach subspan, whose
        // behaviour would be undefined.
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

std::optional<FrameShape> ReadShape(std::span<const uint8_t> frame) {
    constexpr uint32_t k444 = 3;
    // Needs at least eight bytes, which FindFrame assures with kSmallestHeader.
    const auto header = frame.subspan(kFrameStartBytes);
    const ProResDecoder::BufferChunk chunk{header.data(), header.size(), nullptr};
    ProResDecoder::FrameHeaderInfo info;
    if (ProResDecoder::ParseFrameHeader(&info, &chunk) == 0)
        return std::nullopt;
    return FrameShape{int(info.width), int(info.height), info.chromaFormat != k444};
}

} // namespace Wendrix::ProRes
