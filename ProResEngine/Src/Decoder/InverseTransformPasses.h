// What the vector forms have in common. `Lanes` has the instructions for vectors of one or more
// lanes of 16 bytes; each lane works on blocks of its own.
#pragma once

#include "Decoder/InverseTransform.h"
#include "Decoder/InverseTransformWeights.h"

#include <cstdint>

namespace ProResTransform {

// Rows are transformed first and leave words of 16 bits, on which the column pass then works in
// place. Lanes stay independent throughout, so the same steps serve any number of them.
template<typename Lanes>
struct InverseTransformForm {
    using Vector = typename Lanes::Vector;

    // Keeps the low 16 bits of each product, then halves it and rounds down: a coefficient of -3
    // with a step of 5 gives -15, then -8. A product that doesn't fit into 16 bits wraps before
    // the shift.
    static Vector Dequantise(Vector coefficients, const uint16_t* steps) {
        return Lanes::ShiftWords(Lanes::MultiplyLow(coefficients, Lanes::Spread(steps)), 1);
    }

    // ---- Columns: one in each word. Sum and Difference saturate ----

    static Vector Sum(Vector a, Vector b) { return Lanes::AddSaturated(a, b); }
    static Vector Difference(Vector a, Vector b) { return Lanes::SubtractSaturated(a, b); }
    // The upper half of the 32-bit product is a * constant / 65536, rounded down, so a constant
    // stands for a fraction of 65536.
    static Vector Times(Vector a, int16_t constant) {
        return Lanes::MultiplyHigh(a, Lanes::Words(constant));
    }
    // The tangent of 3/16 pi is about 0.668, and 0.668 * 65536 is more than an int16_t holds. The
    // constant is therefore kept less 1, and adding a makes up for it. The same goes for the
    // cosine below.
    static Vector TimesTan3(Vector a) { return Sum(Times(a, kTan3Less1), a); }
    static Vector TimesCos4(Vector a) { return Sum(Times(a, kCos4Less1), a); }

    // Rows 0, 2, 4 and 6 make the even part, rows 1, 3, 5 and 7 the odd part. Output rows r and 7
    // - r are the sum and the difference of the same two entries, so four entries of each are
    // enough for eight rows.
    static void TransformColumns(Vector (&x)[8], uint32_t outputBits) {
        const Vector a = Sum(x[3], TimesTan3(x[5]));
        const Vector b = Sum(x[1], Times(x[7], kTan1));
        const Vector c = Difference(x[5], TimesTan3(x[3]));
        const Vector d = Sum(x[2], Times(x[6], kTan2));
        const Vector g = Difference(Times(x[1], kTan1), x[7]);
        const Vector j = Difference(Times(x[2], kTan2), x[6]);
        const Vector e = Difference(b, a), i = Difference(g, c);
        const Vector n = Sum(x[0], x[4]), o = Difference(x[0], x[4]);
        const Vector odd[4] = {Sum(b, a), TimesCos4(Sum(e, i)), TimesCos4(Difference(e, i)),
                               Sum(g, c)};
        const Vector even[4] = {Sum(n, d), Sum(o, j), Difference(o, j), Difference(n, d)};

        // Exact halves go up and down in turns.
        const int32_t half = (1 << (14 - outputBits)) >> 1;
        // Neighbouring columns get half and half - 1, and the next row has them the other way
        // round. With 10 output bits the shift is 4 and half is 8: a value of 8 becomes 16 >> 4 =
        // 1 in one column and 15 >> 4 = 0 in the next. outputBits must be below 14, so that half
        // is at least 1.
        const Vector roundings[2] = {Lanes::DoubleWords(half | (half - 1) << 16),
                                     Lanes::DoubleWords((half - 1) | half << 16)};
        for (int r = 0; r < 4; ++r) {
            const Vector upper = Sum(Sum(even[r], odd[r]), roundings[r % 2]);
            // The index is the parity of the output row 7 - r, not of r, which keeps the pattern
            // alternating down the whole block.
            const Vector lower = Sum(Difference(even[r], odd[r]), roundings[(7 - r) % 2]);
            x[r] = Lanes::ShiftWords(upper, 14 - outputBits);
            x[7 - r] = Lanes::ShiftWords(lower, 14 - outputBits);
        }
    }

    // The rounding goes into x[0] once and reaches all four outputs through even0 and even1. Exact
    // halves always go up here, unlike with eight rows.
    static void TransformColumns(Vector (&x)[4], uint32_t outputBits) {
        const Vector first = Sum(Lanes::Words((1 << (14 - outputBits)) >> 1), x[0]);
        const Vector even0 = Sum(first, x[2]), even1 = Difference(first, x[2]);
        const Vector odd0 = Sum(x[1], Times(x[3], kTan2));
        const Vector odd1 = Difference(Times(x[1], kTan2), x[3]);
        x[0] = Lanes::ShiftWords(Sum(even0, odd0), 14 - outputBits);
        x[1] = Lanes::ShiftWords(Sum(even1, odd1), 14 - outputBits);
        x[2] = Lanes::ShiftWords(Difference(even1, odd1), 14 - outputBits);
        x[3] = Lanes::ShiftWords(Difference(even0, odd0), 14 - outputBits);
    }

