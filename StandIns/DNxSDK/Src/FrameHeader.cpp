#include "FrameHeader.h"

namespace DNxSDK {

std::optional<DNX_FrameInfo> ReadFrameHeader(std::span<const uint8_t> frame) {
    constexpr size_t kLeastHeaderBytes = 640;
    const auto read16 = [&](size_t at) { return frame[at] << 8 | frame[at + 1]; };
    const auto read32 = [&](size_t at) {
        return uint32_t(read16(at)) << 16 | uint32_t(read16(at + 2));
    };
    // It begins with its own length, which grows with the number of macroblock rows.
    if (frame.size() < kLeastHeaderBytes || read32(0) < kLeastHeaderBytes ||
        read32(0) > frame.size())
        return std::nullopt;
    DNX_FrameInfo info{.compressionID = int32_t(read32(0x28)),
                       .codedWidth = read16(0x1A),
                       .height = read16(0x18),
                       .isInterlaced = (frame[5] & 2) != 0};
    // Interlaced frames tell the rows of a field, in rare files those of both: the number of
    // macroblock rows, always a field's, decides.
    if (info.isInterlaced && (info.height + 15) / 16 == read16(0x16C))
        info.height *= 2;
    return info;
}

} // namespace DNxSDK
