#pragma once

#include <cstdint>

namespace amf {

// What the runtime's calls answer. 0 is success.
enum AMFResult : int32_t {
    AMF_OK = 0,
    AMF_INVALID_ARGUMENT = 2,
    AMF_WRONG_STATE = 3, // before Init, or during a drain
    AMF_OUT_OF_MEMORY = 4,
    AMF_NO_INTERFACE = 5,
    AMF_NO_DEVICE = 6,
    AMF_FAILED = 7,
    AMF_NOT_SUPPORTED = 10,
    AMF_PROPERTY_NOT_FOUND = 11,
    AMF_PROPERTY_TYPE = 12, // the property holds values of another type
    AMF_PROPERTY_RANGE = 13,
    AMF_REPEAT = 20,        // no output yet
    AMF_END_OF_STREAM = 21, // everything before the drain has come out
    AMF_INPUT_FULL = 25,
    AMF_RESOLUTION_CHANGED = 26,
    AMF_DECODER_NO_FREE_SURFACES = 35,
    AMF_NEED_MORE_INPUT = 44,
};

} // namespace amf
