// The scalar forms, and the choice among all.
#include "Decoder/InverseTransform.h"

#include "Decoder/InverseTransformWeights.h"
#include "Syntax/PixelFormats.h"
#include <Processor/InstructionSet.h>

#include <algorithm>

namespace ProResDecoder {
namespace {

using namespace ProResTransform;

int16_t Saturate(int32_t value) {
    return int16_t(std::clamp(value, -32768, 32767));
}
int16_t Add(int16_t a, int16_t b) {
    return Saturate(a + b);
}
int16_t Subtract(int16_t a, int16_t b) {
    return Saturate(a - b);
}
// Keeps the upper 16 bits of the product, so the constant counts in 1/65536: 1000 times 16384
// gives 250. The shift rounds down, also for negative products.
int16_t Times(int16_t a, int16_t constant) {
    return int16_t((a * constant) >> 16);
}
// A signed 16-bit constant in units of 1/65536 stays below one half. For a larger factor it holds
// the factor less 1, and adding the value itself makes up for that.
int16_t TimesTan3(int16_t a) {
    return Add(Times(a, kTan3Less1), a);
}
int16_t TimesCos4(int16_t a) {
    return Add(Times(a, kCos4Less1), a);
}

// Products wrap in 16 bits.
int16_t Dequantise(int16_t coefficient, uint16_t step) {
    return int16_t(coefficient * int32_t(step));
}

// One output of a row's transform, in 32 bits that wrap.
template<int Width>
int32_t RowSum(const int16_t* row, int rowClass, int n) {
    // The sum is taken in 64 bits and cut at the end, which gives the same low 32 bits as wrapping
    // after each step, without signed overflow.
    int64_t sum = 0;
    for (int k = 0; k < Width; ++k)
        sum += int32_t(row[k]) * InverseRowWeight<Width>(rowClass, n, k);
    return int32_t(sum);
}

// Goes through unsigned numbers, because signed overflow is undefined in C++.
int32_t AddWrapped(int32_t a, int32_t b) {
    return int32_t(uint32_t(a) + uint32_t(b));
}

// Transforms one column in place; x points to its top sample and the next one is Width further.
// Odd and even rows are combined apart, then their sums give the upper four outputs and their
// differences the lower four, mirrored. Each addition saturates, so regrouping the terms can
// change the result for large values, and the other forms would no longer match.
template<int Width>
void TransformColumn8(int16_t* x, uint32_t outputBits, int column) {
    const auto row = [&](int r) -> int16_t& { return x[r * Width]; };
    const int16_t a = Add(row(3), TimesTan3(row(5))), c = Subtract(row(5), TimesTan3(row(3)));
    const int16_t b = Add(row(1), Times(row(7), kTan1)), g = Subtract(Times(row(1), kTan1), row(7));
    const int16_t d = Add(row(2), Times(row(6), kTan2)), j = Subtract(Times(row(2), kTan2), row(6));
    const int16_t e = Subtract(b, a), i = Subtract(g, c);
    const int16_t odd[4] = {Add(b, a), TimesCos4(Add(e, i)), TimesCos4(Subtract(e, i)), Add(g, c)};
    const int16_t n = Add(row(0), row(4)), o = Subtract(row(0), row(4));
    const int16_t even[4] = {Add(n, d), Add(o, j), Subtract(o, j), Subtract(n, d)};
    // Half of the final divisor. For 8 output bits the shift is 6 and this is 32; for 13 bits the
    // shift is 1 and this is 1.
    const int16_t half = int16_t((1 << (14 - outputBits)) >> 1);
    for (int r = 0; r < 8; ++r) {
        // All eight inputs have gone into the two arrays by now, so the rows can be overwritten.
        // With 10 output bits a sum of 24 stands for 1.5: rounding by 8 gives 32 >> 4 = 2,
        // rounding by 7 gives 31 >> 4 = 1.
        const int16_t sum = r < 4 ? Add(even[r], odd[r]) : Subtract(even[7 - r], odd[7 - r]);
        // Exact halves go up and down in turns.
        const int16_t rounding = int16_t(half - ((r + column) & 1));
        row(r) = int16_t(Add(sum, rounding) >> (14 - outputBits));
    }
}

template<int Width>
void TransformColumn4(int16_t* x, uint32_t outputBits) {
    const auto row = [&](int r) -> int16_t& { return x[r * Width]; };
    // The rounding is added once, to the top row, and reaches all four outputs through the even
    // part. Unlike in the column of eight, exact halves don't take turns.
    const int16_t first = Add(int16_t((1 << (14 - outputBits)) >> 1), row(0));
    const int16_t even[2] = {Add(first, row(2)), Subtract(first, row(2))};
    const int16_t odd[2] = {Add(row(1), Times(row(3), kTan2)),
                            Subtract(Times(row(1), kTan2), row(3))};
    for (int r = 0; r < 4; ++r)
        row(r) = int16_t((r < 2 ? Add(even[r], odd[r]) : Subtract(even[3 - r], odd[3 - r])) >>
                         (14 - outputBits));
}

// A block whose lower rows are empty skips the column pass and its rounding.
void TransformFirstRow(const int16_t* row, int16_t* samples, uint32_t outputBits) {
    for (int n = 0; n < 8; ++n) {
        // This one shift does the work of both passes. For 8 output bits it is 20, with 1 << 19 as
        // its half.
        const int32_t sum = AddWrapped(RowSum<8>(row, 0, n), 1 << (27 - outputBits));
        // With only the top row filled, nothing changes from line to line, so each sum is repeated
        // down its column.
        for (int r = 0; r < 8; ++r)
            samples[8 * r + n] = Saturate(sum >> (28 - outputBits));
    }
}

// Two rows need no column pass of their own.
template<int Width>
void TransformTwoRows(const int16_t* block, int16_t* samples, uint32_t outputBits) {
    for (int n = 0; n < Width; ++n) {
        const int32_t top = RowSum<Width>(block, 0, n);
        const int32_t bottom = RowSum<Width>(block + Width, 0, n);
        // The half goes into the top sum alone, from where it reaches both the sum and the
        // difference.
        const int32_t rounded = AddWrapped(top, 1 << (27 - outputBits));
        samples[n] = Saturate(AddWrapped(rounded, bottom) >> (28 - outputBits));
        samples[Width + n] = Saturate(AddWrapped(rounded, -bottom) >> (28 - outputBits));
    }
}

template<int Width, int Height>
void TransformBlock(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                    const uint16_t* matrix) {
    int16_t block[Width * Height];
    // The matrix has eight steps a row whatever the block's width: in a block 4 wide, coefficient
    // 5 is in row 1, column 1 and takes matrix[9]. The product wraps first and is halved after
    // that.
    for (int i = 0; i < Width * Height; ++i)
        block[i] = int16_t(Dequantise(coefficients[i], matrix[i / Width * 8 + i % Width]) >> 1);

    if constexpr (Height == 2) {
        TransformTwoRows<Width>(block, samples, outputBits);
        return;
    }
    // The test is on the coefficients, not on the dequantised block. A coefficient of 1 with a
    // step of 1 is halved to 0, yet still sends the block through both passes, whose rounding
    // differs from the short way.
    if constexpr (Width == 8 && Height == 8)
        if (std::all_of(coefficients + 8, coefficients + 64, [](int16_t x) { return x == 0; })) {
            TransformFirstRow(block, samples, outputBits);
            return;
        }
    for (int r = 0; r < Height; ++r)
        for (int n = 0; n < Width; ++n) {
            // The weights and the rounding depend on the row's place in the block. The result goes
            // to samples, which the column pass then changes in place.
            const InverseRowPass pass = kInverseRowPasses<Height>[r];
            const int32_t sum = RowSum<Width>(block + r * Width, pass.rowClass, n);
            samples[r * Width + n] = Saturate(AddWrapped(sum, pass.rounding) >> kInverseRowShift);
        }
    for (int column = 0; column < Width; ++column)
        if constexpr (Height == 8)
            TransformColumn8<Width>(samples + column, outputBits, column);
        else
            TransformColumn4<Width>(samples + column, outputBits);
}

// Blocks follow each other without gaps in both arrays, each taking Width * Height entries.
template<int Width, int Height>
void Transform(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
               const uint16_t* matrix, uint32_t blockCount) {
    for (; blockCount > 0; --blockCount) {
        TransformBlock<Width, Height>(coefficients, samples, outputBits, matrix);
        coefficients += Width * Height;
        samples += Width * Height;
    }
}

// Sum and difference of two coefficients.
void TransformPairs(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                    uint16_t firstStep, uint16_t secondStep, uint32_t blockCount) {
    const int32_t half = 1 << (14 - outputBits);
    for (uint32_t i = 0; i < 2 * blockCount; i += 2) {
        // The half in the first term serves both outputs. With 8 output bits, products of 640 and
        // 128 give (64 + 768) >> 7 = 6 and (64 + 512) >> 7 = 4.
        const int32_t first = half + Dequantise(coefficients[i], firstStep);
        const int32_t second = Dequantise(coefficients[i + 1], secondStep);
        samples[i] = Saturate((first + second) >> (15 - outputBits));
        samples[i + 1] = Saturate((first - second) >> (15 - outputBits));
    }
}

} // namespace

void InverseTransform2x1(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    TransformPairs(coefficients, samples, outputBits, matrix[0], matrix[1], blockCount);
}

void InverseTransform1x2(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    // The second coefficient stands below the first, so its step is the first of the matrix's
    // second row.
    TransformPairs(coefficients, samples, outputBits, matrix[0], matrix[8], blockCount);
}

void InverseTransform1x1(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    // No clamping is needed: with at most 13 output bits the shift is at least 2, so the result
    // fits in 16 bits.
    const int32_t half = 1 << (14 - outputBits);
    for (uint32_t i = 0; i < blockCount; ++i)
        samples[i] = int16_t((half + Dequantise(coefficients[i], matrix[0])) >> (15 - outputBits));
}

InverseTransform* SelectInverseTransform(uint32_t hReduction, uint32_t vReduction,
                                         Processor::InstructionSet instructionSet) {
    const bool isWide = instructionSet == Processor::InstructionSet::AVX2;
    // A caller that limits the instruction set below AVX2 thereby turns off the AVX-512 forms too.
    const bool isWidest = isWide && Processor::HasFastAVX512();
    const InverseTransforms& chosen = isWide ? kInverseTransformsAVX2 : kInverseTransformsSSE2;
    // The first index halves the width, the second the height: [1][0] is 4x8. Pairs without a
    // transform are null, also those left out at a row's end, such as [0][2].
    InverseTransform* const byReduction[4][4] = {
        {isWidest ? InverseTransform8x8AVX512 : chosen.inverseTransform8x8,
         isWidest ? InverseTransform8x4AVX512 : chosen.inverseTransform8x4},
        {chosen.inverseTransform4x8, chosen.inverseTransform4x4, chosen.inverseTransform4x2},
        {nullptr, chosen.inverseTransform2x4, chosen.inverseTransform2x2, InverseTransform2x1},
        {nullptr, nullptr, InverseTransform1x2, InverseTransform1x1},
    };
    return hReduction < 4 && vReduction < 4 ? byReduction[hReduction][vReduction] : nullptr;
}

// The bits set the transforms' last shift, so the samples come out at the precision that the store
// format calls for.
uint32_t SelectOutputBits(uint32_t storeFormat) {
    switch (storeFormat) {
    case ProResPixelFormat::k2vuy:
    case ProResPixelFormat::kR408:
    case ProResPixelFormat::kY408:
    case ProResPixelFormat::kV408:
        return 8;
    case ProResPixelFormat::kW216:
    case ProResPixelFormat::kW210:
        return 10;
    default:
        return 13;
    }
}

const InverseTransforms kInverseTransformsScalar = {
    .inverseTransform8x8 = Transform<8, 8>,
    .inverseTransform8x4 = Transform<8, 4>,
    .inverseTransform4x8 = Transform<4, 8>,
    .inverseTransform4x4 = Transform<4, 4>,
    .inverseTransform4x2 = Transform<4, 2>,
    .inverseTransform2x4 = Transform<2, 4>,
    .inverseTransform2x2 = Transform<2, 2>,
};

} // namespace ProResDecoder
