#include "Kakadu/FieldCodestreams.h"

#include <algorithm>
#include <array>

namespace Wendrix::Kakadu {

namespace {

constexpr uint16_t kStartOfTilePart = 0xFF90, kStartOfPacket = 0xFF91, kEndOfCodestream = 0xFFD9;
constexpr size_t kMarkerBytes = 2, kTilePartHeader = 12, kPacketSegment = 6;

// Reads 0 behind the end.
uint32_t Read(std::span<const uint8_t> bytes, size_t position, int count) {
    uint32_t value = 0;
    for (int i = 0; i < count; ++i, ++position)
        value = value << 8 | (position < bytes.size() ? bytes[position] : 0);
    return value;
}

// The last tile-part may leave its length open. No packet holds a marker, but for the numbers in
// the segments before packets.
size_t FindEndMarker(std::span<const uint8_t> bytes, size_t position) {
    while (position + kMarkerBytes <= bytes.size()) {
        const uint32_t marker = Read(bytes, position, 2);
        if (marker == kEndOfCodestream)
            return position;
        position += marker == kStartOfPacket ? kPacketSegment : 1;
    }
    return bytes.size();
}

// Behind the end marker; the size of all bytes where there is none.
size_t FindEnd(std::span<const uint8_t> bytes) {
    size_t position = kMarkerBytes;
    while (position + kMarkerBytes <= bytes.size()) {
        const uint32_t marker = Read(bytes, position, 2);
        if (marker == kEndOfCodestream)
            return position + kMarkerBytes;
        if (marker != kStartOfTilePart) {
            position += kMarkerBytes + Read(bytes, position + kMarkerBytes, 2);
            continue;
        }
        const uint32_t length = Read(bytes, position + 6, 4);
        if (length == 0)
            position = FindEndMarker(bytes, position + kTilePartHeader);
        else
            position += std::max<size_t>(length, kTilePartHeader);
    }
    return bytes.size();
}

} // namespace

// Some compressors code interlaced frames as one picture.
bool HoldsFields(std::span<const uint8_t> frame, int pictureHeight) {
    constexpr size_t kImageEnd = 12, kImageStart = 20, kRowDistance = 44;
    const int64_t step = Read(frame, kRowDistance, 1);
    if (step == 0)
        return false;
    const int64_t rows = (Read(frame, kImageEnd, 4) + step - 1) / step -
                         (Read(frame, kImageStart, 4) + step - 1) / step;
    return rows < pictureHeight && rows <= pictureHeight / 2 + pictureHeight % 2;
}

std::span<const uint8_t> FindSecondCodestream(std::span<const uint8_t> frame) {
    // Writers may leave a gap between the two.
    constexpr std::array<uint8_t, 4> kStart{0xFF, 0x4F, 0xFF, 0x51};
    const auto rest = frame.subspan(FindEnd(frame));
    const auto found = std::search(rest.begin(), rest.end(), kStart.begin(), kStart.end());
    return rest.subspan(size_t(found - rest.begin()));
}

} // namespace Wendrix::Kakadu
