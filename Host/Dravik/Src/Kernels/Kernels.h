// The kernels that are written in C++. Each keeps to the work items it gets and to the picture.
// Addresses are bytes, so that the processor may read them at any alignment.
#pragma once

#include "Dravik/Kernel.h"
#include "Dravik/Texture.h"

#include <array>
#include <cstdint>

namespace Dravik {

using Address = std::byte*;
using MatrixRow = std::array<float, 4>; // the last is 0

// A kernel's parameters, in their order.
template<typename... Parameters>
inline constexpr uint8_t kArgumentSizes[] = {sizeof(Parameters)...};

void SwizzleMonochrome(const KernelArguments& arguments, const WorkItems& items);
void SwizzleRGB(const KernelArguments& arguments, const WorkItems& items);
// source, its bytes a row, target, its bytes a row, whether in half floats, width, height, matrix
inline constexpr auto& kSwizzleArguments =
    kArgumentSizes<Address, uint64_t, Address, int32_t, int32_t, int32_t, int32_t,
                   std::array<float, 9>>;

void SonyRawConvert(const KernelArguments& arguments, const WorkItems& items);
void SonyRawConvertWithMatrix(const KernelArguments& arguments, const WorkItems& items);
// source, table, target; then pixels a row and 1 unless in half floats, for source and target;
// width, height, alpha; factors of R, G and B, and what is added; [the matrix;] the limits
inline constexpr auto& kSonyRawArguments =
    kArgumentSizes<Address, TextureBinding, Address, int32_t, int32_t, int32_t, int32_t, int32_t,
                   int32_t, int32_t, float, float, float, float, float, float>;
inline constexpr auto& kSonyRawMatrixArguments =
    kArgumentSizes<Address, TextureBinding, Address, int32_t, int32_t, int32_t, int32_t, int32_t,
                   int32_t, int32_t, float, float, float, float, MatrixRow, MatrixRow, MatrixRow,
                   float, float>;

// source, its words a row, luma rows, target, its words a row, rows of both planes, 0. A word has
// four bytes. Chroma follows the luma rows in the source too.
void CopyNV12(const KernelArguments& arguments, const WorkItems& items);
inline constexpr auto& kCopyNV12Arguments =
    kArgumentSizes<Address, int32_t, int32_t, Address, int32_t, int32_t, int32_t>;

// target, width, 1 for samples of 8 bits, half the width, luma rows, rows of both planes. The width
// is the length of a row.
void FillNV12(const KernelArguments& arguments, const WorkItems& items);
inline constexpr auto& kFillNV12Arguments =
    kArgumentSizes<Address, int32_t, int32_t, int32_t, int32_t, int32_t>;

} // namespace Dravik
