// What the forms of the forward transform and the quantiser have in common. `Lanes` has the
// instructions for vectors of one or more lanes of 16 bytes; each lane transforms blocks of its
// own.
#pragma once

#include "Encoder/ForwardTransform.h"
#include "Encoder/TransformWeights.h"

#include <cstdint>

namespace ProResTransform {

template<typename Lanes>
struct ForwardTransformForm {
    using Vector = typename Lanes::Vector;

    // ---- Columns: one in each word. Sum and Difference saturate ----

    static Vector Sum(Vector a, Vector b) { return Lanes::AddSaturated(a, b); }
    static Vector Difference(Vector a, Vector b) { return Lanes::SubtractSaturated(a, b); }
    static Vector Times(Vector a, int16_t constant) {
        return Lanes::MultiplyHigh(a, Lanes::Words(constant));
    }

    static void TransformColumns(Vector (&rows)[8]) {
        const Vector s07 = Sum(rows[0], rows[7]), d07 = Difference(rows[0], rows[7]);
        const Vector s16 = Sum(rows[1], rows[6]), d16 = Difference(rows[1], rows[6]);
        const Vector s25 = Sum(rows[2], rows[5]), d25 = Difference(rows[2], rows[5]);
        const Vector s34 = Sum(rows[3], rows[4]), d34 = Difference(rows[3], rows[4]);

        const Vector e0 = Sum(s34, s07), e1 = Sum(s25, s16);
        const Vector e2 = Difference(s07, s34), e3 = Difference(s16, s25);
        // Chroma of more than 12 bits: larger sums would leave the row pass as negative ones.
        rows[0] = Lanes::Min(Sum(e1, e0), Lanes::Words(16382));
        rows[4] = Difference(e0, e1);
        rows[2] = Sum(Times(e3, kTan2), e2);
        rows[6] = Difference(Times(e2, kTan2), e3);

        const Vector twice16 = Lanes::Add(d16, d16);
        const Vector twice25 = Lanes::Add(d25, d25);
        const Vector p = Times(Sum(twice25, twice16), kHalfCos4);
        const Vector m = Times(Difference(twice16, twice25), kHalfCos4);
        const Vector a = Sum(p, d07), b = Difference(d07, p);
        const Vector c = Sum(m, d34), d = Difference(d34, m);
        rows[1] = Sum(Times(c, kTan1), a);
        rows[7] = Difference(Times(a, kTan1), c);
        rows[3] = Difference(b, Sum(Times(d, kTan3Less1), d));
        rows[5] = Sum(Sum(Times(b, kTan3Less1), b), d);
    }

    // ---- Rows: one in each lane ----

    static Vector TransformRow(Vector row, const RowPairWeights& weights) {
        const Vector mirrored = Lanes::Mirror(row);
        const Vector sumsAndDifferences =
            Lanes::JoinLower(Sum(row, mirrored), Difference(row, mirrored));
        const Vector pair01 = Lanes::EvenPairs(sumsAndDifferences);
        const Vector pair23 = Lanes::OddPairs(sumsAndDifferences);
        const auto sum = [&](const int16_t(&first)[8], const int16_t(&second)[8],
                             const int32_t(&rounding)[4]) {
            const Vector products =
                Lanes::AddDoubleWords(Lanes::MultiplyAdd(pair01, Lanes::Spread(first)),
                                      Lanes::MultiplyAdd(pair23, Lanes::Spread(second)));
            return Lanes::template ShiftDoubleWords<kRowShift>(
                Lanes::AddDoubleWords(products, Lanes::Spread(rounding)));
        };
        return Lanes::Pack(sum(weights.low01, weights.low23, weights.lowRounding),
                           sum(weights.high01, weights.high23, kHalves));
    }

    // ---- Whole blocks ----

    // All ones in the lanes whose block has one value everywhere. Such a block needs no transform.
    static Vector FindFlatLanes(const Vector (&rows)[8]) {
        const Vector first = Lanes::RepeatFirstWord(rows[0]);
        Vector difference = Lanes::Xor(rows[0], first);
        for (int v = 1; v < 8; ++v)
            difference = Lanes::Or(difference, Lanes::Xor(rows[v], first));
        return Lanes::FindZeroLanes(difference);
    }

