// A row's blocks follow each other; the last one is filled up with differences of 0. A block is a
// byte with the bit width and 32 differences, the first in the lowest bits. The first two samples
// of a row are compared with those two rows before.
#include "RawCamera/MosaicCoder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <emmintrin.h>
#include <utility>

namespace RawCamera {
namespace {

constexpr int32_t kBlock = 32;

// Rounds up: 33 samples take (33 + 31) / 32 = 2 blocks.
int32_t BlocksOfRow(int32_t width) {
    return (width + kBlock - 1) / kBlock;
}

// The widest difference sets the width for its whole block: with 5 as the largest the width is 3,
// and the block takes 1 + 32 * 3 / 8 = 13 bytes. If the differences are all 0, the byte with the
// width is the whole block. 32 fields of any width fill whole bytes, so nothing is left in
// `waiting` at the end.
void PutBlock(const std::array<uint16_t, kBlock>& differences, std::vector<uint8_t>& coded) {
    uint32_t used = 0;
    for (const uint16_t difference : differences)
        used |= difference;
    const int width = std::bit_width(used);
    coded.push_back(uint8_t(width));
    uint64_t waiting = 0;
    int count = 0;
    for (const uint16_t difference : differences) {
        // At most 7 bits are left over from the fields before, so 16 more fit easily.
        waiting |= uint64_t(difference) << count;
        for (count += width; count >= 8; count -= 8, waiting >>= 8)
            coded.push_back(uint8_t(waiting));
    }
}

// Four fields of `kWidth` bits into four of 16.
template<int kWidth>
uint64_t Spread(uint64_t fields) {
    // Moves the upper two fields to the upper 32 bits first, then the upper field of each pair up
    // to bit 16 of its half. With 4 bits 0xDCBA becomes 0x000000DC000000BA, then
    // 0x000D000C000B000A.
    constexpr uint64_t kPair = (uint64_t(1) << (2 * kWidth)) - 1;
    constexpr uint64_t kOne = ((uint64_t(1) << kWidth) - 1) * 0x1'0000'0001;
    const uint64_t pairs = (fields & kPair) | ((fields >> (2 * kWidth) & kPair) << 32);
    return (pairs & kOne) | ((pairs & kOne << kWidth) << (16 - kWidth));
}

// What a row's blocks pass on.
struct RowState {
    __m128i mask;   // of a sample's bits
    // Not cut to the mask: sums wrap at 2^16, a multiple of 2^bits, so the lower bits stay right.
    __m128i before; // the last two samples, four times
};

// Signed differences have their sign in the lowest bit. Those two lanes apart add up.
__m128i AddDifferences(__m128i coded, RowState& row) {
    // 0 or all ones. A coded 6 gives 3; a coded 5 gives 2 with its bits turned over, which is -3.
    const __m128i sign =
        _mm_sub_epi16(_mm_setzero_si128(), _mm_and_si128(coded, _mm_set1_epi16(1)));
    __m128i sums = _mm_xor_si128(_mm_srli_epi16(coded, 1), sign);
    // Shifts by two and then four lanes make running sums that keep even and odd columns apart:
    // lane 6 ends as the sum of differences 0, 2, 4 and 6.
    sums = _mm_add_epi16(sums, _mm_slli_si128(sums, 4));
    sums = _mm_add_epi16(sums, _mm_slli_si128(sums, 8));
    sums = _mm_add_epi16(sums, row.before);
    // Lanes 6 and 7 are the newest sample of each column parity, which the next eight continue
    // from.
    row.before = _mm_shuffle_epi32(sums, 0xff);
    return _mm_and_si128(sums, row.mask);
}

// Reads up to 8 bytes behind the block.
template<int kWidth>
void GetBlock(const uint8_t* coded, RowState& row, uint16_t* samples) {
    // Group `group` begins at bit 4 * kWidth * group, which can be the middle of a byte: with 3
    // bits, group 1 begins at bit 12, so byte 1 is loaded and shifted by 4. At 15 bits those 4 and
    // the 60 wanted just fill the 64 loaded.
    const auto four = [&](int group) {
        uint64_t fields = 0;
        std::memcpy(&fields, coded + kWidth * group / 2, sizeof(fields));
        if constexpr (kWidth == 16)
            return fields;
        else
            return Spread<kWidth>(fields >> (kWidth * group % 2 * 4));
    };
    for (int group = 0; group < kBlock / 4; group += 2) {
        const __m128i differences = _mm_set_epi64x(int64_t(four(group + 1)), int64_t(four(group)));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(samples + 4 * group),
                         AddDifferences(differences, row));
    }
}

using GetBlockFunction = void (*)(const uint8_t*, RowState&, uint16_t*);
// Indexed by the width in a block's first byte, 0 to 16. BytesOfBlock has to accept that byte
// first, with `bits` at most 16.
constexpr auto kGetBlock = []<size_t... kWidths>(std::index_sequence<kWidths...>) {
    return std::array<GetBlockFunction, sizeof...(kWidths)>{GetBlock<int(kWidths)>...};
}
(std::make_index_sequence<17>());

// Of the first block; 0 when it is damaged or cut.
size_t BytesOfBlock(std::span<const uint8_t> coded, int32_t bits) {
    // PutBlock never writes a width above the bits of a sample, because EncodeMosaic wraps the
    // differences; a larger one is damage.
    if (coded.empty() || coded[0] > bits)
        return 0;
    const size_t bytes = 1 + size_t(coded[0]) * kBlock / 8;
    return bytes <= coded.size() ? bytes : 0;
}

// One reader serves all rows, since a block's place is known only after the lengths of those
// before it.
class BlockReader {
public:
    BlockReader(std::span<const uint8_t> coded, int32_t bits) : mCoded(coded), mBits(bits) {}

