// What an encode quantises with and how it samples its components, as the caller's options say.
#pragma once

#include "JexJPEG/Records.h"
#include "Syntax/Headers.h"

#include <array>
#include <cstdint>

namespace JexJPEG::Impl {

using QuantValues = std::array<uint16_t, 64>; // in natural order

struct QuantSettings {
    struct Table {
        QuantValues values{};     // 1 to 255
        QuantValues thresholds{}; // of the dead zone, twice the smallest coefficient that is kept
    };
    Table tables[kMaxComponents];
    uint8_t tableCount = 0;
    bool deadZone = false;
    FrameComponent components[kMaxComponents];
};

// The caller's own tables, one for each component. Throws -102 for values outside 1 to 255 and for
// table numbers above 3.
QuantSettings BuildCustomSettings(const EncoderOptions& options, uint32_t componentCount);
// Ones, for coefficients that are quantised once the whole image is known.
QuantSettings BuildUnitSettings(uint32_t componentCount);

} // namespace JexJPEG::Impl
