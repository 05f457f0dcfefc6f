#pragma once

#include "JexJPEG/Records.h"

namespace JexJPEG::Impl {

// Behind JexJPEGInitialize and JexJPEGTerminate, which hosts call around every frame and from any
// thread. The first hooks stay in force until termination, and later ones must be able to free what
// the earlier ones allocated.
void InitializeLibrary(const JexJPEGAllocatorHooks& hooks);
void TerminateLibrary();

} // namespace JexJPEG::Impl
