// The vector transforms, written once for every width of vector. The including file defines, for
// its instruction set:
//     Words   eight signed 16-bit words of one block, or of each of kBlocks blocks side by side
// and the functions on them that are called below.
//
// Everything here is private to the including file: one of them is made for wider vectors, and the
// linker must not lend its copies to the others.
#pragma once

namespace JexJPEG::Impl {

namespace {

// Eight rows, or columns.
struct Lines {
    Words line[8];

    Words& operator[](int i) { return line[i]; }
    const Words& operator[](int i) const { return line[i]; }
};

Lines Transpose(const Lines& from) {
    Lines pairs, fours, to;
    for (int i = 0; i < 4; ++i) {
        pairs[2 * i] = InterleaveLow16(from[2 * i], from[2 * i + 1]);
        pairs[2 * i + 1] = InterleaveHigh16(from[2 * i], from[2 * i + 1]);
    }
    for (int i = 0; i < 8; i += 4)
        for (int j = 0; j < 2; ++j) {
            fours[i + 2 * j] = InterleaveLow32(pairs[i + j], pairs[i + j + 2]);
            fours[i + 2 * j + 1] = InterleaveHigh32(pairs[i + j], pairs[i + j + 2]);
        }
    for (int i = 0; i < 4; ++i) {
        to[2 * i] = InterleaveLow64(fours[i], fours[i + 4]);
        to[2 * i + 1] = InterleaveHigh64(fours[i], fours[i + 4]);
    }
    return to;
}

// Eight 32-bit sums of each block.
struct Sums {
    Words low, high;
};

Sums operator+(Sums a, Sums b) {
    return {Add32(a.low, b.low), Add32(a.high, b.high)};
}
Sums operator-(Sums a, Sums b) {
    return {Subtract32(a.low, b.low), Subtract32(a.high, b.high)};
}
Sums operator+(Sums a, int32_t b) {
    return {Add32(a.low, Splat32(b)), Add32(a.high, Splat32(b))};
}
template<int Bits>
Words ShiftAndPack(Sums a) {
    return Pack32(ShiftRight32<Bits>(a.low), ShiftRight32<Bits>(a.high));
}

// Two lines word by word.
struct LinePair {
    Words low, high;

    LinePair(Words a, Words b) : low(InterleaveLow16(a, b)), high(InterleaveHigh16(a, b)) {}

    template<int First, int Second>
    Sums Weigh() const {
        if constexpr (First == 0 && Second == 0)
            return {Splat32(0), Splat32(0)};
        const Words weights = InterleaveLow16(Splat16(First), Splat16(Second));
        return {MultiplyPairs(low, weights), MultiplyPairs(high, weights)};
    }
};

// What the exact transform adds up: four sums of samples with their mirror images, or four
// differences. In the first pass they fit 16 bits.
struct SmallTerms {
    LinePair first, second;

    template<int W0, int W1, int W2, int W3>
    Sums Add() const {
        return first.Weigh<W0, W1>() + second.Weigh<W2, W3>();
    }
};

// In the second pass they don't, and each sample is weighed by itself.
template<int Sign>
struct LargeTerms {
    const LinePair (&mirrored)[4];

