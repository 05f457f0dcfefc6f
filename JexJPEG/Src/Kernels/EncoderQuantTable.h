#pragma once

#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// A quantisation table in the form that the forward transforms multiply with, in natural order
// (8 * row + column).
struct EncoderQuantTable {
    // 65536 / (table value * 8 * AAN factor), rounded, in two parts: whole * 65536 + fraction.
    // Processors multiply 16 bits at a time.
    alignas(32) int16_t reciprocalFractions[64];
    alignas(32) int16_t reciprocalWholes[64];
    bool hasWholes; // only fine tables have some that aren't 0
    // Coefficients nearer to 0, as the transforms give them, become 0. For all but the first and
    // the last one, which have no threshold.
    alignas(32) int16_t thresholds[64];
    bool deadZone; // whether there are thresholds

    int32_t Reciprocal(int position) const {
        return reciprocalWholes[position] * 65536 + reciprocalFractions[position];
    }
};

// Table values from 1 to 255. Thresholds are twice the smallest coefficient that is kept; without
// any, pass none.
EncoderQuantTable BuildEncoderQuantTable(std::span<const uint16_t, 64> values,
                                         std::span<const uint16_t> thresholds = {});

} // namespace JexJPEG::Impl
