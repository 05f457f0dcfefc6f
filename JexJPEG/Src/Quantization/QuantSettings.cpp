/*
 * Builds settings that don't depend on a quality: the caller's own tables, or tables of ones. Both
 * give each component a table of its own and leave the dead zone off, with thresholds of zero.
 */
#include "Quantization/QuantSettings.h"

#include "Core/Exceptions.h"
#include "Syntax/Zigzag.h"

namespace JexJPEG::Impl {

QuantSettings BuildCustomSettings(const EncoderOptions& options, uint32_t componentCount) {
    QuantSettings settings;
    settings.tableCount = uint8_t(componentCount);
    for (uint32_t c = 0; c < componentCount; ++c) {
        const uint8_t number = options.customTableOfComponent[c];
        // Checked before the number is used as an index below.
        if (number >= std::size(options.customTables))
            ThrowInvalidArgument();
        for (int k = 0; k < 64; ++k) {
            const uint16_t value = options.customTables[number][k];
            if (value == 0 || value > UINT8_MAX)
                ThrowInvalidArgument();
            // The caller's values come in zigzag order, while QuantValues are in natural order.
            settings.tables[c].values[kZigzagToNatural[k]] = value;
        }
        settings.components[c] = {uint8_t(c), options.customHorizontal[c],
                                  options.customVertical[c], uint8_t(c)};
    }
    return settings;
}

QuantSettings BuildUnitSettings(uint32_t componentCount) {
    QuantSettings settings;
    settings.tableCount = uint8_t(componentCount);
    for (uint32_t c = 0; c < componentCount; ++c) {
        settings.tables[c].values.fill(1);
        settings.components[c] = {uint8_t(c), 1, 1, uint8_t(c)};
    }
    return settings;
}

} // namespace JexJPEG::Impl
