#include "Kernels.h"

#include <algorithm>
#include <cstring>

namespace Dravik {

void CopyNV12(const KernelArguments& arguments, const WorkItems& items) {
    constexpr size_t kWord = 4;
    const auto* const source = arguments.GetValue<const std::byte*>(0);
    const size_t sourceRowBytes = size_t(arguments.GetValue<int32_t>(1)) * kWord;
    auto* const target = arguments.GetValue<std::byte*>(3);
    const auto words = uint32_t(arguments.GetValue<int32_t>(4));
    const auto rows = uint32_t(arguments.GetValue<int32_t>(5));
    for (uint32_t y = items.top; y < std::min(items.bottom, rows); ++y)
        std::memcpy(target + y * words * kWord, source + y * sourceRowBytes,
                    std::min(items.right, words) * kWord);
}

void FillNV12(const KernelArguments& arguments, const WorkItems& items) {
    constexpr std::byte kLuma{32}, kCb{240}, kCr{118}; // blue
    auto* const target = arguments.GetValue<std::byte*>(0);
    const auto width = uint32_t(arguments.GetValue<int32_t>(1));
    const auto pairs = uint32_t(arguments.GetValue<int32_t>(3));
    const auto lumaRows = uint32_t(arguments.GetValue<int32_t>(4));
    const auto rows = uint32_t(arguments.GetValue<int32_t>(5));
    for (uint32_t y = items.top; y < std::min(items.bottom, rows); ++y)
        for (uint32_t pair = 0; pair < std::min(items.right, pairs); ++pair) {
            std::byte* const samples = target + size_t(y) * width + 2 * pair;
            samples[0] = y < lumaRows ? kLuma : kCb;
            samples[1] = y < lumaRows ? kLuma : kCr;
        }
}

} // namespace Dravik
