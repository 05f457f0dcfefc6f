#include "Animation/RLECoder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <emmintrin.h>
#include <optional>

namespace Wendrix::Animation {

namespace {

constexpr int kLongestLiteral = 127;
constexpr int kLongestRun = 128;
constexpr int8_t kEndOfLine = -1;
constexpr uint32_t kSizeFlag = 0x40000000;
constexpr uint16_t kHasLineRange = 0x0008;
constexpr size_t kSmallestFrame = 8; // shorter ones have no lines

// How a pixel of one depth lies in the stream and in the 'argb' picture, whose alpha is its lowest
// byte.
template<int Bytes>
struct Pixels {
    static constexpr uint32_t kMask = Bytes == 4 ? 0xFFFFFFFF : 0xFFFFFF00;

    static uint32_t Load(const uint8_t* row, int x) {
        uint32_t pixel;
        std::memcpy(&pixel, row + 4 * size_t(x), 4);
        return pixel & kMask;
    }

    static uint8_t* Write(const uint8_t* row, int x, int count, uint8_t* output) {
        if constexpr (Bytes == 4) {
            std::memcpy(output, row + 4 * size_t(x), 4 * size_t(count));
        } else {
            for (int i = 0; i < count; ++i)
                std::memcpy(output + 3 * i, row + 4 * size_t(x + i) + 1, 3);
        }
        return output + Bytes * count;
    }

    static void Read(const uint8_t* input, int count, uint8_t* output) {
        if constexpr (Bytes == 4)
            std::memcpy(output, input, 4 * size_t(count));
        else
            AddOpaqueAlpha(input, count, output);
    }

    // Bit i: pixel x + i equals the pixel behind it.
    static int EqualNeighbours(const uint8_t* row, int x) {
        const __m128i mask = _mm_set1_epi32(int(kMask));
        const auto* pixels = row + 4 * size_t(x);
        const __m128i here = _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
        const __m128i next = _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels + 4));
        const __m128i difference = _mm_and_si128(_mm_xor_si128(here, next), mask);
        return _mm_movemask_ps(_mm_castsi128_ps(_mm_cmpeq_epi32(difference, _mm_setzero_si128())));
    }

    // The first pixel from x on that is equal (or not) to the one behind it; the last pixel when
    // there is none.
    static int FindNeighbours(const uint8_t* row, int x, int width, bool equal) {
        for (; x + 4 < width; x += 4) {
            const int found = equal ? EqualNeighbours(row, x) : EqualNeighbours(row, x) ^ 15;
            if (found)
                return x + std::countr_zero(unsigned(found));
        }
        while (x + 1 < width && (Load(row, x) == Load(row, x + 1)) != equal)
            ++x;
        return x;
    }
};

template<int Bytes>
uint8_t* EncodeLine(const uint8_t* row, int width, uint8_t* output) {
    using P = Pixels<Bytes>;
    *output++ = 1;
    for (int x = 0; x < width;) {
        int end = P::FindNeighbours(row, x, width, true);
        if (end == width - 1)
            end = width; // nothing equal any more
        while (x < end) {
            const int count = std::min(end - x, kLongestLiteral);
            *output++ = uint8_t(count);
            output = P::Write(row, x, count, output);
            x += count;
        }
        if (x == width)
            break;
        end = P::FindNeighbours(row, x, width, false) + 1;
        while (end - x > 1) { // one that is left over begins the next literal
            const int count = std::min(end - x, kLongestRun);
            *output++ = uint8_t(-count);
            output = P::Write(row, x, 1, output);
            x += count;
        }
    }
    return output;
}

class Reader {
public:
    explicit Reader(std::span<const uint8_t> bytes) : mBytes(bytes) {}

    bool Has(size_t count) const { return mBytes.size() >= count; }
    const uint8_t* Take(size_t count) {
        const uint8_t* taken = mBytes.data();
        mBytes = mBytes.subspan(count);
        return taken;
    }
    uint8_t TakeByte() { return *Take(1); }
    uint16_t TakeU16() {
        const uint8_t* bytes = Take(2);
        return uint16_t(bytes[0] << 8 | bytes[1]);
    }
    uint32_t TakeU32() {
        const uint32_t high = TakeU16();
        return high << 16 | TakeU16();
    }

private:
    std::span<const uint8_t> mBytes;
};

enum class Line { Complete, WithoutPixels, EndOfFrame, Damaged };

// Follows the codes of a line, and hands on each literal and run: put(x, pixels, stored, count)
// gets the column, the pixels as they are stored, how many those are, and how many they fill.
template<int Bytes, typename Put>
Line FollowLine(Reader& input, int width, int longestSkip, const Put& put) {
    bool atStart = true, hasPixels = false;
    int x = 0;
    for (int8_t code = 0;;) {
        if (code == 0) {
            if (!input.Has(1))
                return Line::Damaged;
            const int skip = input.TakeByte();
            if (skip == 0 && atStart)
                return Line::EndOfFrame;
            if (skip < 1 || skip > longestSkip || skip - 1 > width - x)
                return Line::Damaged;
            x += skip - 1;
            atStart = false;
        }
        if (!input.Has(1))
            return Line::Damaged;
        code = int8_t(input.TakeByte());
        if (code == kEndOfLine)
            return hasPixels ? Line::Complete : Line::WithoutPixels;
        const int count = code < 0 ? -code : code;
        const int stored = code < 0 ? 1 : count;
        if (count > width - x || !input.Has(size_t(stored) * Bytes))
            return Line::Damaged;
        put(x, input.Take(size_t(stored) * Bytes), stored, count);
        x += count;
        hasPixels |= count > 0;
    }
}

