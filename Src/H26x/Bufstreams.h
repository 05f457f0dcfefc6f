// Owning and ending the SDK's streams.
#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/Bufstreams.h>

namespace Wendrix::H26x {

// Ends the stream, if there is one. False when bytes of it have not reached their place.
inline bool Close(BufstreamPtr& stream) {
    if (!stream)
        return true;
    bufstream* const ending = stream.release();
    const bool isWhole = ending->done(false) == 0;
    ending->free();
    return isWhole;
}

} // namespace Wendrix::H26x
