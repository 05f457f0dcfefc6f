/*
 * Codes alpha as runs of equal values, each written as the difference from the previous run's
 * value followed by the number of repetitions. The Alpha structs say where a layout keeps the
 * value and how to bring it to 8 or 16 bits. EncodeAlpha reads the pixels through one of them and
 * feeds RunCoder, and SelectAlphaEncoder picks the instance for a pixel format.
 */
#include "Encoder/AlphaCoder.h"

#include "Encoder/BitWriter.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <array>
#include <cstring>

using namespace ProResCodec;

namespace {

// An alpha channel in a source layout: pixels are PixelBytes apart, Read gives the value to code.

struct Alpha8 {
    static constexpr uint32_t kDepth = 8, kPixelBytes = 4;
    static uint32_t Read(const uint8_t* pixel) { return pixel[0]; }
};

struct AlphaV408 {
    static constexpr uint32_t kDepth = 8, kPixelBytes = 4;
    static constexpr auto kFullRange = [] {
        std::array<uint8_t, 256> table{};
        // Stretches 16 to 235 over 0 to 255 and rounds by adding half the divisor: 126 gives (110
        // * 510 + 219) / 438 = 128. Values outside are clamped, so 0 gives 0 and 255 gives 255.
        for (int32_t i = 0; i < 256; ++i)
            table[size_t(i)] = uint8_t((std::clamp(i - 16, 0, 219) * 510 + 219) / 438);
        return table;
    }();
    static uint32_t Read(const uint8_t* pixel) { return kFullRange[pixel[3]]; }
};

struct Alpha16Little {
    static constexpr uint32_t kDepth = 16, kPixelBytes = 8;
    static uint32_t Read(const uint8_t* pixel) { return uint32_t(pixel[0] | pixel[1] << 8); }
};

struct Alpha16Big {
    static constexpr uint32_t kDepth = 16, kPixelBytes = 8;
    static uint32_t Read(const uint8_t* pixel) { return uint32_t(pixel[0] << 8 | pixel[1]); }
};

struct AlphaFloat {
    static constexpr uint32_t kDepth = 16, kPixelBytes = 16;
    static uint32_t Read(const uint8_t* pixel) {
        float alpha;
        std::memcpy(&alpha, pixel, sizeof(alpha));
        // Limited before the cast, since converting a float beyond the integer's range is
        // undefined. An alpha of 0.5 gives 32767.5 + 0.5 = 32768.
        const float scaled = alpha * 65535.0f;
        return scaled > 0 ? uint32_t(std::min(scaled, 65535.0f) + 0.5f) : 0; // NaN becomes 0
    }
};

template<typename Alpha>
class RunCoder {
public:
    RunCoder(uint8_t* output, uint32_t capacity) : mWriter(output, capacity) {}

    void Put(uint32_t value, uint32_t repetitions) {
        const Codeword difference =
            EncodeAlphaDifference<Alpha::kDepth>(int32_t(value) - mPrevious);
        const Codeword run = EncodeAlphaRun(repetitions);
        // Both parts go out as one code, so a full buffer never splits a pair: it is dropped
        // whole, and so are the later ones.
        mWriter.Put(uint64_t{difference.bits} << run.length | run.bits,
                    difference.length + run.length);
        mPrevious = int32_t(value);
        mAllOnes &= value;
    }

    uint32_t Close(bool& opaque) {
        opaque = mAllOnes == kOpaque;
        return uint32_t(mWriter.Close());
    }

private:
    static constexpr uint32_t kOpaque = (1u << Alpha::kDepth) - 1;

    ProResBitWriter mWriter;
    // Below any value, so the first difference is the value plus 1.
    int32_t mPrevious = -1;
    uint32_t mAllOnes = kOpaque;
};

template<typename Alpha>
uint32_t EncodeAlpha(const ProResAlphaRows& source, uint8_t* output, uint32_t capacity,
                     bool& opaque) {
    RunCoder<Alpha> coder(output, capacity);
    // At least one pixel must exist, as this reads before the loops. The first pixel then equals
    // `value`, so `length` is at least 1 before any Put and length - 1 can't wrap.
    uint32_t value = Alpha::Read(source.pixels);
    uint32_t length = 0;
    for (uint32_t row = 0; row < source.rows; ++row) {
        const uint8_t* pixel = source.pixels + ptrdiff_t(row) * source.rowBytes;
        for (uint32_t column = 0; column < source.columns; ++column, pixel += Alpha::kPixelBytes) {
            const uint32_t next = Alpha::Read(pixel);
            if (next != value) {
                coder.Put(value, length - 1);
                value = next;
                length = 0;
            }
            ++length;
        }
        // Padding lengthens the run still open, which goes on into the next row if that starts
        // with the same value. With the columns A A B and 2 padded, B stands at 3.
        length += source.padColumns;
    }
    coder.Put(value, length - 1);
    return coder.Close(opaque);
}

} // namespace

ProResAlphaCoder ProResEncoder::SelectAlphaEncoder(bool hasAlpha, uint32_t pixelFormat) {
    if (!hasAlpha)
        return {};
    switch (pixelFormat) {
    case ProResPixelFormat::kArgb8:
    case ProResPixelFormat::kR408:
    case ProResPixelFormat::kY408:
        return {kAlpha8, 2, EncodeAlpha<Alpha8>};
    case ProResPixelFormat::kV408:
        return {kAlpha8, 2, EncodeAlpha<AlphaV408>};
    case ProResPixelFormat::kB64a:
    case ProResPixelFormat::kB64v:
        return {kAlpha16, 3, EncodeAlpha<Alpha16Big>};
    case ProResPixelFormat::kY416:
        return {kAlpha16, 3, EncodeAlpha<Alpha16Little>};
    case ProResPixelFormat::kR4fl:
        return {kAlpha16, 3, EncodeAlpha<AlphaFloat>};
    default:
        return {};
    }
}
