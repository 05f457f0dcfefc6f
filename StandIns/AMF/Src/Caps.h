#pragma once

#include "Object.h"

#include "AMF/Component.h"

namespace AMFRuntime {

struct SizeRange {
    AMFSize least;
    AMFSize largest;

    bool Holds(int32_t width, int32_t height) const {
        return width >= least.width && width <= largest.width && height >= least.height &&
               height <= largest.height;
    }
};

// The same range for input and output.
AMFRef<AMFCaps> MakeCaps(const SizeRange& range);

} // namespace AMFRuntime
