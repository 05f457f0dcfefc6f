// Values as JSON text.
#pragma once

#include "quoncore/Export.h"

#include <concepts>
#include <cstdint>
#include <string>

namespace quoncore::serialization {

QUON_API std::string GetJSONUTF8String(int64_t value);
QUON_API std::string GetJSONUTF8String(uint64_t value);

template<std::integral Integer>
std::string GetJSONUTF8String(Integer value) {
    if constexpr (std::same_as<Integer, bool>)
        return value ? "true" : "false";
    else if constexpr (std::signed_integral<Integer>)
        return GetJSONUTF8String(int64_t{value});
    else
        return GetJSONUTF8String(uint64_t{value});
}

} // namespace quoncore::serialization