    static void TransformBlocks(Vector (&rows)[8]) {
        const Vector flat = FindFlatLanes(rows);
        const Vector twice = Lanes::Add(rows[0], rows[0]);
        const Vector mean = Lanes::And(Lanes::And(flat, Lanes::DoubleWordBeforeZeros(0xFFFF)),
                                       Lanes::Add(twice, twice));
        if (Lanes::IsAll(flat)) {
            rows[0] = mean;
            for (int v = 1; v < 8; ++v)
                rows[v] = Lanes::Words(0);
            return;
        }
        TransformColumns(rows);
        for (int v = 0; v < 8; ++v)
            rows[v] = Lanes::AndNot(flat, TransformRow(rows[v], kRowPairWeights[v]));
        rows[0] = Lanes::Or(rows[0], mean);
    }

    // From a row of eight blocks to a column of them.
    static void Transpose(Vector (&a)[8]) {
        Vector b[8];
        const auto interleave = [](const Vector(&from)[8], Vector(&to)[8]) {
            for (int i = 0; i < 4; ++i) {
                to[2 * i] = Lanes::InterleaveLower(from[i], from[i + 4]);
                to[2 * i + 1] = Lanes::InterleaveUpper(from[i], from[i + 4]);
            }
        };
        interleave(a, b);
        interleave(b, a);
        interleave(a, b);
        for (int i = 0; i < 8; ++i)
            a[i] = b[i];
    }

    // A lane has eight blocks side by side, one after the other.
    static void Transform(const ProResEncoder::TransformedBlock* blocks, const uint8_t* positions) {
        Vector transformed[8][8]; // by row, then by block
        for (int i = 0; i < 8; ++i) {
            Vector rows[8];
            for (int v = 0; v < 8; ++v)
                rows[v] = Lanes::LoadRow(blocks + i, 8 * v);
            TransformBlocks(rows);
            for (int v = 0; v < 8; ++v)
                transformed[v][i] = rows[v];
        }
        const ProResEncoder::TransformedBlock lower = blocks[0], upper = blocks[Lanes::kBlocks / 2];
        for (int v = 0; v < 8; ++v) {
            Transpose(transformed[v]);
            for (int u = 0; u < 8; ++u) {
                const uint32_t position = positions[8 * v + u];
                Lanes::StoreHalves(lower.coefficients + position * lower.step,
                                   upper.coefficients + position * upper.step, transformed[v][u]);
            }
        }
    }

    // ---- Quantiser ----

    static Vector QuantiseWords(Vector value, Vector reciprocal) {
        // Four times the magnitude has to saturate: extreme chroma would change its sign. Negative
        // numbers reach one further.
        const Vector zero = Lanes::Words(0);
        const Vector negated = Lanes::Min(value, Lanes::Subtract(zero, value));
        const Vector twice = Sum(negated, negated);
        const Vector product = Lanes::MultiplyHigh(Sum(twice, twice), Sum(reciprocal, reciprocal));
        const Vector magnitude = Lanes::Subtract(
            zero, Lanes::template ShiftWords<1>(Lanes::Add(product, Lanes::Words(1))));
        const Vector sign = Lanes::Min(Lanes::SignBits(value), magnitude); // 0 has none
        return Lanes::Add(Lanes::Add(magnitude, magnitude), sign);
    }

    static void Quantise(const int16_t* coefficients, uint32_t blocks, const int16_t* reciprocals,
                         int16_t* levels) {
        // A vector has at most two scan positions.
        const uint32_t positions = blocks < Lanes::kBlocks ? 2 : 1;
        if (positions * blocks < Lanes::kBlocks)
            return Lanes::QuantiseNarrower(coefficients, blocks, reciprocals, levels);
        for (uint32_t position = 0; position < 64; position += positions) {
            const Vector reciprocal =
                Lanes::Halves(reciprocals[position], reciprocals[position + positions - 1]);
            for (uint32_t i = 0; i < positions * blocks; i += Lanes::kBlocks) {
                Lanes::Store(levels, QuantiseWords(Lanes::Load(coefficients), reciprocal));
                coefficients += Lanes::kBlocks;
                levels += Lanes::kBlocks;
            }
        }
    }

    static constexpr ProResEncoder::BlockKernels kKernels = {Lanes::kBlocks, Transform, Quantise};
};

} // namespace ProResTransform
