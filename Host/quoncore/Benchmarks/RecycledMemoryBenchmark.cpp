// A decoded picture's buffer, filled once: from recycled memory and fresh from the system.
#include "quoncore/allocator.h"

#include <SpeedRatio.h>

#include <cstring>
#include <new>

int main() {
    // 66'355'200 bytes: 8 for each pixel, which is four samples of 16 bits.
    constexpr size_t kPicture = size_t(3840) * 2160 * 8;
    constexpr std::align_val_t kAlignment{64};
    PrintSpeedHeader("recycled", "fresh");
    PrintSpeedRatio(
        "4K picture of 16 bits a sample",
        [] {
            // Let go at the end of each run, so that the next one can reuse the block.
            const auto memory = quoncore::allocator::RecycledMemory::Create(kPicture);
            std::memset(memory->Data(), 1, kPicture);
            KeepMemory(memory->Data());
        },
        [] {
            void* const data = ::operator new(kPicture, kAlignment);
            // Touches every byte, so the cost of getting fresh pages from the system is measured
            // too.
            std::memset(data, 1, kPicture);
            KeepMemory(data);
            ::operator delete(data, kAlignment);
        });
}