    // ---- Rows: sums of 32 bits, which wrap ----

    static Vector Sum(Vector coefficients, const WeightPairs& weights) {
        // Each pair of neighbouring words is multiplied by its two weights and added up, which
        // gives one 32-bit sum for each of four samples.
        return Lanes::MultiplyAdd(coefficients, Lanes::Spread(weights.values));
    }

    static Vector TransformRow8(Vector row, InverseRowPass pass, uint32_t shift) {
        const RowPairs8& weights = kRowPairs8[pass.rowClass];
        const Vector pairs = Lanes::EvenBeforeOddPairs(row); // 0 2, 1 3, 4 6, 5 7
        const Vector even =
            Lanes::AddDoubleWords(Sum(Lanes::template Repeat<0>(pairs), weights.even02),
                                  Sum(Lanes::template Repeat<2>(pairs), weights.even46));
        const Vector odd =
            Lanes::AddDoubleWords(Sum(Lanes::template Repeat<1>(pairs), weights.odd13),
                                  Sum(Lanes::template Repeat<3>(pairs), weights.odd57));
        // Added to the even part alone, the rounding is in both left and mirroredRight.
        const Vector rounded = Lanes::AddDoubleWords(even, Lanes::DoubleWords(pass.rounding));
        const Vector left = Lanes::AddDoubleWords(rounded, odd);
        // Sample 7 - n differs from sample n only in the sign of the odd part, so this holds the
        // samples 7, 6, 5, 4. MirrorUpperHalf puts them in order after Pack, which saturates to 16
        // bits.
        const Vector mirroredRight = Lanes::SubtractDoubleWords(rounded, odd);
        return Lanes::MirrorUpperHalf(Lanes::Pack(Lanes::ShiftDoubleWords(left, shift),
                                                  Lanes::ShiftDoubleWords(mirroredRight, shift)));
    }

    // The row in the lower or upper half of each lane.
    template<int Half>
    static Vector SumRow4(Vector rows, int rowClass) {
        // Half 0 uses the pairs 0 and 1 of a lane, which are its words 0 to 3; Half 1 uses the
        // pairs 2 and 3.
        const RowPairs4& weights = kRowPairs4[rowClass];
        return Lanes::AddDoubleWords(
            Sum(Lanes::template Repeat<2 * Half>(rows), weights.first01),
            Sum(Lanes::template Repeat<2 * Half + 1>(rows), weights.last23));
    }

    // Of two blocks, which stand side by side from here on.
    template<int Half>
    static Vector TransformRows4(Vector left, Vector right, InverseRowPass pass) {
        const Vector rounding = Lanes::DoubleWords(pass.rounding);
        const Vector leftSum = Lanes::AddDoubleWords(SumRow4<Half>(left, pass.rowClass), rounding);
        const Vector rightSum =
            Lanes::AddDoubleWords(SumRow4<Half>(right, pass.rowClass), rounding);
        // The left block's row ends up in words 0 to 3 of each lane, the right block's in words 4
        // to 7.
        return Lanes::Pack(Lanes::ShiftDoubleWords(leftSum, kInverseRowShift),
                           Lanes::ShiftDoubleWords(rightSum, kInverseRowShift));
    }

    // ---- Blocks ----

    static void TransformBlock8x8(Vector (&x)[8], uint32_t outputBits, const uint16_t* matrix) {
        const auto transformRow = [&](int r) {
            x[r] = TransformRow8(Dequantise(x[r], matrix + 8 * r), kInverseRowPasses<8>[r],
                                 kInverseRowShift);
        };
        const Vector lastRows = Lanes::Or(Lanes::Or(x[4], x[5]), Lanes::Or(x[6], x[7]));
        // These four can't be skipped when empty: the roundings 23212 and 18081 of rows 1 and 2
        // give 1 after the shift by 14, not 0. Those of rows 4 to 7 are all below 16384 and do
        // give 0. One lane with something in its last rows is enough to have them transformed for
        // all.
        for (int r = 0; r < 4; ++r)
            transformRow(r);
        // Where they are empty, and they often are, their sums are 0 as well.
        if (!Lanes::IsAll(Lanes::IsZeroLane(lastRows)))
            for (int r = 4; r < 8; ++r)
                transformRow(r);
        TransformColumns(x, outputBits);
    }

