#include "StreamEditing.h"

#include <algorithm>
#include <stdexcept>

namespace {

using Offset = Bytes::difference_type;

bool StandsAlone(uint8_t marker) {
    return marker == 0 || (marker >= kRST0 && marker <= kEOI);
}

} // namespace

size_t FindMarker(const Bytes& stream, uint8_t marker, size_t n) {
    for (size_t position = 0; position + 1 < stream.size();) {
        if (stream[position] != 0xFF || stream[position + 1] == 0xFF) {
            ++position;
            continue;
        }
        const uint8_t found = stream[position + 1];
        if (found == marker && n-- == 0)
            return position;
        position = StandsAlone(found) ? position + 2 : SegmentEnd(stream, position);
    }
    throw std::out_of_range("no such marker");
}

size_t SegmentEnd(const Bytes& stream, size_t begin) {
    return begin + 2 + (size_t{stream.at(begin + 2)} << 8) + stream.at(begin + 3);
}

void SetFrameSize(Bytes& stream, uint8_t frameMarker, uint16_t width, uint16_t height) {
    const size_t frame = FindMarker(stream, frameMarker);
    stream[frame + 5] = uint8_t(height >> 8);
    stream[frame + 6] = uint8_t(height);
    stream[frame + 7] = uint8_t(width >> 8);
    stream[frame + 8] = uint8_t(width);
}

Bytes MakeSegment(uint8_t marker, const Bytes& payload) {
    const size_t length = payload.size() + 2;
    Bytes segment(payload.size() + 4);
    segment[0] = 0xFF;
    segment[1] = marker;
    segment[2] = uint8_t(length >> 8);
    segment[3] = uint8_t(length);
    std::ranges::copy(payload, segment.begin() + 4);
    return segment;
}

Bytes MakeFlatQuantTable(uint8_t number, uint8_t value) {
    Bytes payload(65, value);
    payload[0] = number;
    return MakeSegment(kDQT, payload);
}

Bytes Slice(const Bytes& stream, size_t begin, size_t end) {
    return {stream.begin() + Offset(begin), stream.begin() + Offset(end)};
}

void Insert(Bytes& stream, size_t position, const Bytes& bytes) {
    stream.insert(stream.begin() + Offset(position), bytes.begin(), bytes.end());
}

void Erase(Bytes& stream, size_t begin, size_t end) {
    stream.erase(stream.begin() + Offset(begin), stream.begin() + Offset(end));
}
