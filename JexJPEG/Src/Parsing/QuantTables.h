// A quantisation table in the form that the transforms use, computed once when it is read.
#pragma once

#include "Kernels/InverseDCT.h"

#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// Plain data: a component keeps a copy of the table that was in force at its first scan.
struct QuantTableRecord {
    bool defined = false;
    DequantTable dequant = {};
};

// The values are in natural order (8 * row + column).
QuantTableRecord BuildQuantTableRecord(std::span<const uint16_t, 64> values);

} // namespace JexJPEG::Impl