    static void Transform8x8(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                             const uint16_t* matrix, uint32_t blockCount) {
        // blockCount is unsigned and the loop ends at exactly 0, so it has to be a multiple of
        // kCount. With four lanes a count of 6 would go to 2 and then wrap.
        for (; blockCount > 0; blockCount -= Lanes::kCount) {
            Vector x[8];
            for (int r = 0; r < 8; ++r)
                x[r] = Lanes::Load(coefficients + 8 * r, 64);
            // Row 0 is left out: a lane that is zero here has coefficients in its first row at
            // most.
            const Vector lowerRows =
                Lanes::Or(Lanes::Or(Lanes::Or(x[1], x[2]), Lanes::Or(x[3], x[4])),
                          Lanes::Or(Lanes::Or(x[5], x[6]), x[7]));
            const Vector hasOneRow = Lanes::IsZeroLane(lowerRows);
            // The shorter way does both shifts at once, 14 for the row and 14 - outputBits for the
            // column. With 10 output bits that is 18, and its rounding 1 << 17 is half a unit.
            if (Lanes::IsNone(hasOneRow)) {
                TransformBlock8x8(x, outputBits, matrix);
            } else {
                // A block with a first row only skips the column pass and its rounding.
                const Vector row = TransformRow8(Dequantise(x[0], matrix),
                                                 {0, 1 << (27 - outputBits)}, 28 - outputBits);
                // `row` must be taken before this call, which overwrites x[0]. If every lane has
                // one row only, x keeps its coefficients, and Select replaces all of them.
                if (!Lanes::IsAll(hasOneRow))
                    TransformBlock8x8(x, outputBits, matrix);
                for (Vector& sampleRow : x)
                    sampleRow = Lanes::Select(hasOneRow, row, sampleRow);
            }
            for (int r = 0; r < 8; ++r)
                Lanes::Store(samples + 8 * r, 64, x[r]);
            coefficients += 64 * Lanes::kCount;
            samples += 64 * Lanes::kCount;
        }
    }

    // Rows of a block of 32 samples follow each other, but the matrix keeps its stride of 8, of
    // which the first four rows are used. There is no shorter way for a single row here.
    static void Transform8x4(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                             const uint16_t* matrix, uint32_t blockCount) {
        for (; blockCount > 0; blockCount -= Lanes::kCount) {
            Vector x[4];
            for (int r = 0; r < 4; ++r)
                x[r] =
                    TransformRow8(Dequantise(Lanes::Load(coefficients + 8 * r, 32), matrix + 8 * r),
                                  kInverseRowPasses<4>[r], kInverseRowShift);
            TransformColumns(x, outputBits);
            for (int r = 0; r < 4; ++r)
                Lanes::Store(samples + 8 * r, 32, x[r]);
            coefficients += 32 * Lanes::kCount;
            samples += 32 * Lanes::kCount;
        }
    }

    // Two blocks a lane.
    template<int Height>
    static void Transform4(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                           const uint16_t* matrix, uint32_t blockCount) {
        // In samples: for 4x8 a block has 32, and the next lane starts 64 further on.
        constexpr int block = 4 * Height, lane = 2 * block;
        constexpr const InverseRowPass(&passes)[Height] = kInverseRowPasses<Height>;
        const BlockSteps<4, Height> steps(matrix);
        // Two blocks a lane are taken each turn, so blockCount has to be a multiple of 2 * kCount.
        for (; blockCount > 0; blockCount -= 2 * Lanes::kCount) {
            Vector x[Height];
            for (int r = 0; r < Height; r += 2) {
                // Rows of four samples are closed up, so 16 bytes hold the rows r and r + 1 of one
                // block, and steps.values + 4 * r has the steps for both.
                const int16_t* rows = coefficients + 4 * r;
                const Vector left = Dequantise(Lanes::Load(rows, lane), steps.values + 4 * r);
                const Vector right =
                    Dequantise(Lanes::Load(rows + block, lane), steps.values + 4 * r);
                x[r] = TransformRows4<0>(left, right, passes[r]);
                x[r + 1] = TransformRows4<1>(left, right, passes[r + 1]);
            }
            TransformColumns(x, outputBits);
            for (int r = 0; r < Height; r += 2) {
                // Undoes the pairing: the lower halves of both vectors are the rows r and r + 1 of
                // the left block, the upper halves those of the right one.
                Lanes::Store(samples + 4 * r, lane, Lanes::JoinLower(x[r], x[r + 1]));
                Lanes::Store(samples + 4 * r + block, lane, Lanes::JoinUpper(x[r], x[r + 1]));
            }
            coefficients += lane * Lanes::kCount;
            samples += lane * Lanes::kCount;
        }
    }

    // Using this table instantiates Transform4, so Lanes needs JoinLower and JoinUpper. The last
    // three entries are plain functions, the same for whatever Lanes is.
    static constexpr ProResDecoder::InverseTransforms kForms = {
        .inverseTransform8x8 = Transform8x8,
        .inverseTransform8x4 = Transform8x4,
        .inverseTransform4x8 = Transform4<8>,
        .inverseTransform4x4 = Transform4<4>,
        .inverseTransform4x2 = ProResDecoder::InverseTransform4x2,
        .inverseTransform2x4 = ProResDecoder::InverseTransform2x4,
        .inverseTransform2x2 = ProResDecoder::InverseTransform2x2,
    };
};

} // namespace ProResTransform