template<int Bytes>
Line DecodeLine(Reader& input, uint8_t* row, int width) {
    constexpr int kLongestSkip = 127;
    const auto put = [row](int x, const uint8_t* pixels, int stored, int count) {
        uint8_t* const output = row + 4 * size_t(x);
        Pixels<Bytes>::Read(pixels, stored, output);
        if (stored == count)
            return;
        uint32_t pixel;
        std::memcpy(&pixel, output, 4);
        for (int i = 1; i < count; ++i)
            std::memcpy(output + 4 * i, &pixel, 4);
    };
    return FollowLine<Bytes>(input, width, kLongestSkip, put);
}

template<int Bytes>
Line CheckLine(Reader& input, int width) {
    constexpr int kLongestSkip = 255; // delta frames of other programs use the whole byte
    return FollowLine<Bytes>(input, width, kLongestSkip, [](int, const uint8_t*, int, int) {});
}

struct LineRange {
    int first;
    int count;
};

// Reads what stands between the size and the lines of a frame that isn't too small. Empty when that
// is cut off or names lines that the picture doesn't have.
std::optional<LineRange> ReadLineRange(Reader& input, int height) {
    if (!(input.TakeU16() & kHasLineRange))
        return LineRange{0, height};
    if (!input.Has(8))
        return std::nullopt;
    const int first = input.TakeU16();
    input.TakeU16();
    const int count = input.TakeU16();
    input.TakeU16();
    if (first + count > height)
        return std::nullopt;
    return LineRange{first, count};
}

} // namespace

void AddOpaqueAlpha(const uint8_t* rgb, int count, uint8_t* argb) {
    // Four bytes at a time: the next pixel's red falls out. The last one has none behind it.
    for (; count > 1; --count, rgb += 3, argb += 4) {
        uint32_t pixel;
        std::memcpy(&pixel, rgb, 4);
        pixel = pixel << 8 | 0xFF;
        std::memcpy(argb, &pixel, 4);
    }
    if (count == 1) {
        argb[0] = 255;
        std::memcpy(argb + 1, rgb, 3);
    }
}

uint8_t* EncodeRLELine24(const uint8_t* row, int width, uint8_t* output) {
    return EncodeLine<3>(row, width, output);
}

uint8_t* EncodeRLELine32(const uint8_t* row, int width, uint8_t* output) {
    return EncodeLine<4>(row, width, output);
}

size_t LargestFrame(int width, int height, bool hasAlpha) {
    if (int64_t(width) * height >= kSizeFlag)
        return 0;
    const size_t packets = (size_t(width) + kLongestLiteral - 1) / kLongestLiteral;
    const size_t size = 7 + size_t(height) * (size_t(width) * (hasAlpha ? 4 : 3) + packets + 2);
    return size < kSizeFlag ? size : 0;
}

size_t WriteFrame(const uint8_t* topRow, ptrdiff_t rowStep, int width, int height, bool hasAlpha,
                  uint8_t* output) {
    const auto encodeLine = hasAlpha ? EncodeRLELine32 : EncodeRLELine24;
    uint8_t* end = output + 4;
    *end++ = 0;
    *end++ = 0;
    for (int y = 0; y < height; ++y) {
        end = encodeLine(topRow + rowStep * y, width, end);
        *end++ = uint8_t(kEndOfLine);
    }
    *end++ = 0;

    const size_t size = size_t(end - output);
    const uint32_t field = __builtin_bswap32(uint32_t(size) | kSizeFlag);
    std::memcpy(output, &field, 4);
    return size;
}

bool IsDamagedDelta(std::span<const uint8_t> frame, int depth, int width, int height) {
    Reader input(frame);
    if (!input.Has(4) || (input.TakeU32() & ~kSizeFlag) > frame.size())
        return true;
    if (frame.size() < kSmallestFrame)
        return false;
    const auto lines = ReadLineRange(input, height);
    if (!lines)
        return true;
    // The last lines may be missing: they stay as they are.
    for (int i = 0; i < lines->count && input.Has(1); ++i) {
        const Line line = depth == 32 ? CheckLine<4>(input, width) : CheckLine<3>(input, width);
        if (line == Line::EndOfFrame)
            return false;
        if (line == Line::Damaged)
            return true;
    }
    return false;
}

FrameResult ReadFrame(std::span<const uint8_t> frame, int depth, Framework::PixelRows rows,
                      int width, int height) {
    Reader input(frame);
    if (!input.Has(kSmallestFrame) || (input.TakeU32() & ~kSizeFlag) < kSmallestFrame)
        return FrameResult::Unreadable;
    const auto lines = ReadLineRange(input, height);
    if (!lines)
        return FrameResult::Unreadable;

    bool hasPixels = false;
    for (int y = lines->first; y < lines->first + lines->count; ++y) {
        uint8_t* row = rows.Row(y);
        const Line line =
            depth == 32 ? DecodeLine<4>(input, row, width) : DecodeLine<3>(input, row, width);
        if (line == Line::EndOfFrame)
            break;
        if (line == Line::Damaged)
            return FrameResult::Damaged;
        hasPixels |= line == Line::Complete;
    }
    return hasPixels ? FrameResult::Complete : FrameResult::Unreadable;
}

} // namespace Wendrix::Animation
