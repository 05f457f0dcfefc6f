/*
 * Reads a JPEG 2000 main header directly from its bytes, to judge its claims before a decoder acts
 * on them. CheckMainHeader takes the image's sides and tiles from the size segment, then estimates
 * the packets from the coding style, and compares both with the number of bytes there are. Reads
 * behind the end give 0 instead of failing, so the checks also have to cope with fields that are
 * cut off.
 */
#include "MainHeader.h"

#include "Reports.h"

#include <algorithm>

namespace kdu_core {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint64_t DivideUp(uint64_t value, uint64_t divisor) {
    return (value + divisor - 1) / divisor;
}

// Big-endian; 0 behind the end.
uint64_t Read(Bytes bytes, size_t position, size_t count) {
    uint64_t value = 0;
    for (size_t i = position; i < position + count; ++i)
        value = value << 8 | (i < bytes.size() ? bytes[i] : 0);
    return value;
}

constexpr size_t kWidth = 8, kHeight = 12; // fields of the size segment

// One side of the image and of its tiles.
struct Side {
    uint64_t end, start, tile, tileStart;

    uint64_t Length() const { return end - start; }
    uint64_t CountTiles() const { return DivideUp(end - tileStart, tile); }
};

Side ReadSide(Bytes codestream, size_t position) {
    // Fields for width and height alternate, four bytes each, so the next one of the same side is
    // 8 bytes on: the width's are at 8, 16, 24 and 32.
    const auto read = [&](size_t field) { return Read(codestream, position + 8 * field, 4); };
    const Side side{read(0), read(1), read(2), read(3)};
    // Keeps the arithmetic in Side valid: no division by 0, and no difference that falls below 0.
    if (side.tile == 0 || side.start >= side.end || side.tileStart > side.start)
        ReportError("The codestream has no image");
    return side;
}

// Every packet takes a byte at least. Tiles, and components with a coding style of their own, may
// have more.
uint64_t CountPackets(Bytes codestream, const Side& width, const Side& height) {
    const size_t style = FindSegment(codestream, Segment::CodingStyle) + 4;
    const bool hasPrecincts = Read(codestream, style, 1) & 1;
    const uint64_t layers = Read(codestream, style + 2, 2);
    // The cap keeps the shift below within 64 bits: at most 32 halvings and a precinct exponent of
    // 15 make 47.
    const uint64_t levels = std::min<uint64_t>(Read(codestream, style + 5, 1), 32);
    const size_t precincts = style + 10, components = size_t(Read(codestream, 40, 2));
    uint64_t packets = 0;
    for (size_t i = 0; i < components; ++i) {
        const size_t steps = 43 + 3 * i;
        const uint64_t columns = width.Length() / std::max<uint64_t>(Read(codestream, steps, 1), 1);
        const uint64_t rows =
            height.Length() / std::max<uint64_t>(Read(codestream, steps + 1, 1), 1);
        for (uint64_t resolution = 0; resolution <= levels; ++resolution) {
            // One byte for each resolution, from the smallest on: the low four bits are the
            // exponent of the width, the high four that of the height. Without precincts both are
            // 15, the largest.
            const uint64_t sizes =
                hasPrecincts ? Read(codestream, precincts + resolution, 1) : 0xFF;
            // Measures precincts in full-size samples. For 1920 columns, 5 levels and an exponent
            // of 8, resolution 5 has 1920 / 256, rounded up to 8 precincts, and resolution 4 has
            // 1920 / 512, rounded up to 4.
            const uint64_t halvings = levels - resolution;
            // Cut where they are too many anyway, so that nothing overflows.
            const auto count = [&](uint64_t samples, uint64_t size) {
                return std::min(DivideUp(samples, uint64_t(1) << (halvings + size)),
                                uint64_t(codestream.size()) + 1);
            };
            packets += count(columns, sizes & 15) * count(rows, sizes >> 4);
            if (packets > codestream.size())
                return packets;
        }
    }
    return packets * layers;
}

} // namespace

size_t FindSegment(Bytes codestream, Segment segment) {
    // Starts behind the two bytes of the start marker. A segment's length leaves out its marker,
    // hence the 2 more, which also keep the loop moving when a length is 0.
    for (size_t position = 2; position + 4 <= codestream.size();
         position += 2 + Read(codestream, position + 2, 2)) {
        const auto found = Segment(Read(codestream, position, 2));
        // Compared before the stop at a tile-part, so that the first tile-part can itself be
        // looked for.
        if (found == segment)
            return position;
        if (found == Segment::TilePart)
            break;
    }
    return codestream.size();
}

uint64_t CountPixels(Bytes codestream) {
    return ReadSide(codestream, kWidth).Length() * ReadSide(codestream, kHeight).Length();
}

void CheckMainHeader(Bytes codestream) {
    constexpr size_t kSmallestTilePart = 14;
    // Requires the size segment right behind the start marker, which is what makes the fixed
    // positions used here valid.
    if (Read(codestream, 0, 4) != 0xFF4FFF51)
        ReportError("This is no JPEG 2000 codestream");
    const Side width = ReadSide(codestream, kWidth), height = ReadSide(codestream, kHeight);
    const uint64_t components = Read(codestream, 40, 2);
    // Each tile needs a tile-part and a byte for each component's packet. With three components
    // that is 17 bytes, so 1700 bytes allow 100 tiles.
    if (width.CountTiles() * height.CountTiles() >
        codestream.size() / (kSmallestTilePart + components))
        ReportError("The codestream is too short for its tiles");
    if (CountPackets(codestream, width, height) > codestream.size())
        ReportError("The codestream is too short for its packets");
}

} // namespace kdu_core
