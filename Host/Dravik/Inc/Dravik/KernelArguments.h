#pragma once

#include "quoncore/Export.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace Dravik {

class Texture;

// The arguments of one kernel launch, in the order of the kernel's parameters. One thread at a
// time.
class QUON_API KernelArguments {
public:
    explicit KernelArguments(size_t expectedCount = 0);

    // Copies the value. 0, or a negative value for a null pointer, size 0 or an alignment that is
    // no power of two.
    int32_t Push(const void* value, size_t size, size_t alignment);
    int32_t PushBuffer(const void* deviceAddress);
    // As it is bound now: a later binding doesn't change the launch.
    int32_t PushTexture(const Texture& texture);

    // 0 when every argument was taken.
    int32_t Finish() const { return mStatus; }

    size_t Count() const { return mArguments.size(); }
    // The value at that place; one of zeroes where the size is another.
    template<typename T>
    T GetValue(size_t index) const {
        T value{};
        if (const std::span<const std::byte> bytes = Get(index); bytes.size() == sizeof(T))
            std::memcpy(&value, bytes.data(), sizeof(T));
        return value;
    }
    std::span<const std::byte> Get(size_t index) const;          // empty past the end
    std::span<const std::byte> Packed() const { return mBytes; } // each argument aligned

private:
    struct Argument {
        size_t offset;
        size_t size;
    };
    std::vector<Argument> mArguments;
    std::vector<std::byte> mBytes;
    int32_t mStatus = 0; // of the first failure
};

} // namespace Dravik
