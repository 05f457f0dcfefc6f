#pragma once

// Whether the forms for AVX2 may run; all others need no more than SSE2. The results are the same.
inline bool HasAVX2() {
    return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2");
}
