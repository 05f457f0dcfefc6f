// Elements that a record holds only up to a limit, which is also the standard's
#pragma once

#include "HEVCHeaders/BitstreamReader.h"

namespace Wendrix::MfxHwH265Encode {

class UnsupportedFeature : public std::exception {};

inline void Support(bool condition) {
    if (!condition)
        throw UnsupportedFeature();
}

inline uint32_t GetUE(BitstreamReader& reader, uint32_t most) {
    const uint32_t value = reader.GetUE();
    if (value > most)
        throw InvalidSyntax();
    return value;
}

// From -most to most
inline int32_t GetSE(BitstreamReader& reader, int32_t most) {
    const int32_t value = reader.GetSE();
    if (value < -most || value > most)
        throw InvalidSyntax();
    return value;
}

} // namespace Wendrix::MfxHwH265Encode
