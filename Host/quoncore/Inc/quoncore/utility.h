#pragma once

#include "quoncore/Export.h"

#include <cstdint>
#include <string>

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

// With so many significant digits at the most, and a point in every language.
QUON_API std::string ConvertFloatToBufferT(double value, int precision);

} // namespace utility
} // namespace quoncore
