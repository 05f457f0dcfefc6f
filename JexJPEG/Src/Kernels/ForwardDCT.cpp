#include "Kernels/ForwardDCT.h"

#include "Kernels/WrappingInt.h"

#include <cstdlib>

namespace JexJPEG::Impl {

namespace {

// 13 fraction bits off. An exact half goes down.
WrappingInt Round13(WrappingInt product) {
    return (product + 4095) >> 13;
}

// Arai, Agui and Nakajima's factorisation, from samples to frequencies in place. The factors have
// 13 fraction bits.
void ForwardTransform8(WrappingInt (&w)[8]) {
    const WrappingInt t0 = w[0] + w[7], t7 = w[0] - w[7], t1 = w[1] + w[6], t6 = w[1] - w[6];
    const WrappingInt t2 = w[2] + w[5], t5 = w[2] - w[5], t3 = w[3] + w[4], t4 = w[3] - w[4];

    const WrappingInt e10 = t0 + t3, e13 = t0 - t3, e11 = t1 + t2, e12 = t1 - t2;
    const WrappingInt z1 = Round13((e12 + e13) * 5793); // 0.707106781
    w[0] = e10 + e11, w[4] = e10 - e11;
    w[2] = e13 + z1, w[6] = e13 - z1;

    const WrappingInt o10 = t4 + t5, o11 = t5 + t6, o12 = t6 + t7;
    const WrappingInt z5 = (o10 - o12) * 3135; // 0.382683433
    const WrappingInt z2 = o10 * 4433 + z5;    // 0.541196100
    const WrappingInt z4 = o12 * 10703 + z5;   // 1.306562965
    const WrappingInt z3 = o11 * 5793;
    w[1] = t7 + Round13(z3 + z4), w[7] = t7 + Round13(z3 - z4);
    w[5] = t7 + Round13(z2 - z3), w[3] = t7 - Round13(z2 + z3);
}

void TransformBlock(int16_t* block) {
    WrappingInt rows[8][8];
    for (int column = 0; column < 8; ++column) {
        WrappingInt words[8];
        for (int row = 0; row < 8; ++row)
            words[row] = block[8 * row + column];
        ForwardTransform8(words);
        for (int row = 0; row < 8; ++row)
            rows[row][column] = words[row];
    }
    for (auto& row : rows) {
        ForwardTransform8(row);
        for (const WrappingInt word : row)
            *block++ = int16_t(((word + 7) >> 4).value);
    }
}

void QuantizeBlock(int16_t* block, const EncoderQuantTable& table) {
    for (int i = 0; i < 64; ++i)
        if (std::abs(block[i]) < table.thresholds[i])
            block[i] = 0;
        else
            block[i] = int16_t((int64_t{block[i]} * table.Reciprocal(i) + 32767) >> 16);
}

void Transform(int16_t* blocks, size_t blockCount) {
    for (size_t i = 0; i < blockCount; ++i)
        TransformBlock(blocks + 64 * i);
}

void Quantize(int16_t* blocks, size_t blockCount, const EncoderQuantTable& table) {
    for (size_t i = 0; i < blockCount; ++i)
        QuantizeBlock(blocks + 64 * i, table);
}

void TransformAndQuantize(int16_t* blocks, size_t blockCount, const EncoderQuantTable& table) {
    Transform(blocks, blockCount);
    Quantize(blocks, blockCount, table);
}

} // namespace

const ForwardDCTTable kForwardDCTScalar = {TransformAndQuantize, Transform, Quantize, 1};

const ForwardDCTTable& ChooseForwardDCT(bool vectorKernels, bool fastTransform,
                                        Processor::InstructionSet available) {
    if (!vectorKernels)
        return kForwardDCTScalar;
    const bool hasAVX2 = available == Processor::InstructionSet::AVX2;
    if (fastTransform)
        return hasAVX2 ? kForwardDCTFast16AVX2 : kForwardDCTFast16SSE2;
    return hasAVX2 ? kForwardDCTAVX2 : kForwardDCTSSE2;
}

} // namespace JexJPEG::Impl
