#pragma once

#include <cstdint>

namespace Wendrix {

// The fraction nearest to |n / d| whose numbers don't exceed the bound. A denominator of 0 gives
// 1/0. Answers whether the result is exact.
bool ReduceRatio(uint32_t& numerator, uint32_t& denominator, int64_t n, int64_t d, int64_t bound);

} // namespace Wendrix
