#pragma once

#include <quoncore/Export.h>

#include <cstdint>

struct mc_callbacks;

// What the MainConcept SDK's functions take as their first argument: 0 to work with, 1 to check
// settings. Callers only hand them on.
QUON_API const mc_callbacks* GetMCCallbacks(int32_t kind);
QUON_API const mc_callbacks* GetMCCallbacks_MuxMp4();
