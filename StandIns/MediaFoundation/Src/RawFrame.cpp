/*
 * Turns a mosaic into the bytes of one stored frame and back. Writing encodes the rows in strips
 * of kStripRows and notes where each ends; reading checks the header and the table of ends, then
 * cuts the data along them without decoding anything. The strips that come back are views into the
 * caller's data, which must outlive the frame.
 */
#include "RawFrame.h"

#include <RawCamera/MosaicCoder.h>

#include <algorithm>
#include <cstring>

namespace MediaFoundation {

namespace {

constexpr int32_t kLongestSide = 16384;

struct FrameHeader {
    uint8_t mark[4] = {'R', 'G', 'G', 'B'};
    int32_t width = 0, height = 0;
    ProResRaw::FrameMetadata metadata;
};
// The header is copied to and from the data as it lies in memory, so another size or order of its
// fields would change the format.
static_assert(sizeof(FrameHeader) == 72);

// Rounds up, so that a shorter last strip counts too: 1080 rows give (1080 + 63) / 64 = 17 strips,
// the last of 56 rows.
int32_t StripCount(int32_t height) {
    return (height + kStripRows - 1) / kStripRows;
}

} // namespace

std::optional<RawFrame> ReadRawFrame(std::span<const uint8_t> data) {
    FrameHeader header;
    if (data.size() < sizeof(header))
        return std::nullopt;
    std::memcpy(&header, data.data(), sizeof(header));
    const auto isGood = [](int32_t side) { return side >= 2 && side <= kLongestSide; };
    if (!std::ranges::equal(header.mark, FrameHeader().mark) || !isGood(header.width) ||
        !isGood(header.height) ||
        data.size() < RawCamera::LeastCodedBytes(header.width, header.height))
        return std::nullopt;

    std::vector<uint32_t> ends(size_t(StripCount(header.height)));
    const size_t endsBytes = ends.size() * sizeof(uint32_t);
    // The first strip begins behind the table: with 17 strips at 72 + 17 * 4 = 140.
    size_t start = sizeof(header) + endsBytes;
    if (data.size() < start)
        return std::nullopt;
    std::memcpy(ends.data(), data.data() + sizeof(header), endsBytes);
    RawFrame frame{header.width, header.height, header.metadata, {}};
    for (const uint32_t end : ends) {
        // As start moves to the previous end, ends can't run backwards or into the table, and the
        // subtraction below can't wrap. Equal ends pass as an empty strip.
        if (end < start || end > data.size())
            return std::nullopt;
        frame.strips.push_back(data.subspan(start, end - start));
        start = end;
    }
    return frame;
}

std::vector<uint8_t> WriteRawFrame(const RawCamera::MosaicRows& mosaic,
                                   const ProResRaw::FrameMetadata& metadata) {
    const FrameHeader header{.width = mosaic.width, .height = mosaic.height, .metadata = metadata};
    std::vector<uint32_t> ends(size_t(StripCount(mosaic.height)));
    // Room for header and table comes first, so that the sizes noted below are offsets from the
    // frame's beginning. Both are filled in last, when the ends are known.
    std::vector<uint8_t> data(sizeof(header) + ends.size() * sizeof(uint32_t));
    for (int32_t top = 0; top < mosaic.height; top += kStripRows) {
        RawCamera::MosaicRows rows = mosaic;
        rows.samples += mosaic.step * top;
        rows.height = std::min(kStripRows, mosaic.height - top);
        RawCamera::EncodeMosaic(rows, kSensorBits, data);
        ends[size_t(top / kStripRows)] = uint32_t(data.size());
    }
    std::memcpy(data.data(), &header, sizeof(header));
    std::memcpy(data.data() + sizeof(header), ends.data(), ends.size() * sizeof(uint32_t));
    return data;
}

} // namespace MediaFoundation