    template<int W0, int W1, int W2, int W3>
    Sums Add() const {
        return (mirrored[0].Weigh<W0, Sign * W0>() + mirrored[1].Weigh<W1, Sign * W1>()) +
               (mirrored[2].Weigh<W2, Sign * W2>() + mirrored[3].Weigh<W3, Sign * W3>());
    }
};

// The scalar transform's steps with 13 fraction bits, which go at the end together with what else
// is to be shifted off.
template<int Bits, int32_t Rounding, class Even, class Odd>
Lines TransformExactly(const Even& sums, const Odd& differences) {
    Lines y;
    const Sums outer = sums.template Add<8192, 0, 0, 8192>() + Rounding;
    const Sums inner = sums.template Add<0, 8192, 8192, 0>();
    y[0] = ShiftAndPack<Bits>(outer + inner);
    y[4] = ShiftAndPack<Bits>(outer - inner);

    const Sums e13 = sums.template Add<8192, 0, 0, -8192>() + (Rounding + 4095);
    const Sums z1 = sums.template Add<5793, 5793, -5793, -5793>();
    y[2] = ShiftAndPack<Bits>(e13 + z1);
    y[6] = ShiftAndPack<Bits>(e13 - z1 + 1);

    const Sums t7 = differences.template Add<8192, 0, 0, 0>() + (Rounding + 4095);
    const Sums z3 = differences.template Add<0, 5793, 5793, 0>();
    const Sums z4 = differences.template Add<7568, 7568, 3135, 3135>();
    const Sums z2 = differences.template Add<-3135, -3135, 7568, 7568>();
    y[1] = ShiftAndPack<Bits>(t7 + z3 + z4);
    y[7] = ShiftAndPack<Bits>(t7 + z3 - z4);
    y[5] = ShiftAndPack<Bits>(t7 - z3 + z2);
    y[3] = ShiftAndPack<Bits>(t7 - z3 - z2 + 1);
    return y;
}

Lines TransformSamples(const Lines& x) {
    const Words sum0 = x[0] + x[7], sum1 = x[1] + x[6], sum2 = x[2] + x[5], sum3 = x[3] + x[4];
    const SmallTerms sums = {{sum0, sum1}, {sum2, sum3}};
    const SmallTerms differences = {{x[0] - x[7], x[1] - x[6]}, {x[2] - x[5], x[3] - x[4]}};
    Lines y = TransformExactly<13, 0>(sums, differences);
    y[0] = (sum0 + sum3) + (sum1 + sum2); // the same without products
    y[4] = (sum0 + sum3) - (sum1 + sum2);
    return y;
}

// Takes off the samples' own four fraction bits, too.
Lines TransformFrequencies(const Lines& x) {
    const LinePair mirrored[] = {{x[0], x[7]}, {x[1], x[6]}, {x[2], x[5]}, {x[3], x[4]}};
    return TransformExactly<17, 7 * 8192>(LargeTerms<1>{mirrored}, LargeTerms<-1>{mirrored});
}

Lines TransformExactly(const Lines& rows) {
    return Transpose(TransformFrequencies(Transpose(TransformSamples(rows))));
}

// The transform in 16 bits.
Words Multiply(Words x, int factor) {
    const Words factors = Splat16(factor);
    return MultiplyHigh(x, factors) + ShiftRightUnsigned<15>(MultiplyLow(x, factors));
}
Words Times0707(Words x) {
    return x - Multiply(x, 19195);
}
Words Times0383(Words x) {
    return Multiply(x, 25080);
}
Words Times0541(Words x) {
    return x - Multiply(x, 30068);
}
Words Times1307(Words x) {
    return x + Multiply(x, 20091);
}
Words Quarter(Words x) {
    return ShiftRight<2>(x + Splat16(2));
}

// Sums and differences that the first pass keeps whole and quarters at its end; the second pass has
// no such room and halves them first.
template<bool IsFirst>
Lines TransformFast16(const Lines& x) {
    const auto keep = [](Words sum) { return IsFirst ? sum : ShiftRight<1>(sum); };
    const auto scale = [](Words sum) { return IsFirst ? Quarter(sum) : sum; };
    Lines y;

    const Words t0 = keep(x[0] + x[7]), t1 = keep(x[1] + x[6]);
    const Words t2 = keep(x[2] + x[5]), t3 = keep(x[3] + x[4]);
    const Words e10 = t0 + t3, e13 = t0 - t3, e11 = t1 + t2, e12 = t1 - t2;
    const Words z1 = Times0707(e12 + e13);
    y[0] = scale(e10 + e11), y[4] = scale(e10 - e11);
    y[2] = scale(e13 + z1), y[6] = scale(e13 - z1);

    const Words t4 = x[3] - x[4], t5 = x[2] - x[5], t6 = x[1] - x[6], t7 = x[0] - x[7];
    const Words o10 = keep(t4 + t5), o11 = keep(t5 + t6), o12 = keep(t6 + t7);
    const Words z5 = Times0383(o10 - o12);
    const Words z2 = scale(Times0541(o10) + z5), z4 = scale(Times1307(o12) + z5);
    const Words z3 = scale(Times0707(o11)), whole = scale(keep(t7));
    y[1] = whole + z3 + z4, y[7] = whole + z3 - z4;
    y[5] = whole - z3 + z2, y[3] = whole - z3 - z2;
    return y;
}

// At twice the exact transform's scale.
Lines TransformFast16(const Lines& rows) {
    return Transpose(TransformFast16<false>(Transpose(TransformFast16<true>(rows))));
}

// Kernels for a transform with the given scale, 1 or 2.
template<Lines (*TransformRows)(const Lines&), int Scale>
struct Kernels {
    static Words QuantizeRow(Words x, const EncoderQuantTable& table, int row) {
        const Words fractions = LoadForAll(table.reciprocalFractions + 8 * row);
        Words whole = MultiplyHigh(x, fractions);
        if (table.hasWholes)
            whole = whole + MultiplyLow(x, LoadForAll(table.reciprocalWholes + 8 * row));
        if constexpr (Scale == 2) {
            return ShiftRight<1>(whole + Splat16(1));
        } else {
            // One more where the rest is above a half.
            const Words rest = MultiplyLow(x, fractions);
            return whole + Splat16(1) +
                   IsEqual(SubtractSaturatedUnsigned(rest, Splat16(-32768)), Splat16(0));
        }
    }

