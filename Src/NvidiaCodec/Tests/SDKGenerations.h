#pragma once

#include "NvidiaCodec/NvidiaGeneration.h"

#include <quoncore/oscomponents.h>

#include <ostream>

// Both are tested in one process; a host has the one that its driver speaks.
struct SDKGeneration {
    const char* name;
    const Wendrix::NvidiaCodec::NvidiaGeneration& sdk;
    quoncore::utility::OSComponentVersion driver; // the last one of V12, the first one of V13
};

inline void PrintTo(const SDKGeneration& generation, std::ostream* stream) {
    *stream << generation.name;
}

inline const SDKGeneration kGenerations[] = {
    {"V12", Wendrix::NvidiaCodec::kNvidiaSdkV12, {32, 0, 15, 6999}},
    {"V13", Wendrix::NvidiaCodec::kNvidiaSdkV13, {32, 0, 15, 7000}},
};
