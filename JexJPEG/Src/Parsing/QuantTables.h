// A quantisation table in every form that the transforms use, computed once when it is read.
#pragma once

#include "Kernels/InverseDCT.h"

#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// Plain data: a component keeps a copy of the table that was in force at its first scan.
struct QuantTableRecord {
    bool defined = false;
    DequantTable dequant = {}; // what the inverse-DCT entry takes

    // By natural position unless said otherwise.
    float scaledValues[64] = {};    // table value times AAN factor
    uint16_t aanFactors[64] = {};   // 14 fraction bits, the same for every table
    uint16_t valuesTimes4[64] = {}; // modulo 65536

    // The corner that a 4 x 4 transform reads, rows in the order 0, 2, 1, 3; and that of a 2 x 2
    // one, followed by zeros.
    uint16_t reduced4Values[16] = {};
    uint16_t reduced4Factors[16] = {};
    uint16_t reduced2Values[8] = {};
    uint16_t reduced2Factors[8] = {};
};

// The values are in natural order (8 * row + column).
QuantTableRecord BuildQuantTableRecord(std::span<const uint16_t, 64> values);

} // namespace JexJPEG::Impl
