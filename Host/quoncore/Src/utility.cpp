#include "quoncore/utility.h"

#include <sched.h>

#include <algorithm>
#include <charconv>
#include <iterator>
#include <thread>

namespace quoncore {

Impl::~Impl() = default;

namespace utility {

uint32_t CPUCount() {
    cpu_set_t usable;
    // It fails on machines with more processors than the set has places.
    if (sched_getaffinity(0, sizeof(usable), &usable) == 0)
        return uint32_t(std::max(1, CPU_COUNT(&usable)));
    return std::max(1u, std::thread::hardware_concurrency());
}

bool ProcessorSupportsSSE4_1() {
    return __builtin_cpu_supports("sse4.1");
}

std::string ConvertFloatToBufferT(double value, int precision) {
    constexpr int kMostDigits = 17; // enough to tell any two values apart
    char text[kMostDigits + 16];    // sign, point and exponent
    const auto end =
        std::to_chars(std::begin(text), std::end(text), value, std::chars_format::general,
                      std::clamp(precision, 1, kMostDigits));
    return {text, end.ptr};
}

} // namespace utility
} // namespace quoncore
