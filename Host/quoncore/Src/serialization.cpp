/*
 * Writes 64-bit integers as plain decimal digits, which JSON takes as numbers without quotes.
 */
#include "quoncore/serialization.h"

namespace quoncore::serialization {

std::string GetJSONUTF8String(int64_t value) {
    return std::to_string(value);
}

std::string GetJSONUTF8String(uint64_t value) {
    return std::to_string(value);
}

} // namespace quoncore::serialization
