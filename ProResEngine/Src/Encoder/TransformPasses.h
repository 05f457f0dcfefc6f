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

    // ---- Columns: one in each word, and every sum saturates ----

    static Vector Times(Vector a, int16_t constant) {
        return Lanes::MultiplyHigh(a, Lanes::Words(constant));
    }

    static void TransformColumns(Vector (&rows)[8]) {
        const Vector s07 = Lanes::Add(rows[0], rows[7]), d07 = Lanes::Subtract(rows[0], rows[7]);
        const Vector s16 = Lanes::Add(rows[1], rows[6]), d16 = Lanes::Subtract(rows[1], rows[6]);
        const Vector s25 = Lanes::Add(rows[2], rows[5]), d25 = Lanes::Subtract(rows[2], rows[5]);
        const Vector s34 = Lanes::Add(rows[3], rows[4]), d34 = Lanes::Subtract(rows[3], rows[4]);

        const Vector e0 = Lanes::Add(s34, s07), e1 = Lanes::Add(s25, s16);
        const Vector e2 = Lanes::Subtract(s07, s34), e3 = Lanes::Subtract(s16, s25);
        // Chroma of more than 12 bits: larger sums would leave the row pass as negative ones.
        rows[0] = Lanes::Min(Lanes::Add(e1, e0), Lanes::Words(16382));
        rows[4] = Lanes::Subtract(e0, e1);
        rows[2] = Lanes::Add(Times(e3, kTan2), e2);
        rows[6] = Lanes::Subtract(Times(e2, kTan2), e3);

        const Vector twice16 = Lanes::Wrapping::Add(d16, d16);
        const Vector twice25 = Lanes::Wrapping::Add(d25, d25);
        const Vector p = Times(Lanes::Add(twice25, twice16), kHalfCos4);
        const Vector m = Times(Lanes::Subtract(twice16, twice25), kHalfCos4);
        const Vector a = Lanes::Add(p, d07), b = Lanes::Subtract(d07, p);
        const Vector c = Lanes::Add(m, d34), d = Lanes::Subtract(d34, m);
        rows[1] = Lanes::Add(Times(c, kTan1), a);
        rows[7] = Lanes::Subtract(Times(a, kTan1), c);
        rows[3] = Lanes::Subtract(b, Lanes::Add(Times(d, kTan3Less1), d));
        rows[5] = Lanes::Add(Lanes::Add(Times(b, kTan3Less1), b), d);
    }

    // ---- Rows: one in each lane ----

    static Vector TransformRow(Vector row, const RowPairWeights& weights) {
        const Vector mirrored = Lanes::Mirror(row);
        const Vector sumsAndDifferences =
            Lanes::JoinLower(Lanes::Add(row, mirrored), Lanes::Subtract(row, mirrored));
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
        const Vector twice = Lanes::Wrapping::Add(rows[0], rows[0]);
        const Vector mean = Lanes::And(Lanes::And(flat, Lanes::DoubleWordBeforeZeros(0xFFFF)),
                                       Lanes::Wrapping::Add(twice, twice));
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
        const Vector negated = Lanes::Min(value, Lanes::Wrapping::Subtract(zero, value));
        const Vector twice = Lanes::Add(negated, negated);
        const Vector product =
            Lanes::MultiplyHigh(Lanes::Add(twice, twice), Lanes::Add(reciprocal, reciprocal));
        const Vector magnitude = Lanes::Wrapping::Subtract(
            zero, Lanes::template ShiftWords<1>(Lanes::Wrapping::Add(product, Lanes::Words(1))));
        const Vector sign = Lanes::Min(Lanes::SignBits(value), magnitude); // 0 has none
        return Lanes::Wrapping::Add(Lanes::Wrapping::Add(magnitude, magnitude), sign);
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
