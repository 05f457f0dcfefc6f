// Between the rows of a codec engine and those of the host.
#pragma once

#include "Plexar/Format.h"
#include "Rows.h"

#include <cstdint>

namespace Plexar {

struct EngineFormat {
    const RowLayout& layout;
    Levels levels;
};

struct PlanesOfRows {
    std::array<const void*, 3> planes;
    std::array<int32_t, 3> rowBytes;
};

// With `fourthSample` clear the fourth sample becomes 1.
int32_t ConvertRows(const PlanesOfRows& from, const EngineFormat& fromFormat, void* to,
                    int32_t toRowBytes, const EngineFormat& toFormat, int32_t width, int32_t height,
                    bool fourthSample);

inline int32_t ConvertRows(const void* from, int32_t fromRowBytes, const EngineFormat& fromFormat,
                           void* to, int32_t toRowBytes, const EngineFormat& toFormat,
                           int32_t width, int32_t height, bool fourthSample) {
    return ConvertRows({{from}, {fromRowBytes}}, fromFormat, to, toRowBytes, toFormat, width,
                       height, fourthSample);
}

// A host format with its usual levels, or with the samples as they stand.
EngineFormat HostFormat(const quonmediatypes::PixelFormat& format);
EngineFormat RawHostFormat(const quonmediatypes::PixelFormat& format, float high);

} // namespace Plexar