    static void QuantizeRows(Lines& rows, const EncoderQuantTable& table) {
        for (int row = 0; row < 8; ++row) {
            const Words level = QuantizeRow(rows[row], table, row);
            if (!table.deadZone) {
                rows[row] = level;
                continue;
            }
            Words thresholds = LoadForAll(table.thresholds + 8 * row);
            if constexpr (Scale == 2)
                thresholds = thresholds + thresholds;
            rows[row] = ClearWhere(IsGreater(thresholds, Magnitude(rows[row])), level);
        }
    }

    // An odd number of blocks has the last one twice side by side. Rows stay in registers as long
    // as nothing is called, hence "flatten".
    template<class Work>
    [[gnu::flatten]] static void ForBlocks(int16_t* blocks, size_t blockCount, Work work) {
        for (size_t i = 0; i < blockCount; i += kBlocks) {
            int16_t* const first = blocks + 64 * i;
            int16_t* const last = i + kBlocks <= blockCount ? first + 64 * (kBlocks - 1) : first;
            Lines rows;
            for (int row = 0; row < 8; ++row)
                rows[row] = Load(first + 8 * row, last + 8 * row);
            rows = work(rows);
            for (int row = 0; row < 8; ++row)
                Store(first + 8 * row, last + 8 * row, rows[row]);
        }
    }

    static void TransformAndQuantize(int16_t* blocks, size_t blockCount,
                                     const EncoderQuantTable& table) {
        ForBlocks(blocks, blockCount, [&table](const Lines& rows) {
            Lines frequencies = TransformRows(rows);
            QuantizeRows(frequencies, table);
            return frequencies;
        });
    }
    static void Transform(int16_t* blocks, size_t blockCount) {
        ForBlocks(blocks, blockCount, TransformRows);
    }
    static void Quantize(int16_t* blocks, size_t blockCount, const EncoderQuantTable& table) {
        ForBlocks(blocks, blockCount, [&table](Lines rows) {
            QuantizeRows(rows, table);
            return rows;
        });
    }

    static constexpr ForwardDCTTable kTable = {TransformAndQuantize, Transform, Quantize, Scale};
};

using ExactKernels = Kernels<TransformExactly, 1>;
using Fast16Kernels = Kernels<TransformFast16, 2>;

} // namespace

} // namespace JexJPEG::Impl
