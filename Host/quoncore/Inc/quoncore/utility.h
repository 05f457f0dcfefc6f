#pragma once

#include "quoncore/Export.h"

#include <cstdint>

namespace quoncore {

// The base of private implementations.
class QUON_API Impl {
public:
    Impl() = default;
    Impl(const Impl&) = delete;
    Impl& operator=(const Impl&) = delete;
    virtual ~Impl();
};

namespace utility {

QUON_API uint32_t CPUCount(); // processors that this process may use, at least 1
QUON_API bool ProcessorSupportsSSE4_1();

} // namespace utility
} // namespace quoncore