    bool Get(RowState& row, uint16_t* samples) {
        const size_t bytes = BytesOfBlock(mCoded, mBits);
        if (bytes == 0)
            return false;
        const size_t width = mCoded[0];
        const uint8_t* fields = mCoded.data() + 1;
        // The widest block has 64 bytes of fields, and GetBlock may read 8 more.
        std::array<uint8_t, 16 * kBlock / 8 + 8> last;
        // Near the end of the data those 8 bytes would lie outside the span, so the fields are
        // copied and followed by zeros.
        if (mCoded.size() < bytes + 8) {
            std::copy(fields, fields + bytes - 1, last.begin());
            std::fill(last.begin() + ptrdiff_t(bytes) - 1, last.end(), uint8_t(0));
            fields = last.data();
        }
        kGetBlock[width](fields, row, samples);
        mCoded = mCoded.subspan(bytes);
        return true;
    }

private:
    std::span<const uint8_t> mCoded;
    int32_t mBits;
};

// Takes the state by value, as each row starts anew. A last block that is only partly used goes
// through a buffer, so that nothing behind `width` is written.
bool DecodeRow(BlockReader& reader, RowState row, uint16_t* samples, int32_t width) {
    int32_t x = 0;
    for (; x + kBlock <= width; x += kBlock)
        if (!reader.Get(row, samples + x))
            return false;
    if (x == width)
        return true;
    std::array<uint16_t, kBlock> last;
    if (!reader.Get(row, last.data()))
        return false;
    std::copy_n(last.begin(), width - x, samples + x);
    return true;
}

} // namespace

void EncodeMosaic(const MosaicRows& mosaic, int32_t bits, std::vector<uint8_t>& coded) {
    const int32_t unused = 32 - bits;
    for (int32_t y = 0; y < mosaic.height; ++y) {
        const uint16_t* row = mosaic.samples + mosaic.step * y;
        const uint16_t* twoAbove = row - 2 * mosaic.step;
        for (int32_t start = 0; start < mosaic.width; start += kBlock) {
            std::array<uint16_t, kBlock> differences{};
            for (int32_t x = start; x < std::min(start + kBlock, mosaic.width); ++x) {
                // Two columns or two rows away lies the same colour of an RGGB mosaic. The first
                // two samples of the first two rows are compared with 0.
                const int32_t before = x >= 2 ? row[x - 2] : y >= 2 ? twoAbove[x] : 0;
                // Modulo 2^bits, so that no difference needs more bits than a sample.
                const int32_t difference = int32_t(uint32_t(row[x] - before) << unused) >> unused;
                // Folds the sign into the lowest bit: 0, -1, 1, -2 become 0, 1, 2, 3. With 12
                // bits, a step from 0 to 4095 wraps to -1 and is stored as 1.
                differences[x - start] = uint16_t((difference * 2) ^ (difference >> 31));
            }
            PutBlock(differences, coded);
        }
    }
}

// Each block has at least its byte with the width.
uint64_t LeastCodedBytes(int32_t width, int32_t height) {
    return uint64_t(BlocksOfRow(width)) * uint64_t(height);
}

// Steps from width to width without unpacking. DecodeMosaic applies the same check to each block,
// so both accept the same data; bytes behind the last block are ignored.
bool IsWholeMosaic(std::span<const uint8_t> coded, int32_t bits, int32_t width, int32_t height) {
    for (uint64_t blocks = LeastCodedBytes(width, height); blocks > 0; --blocks) {
        const size_t bytes = BytesOfBlock(coded, bits);
        if (bytes == 0)
            return false;
        coded = coded.subspan(bytes);
    }
    return true;
}

// `step` counts samples, not bytes. Rows already written are read again two rows later. On failure
// the rows and blocks before the damage stay written.
bool DecodeMosaic(std::span<const uint8_t> coded, int32_t bits, uint16_t* samples, ptrdiff_t step,
                  int32_t width, int32_t height) {
    BlockReader reader(coded, bits);
    const __m128i mask = _mm_set1_epi16(int16_t((1 << bits) - 1));
    for (int32_t y = 0; y < height; ++y, samples += step) {
        uint32_t firstTwo = 0;
        if (y >= 2)
            std::memcpy(&firstTwo, samples - 2 * step, sizeof(firstTwo));
        if (!DecodeRow(reader, {mask, _mm_set1_epi32(int32_t(firstTwo))}, samples, width))
            return false;
    }
    return true;
}

} // namespace RawCamera
