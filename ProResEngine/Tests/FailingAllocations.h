// The program's allocation functions are replaced by ones that can be made to fail.
#pragma once

#include <atomic>
#include <limits>

inline constexpr int kEnough = std::numeric_limits<int>::max();
extern std::atomic<int> allocationsLeft;
