// What 4:4:4 chroma goes through before it is coded 4:2:2.
#pragma once

#include "Sources/RowConverter.h"

namespace ProResEncoder {

// Replace the chroma of every even pixel by the [1 2 1] / 4 average of it and its neighbours.
// `dst` may be `src`.
RowConverter FilterChroma8, FilterChromaV408, FilterChroma16, FilterChromaFloat;

} // namespace ProResEncoder
