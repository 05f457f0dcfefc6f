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
        if (found == marker && n-- == 0) {
            return position;
        }
        position = StandsAlone(found) ? position + 2 : SegmentEnd(stream, position);
    }
    throw std::out_of_range("no such marker");
}

size_t SegmentEnd(const Bytes& stream, size_t begin) {
    return begin + 2 + (size_t{stream.at(begin + 2)} << 8) + stream.at(begin + 3);
}

Bytes MakeSegment(uint8_t marker, const Bytes& payload) {
    const size_t length = payload.size() + 2;
    Bytes segment(payload.size() + 4);
    segment[0] = 0xFF;
    segment[1] = marker;
    segment[2] = static_cast<uint8_t>(length >> 8);
    segment[3] = static_cast<uint8_t>(length);
    std::ranges::copy(payload, segment.begin() + 4);
    return segment;
}

Bytes MakeFlatQuantTable(uint8_t number, uint8_t value) {
    Bytes payload(65, value);
    payload[0] = number;
    return MakeSegment(kDQT, payload);
}

Bytes Slice(const Bytes& stream, size_t begin, size_t end) {
    return {stream.begin() + static_cast<Offset>(begin), stream.begin() + static_cast<Offset>(end)};
}

void Insert(Bytes& stream, size_t position, const Bytes& bytes) {
    stream.insert(stream.begin() + static_cast<Offset>(position), bytes.begin(), bytes.end());
}

void Erase(Bytes& stream, size_t begin, size_t end) {
    stream.erase(stream.begin() + static_cast<Offset>(begin),
                 stream.begin() + static_cast<Offset>(end));
}
