#pragma once

#include <cstdint>

namespace Dravik {

inline constexpr int32_t kResult_Success = 0;
inline constexpr int32_t kResult_Failed = int32_t(0xa00f0001);
inline constexpr int32_t kResult_NoMemory = int32_t(0xa00f0006);

} // namespace Dravik
