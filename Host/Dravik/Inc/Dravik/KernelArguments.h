#pragma once

#include "quoncore/Export.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace Dravik {

// The arguments of one kernel launch, in the order of the kernel's parameters. One thread at a
// time.
class QUON_API KernelArguments {
public:
    explicit KernelArguments(size_t expectedCount = 0);

    // Copies the value. 0, or a negative value for a null pointer, size 0 or an alignment that is
    // no power of two.
    int32_t Push(const void* value, size_t size, size_t alignment);

    size_t Count() const { return mArguments.size(); }
    std::span<const std::byte> Get(size_t index) const;          // empty past the end
    std::span<const std::byte> Packed() const { return mBytes; } // each argument aligned

private:
    struct Argument {
        size_t offset;
        size_t size;
    };
    std::vector<Argument> mArguments;
    std::vector<std::byte> mBytes;
};

} // namespace Dravik
