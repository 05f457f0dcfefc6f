// Small routines that the codecs share.
#pragma once

#include "Framework/Trace.h"

#include <Morlund/Backend.h>
#include <Pelmora/IVideoFrame.h>
#include <quoncore/classref.h>
#include <quoncore/debug.h>
#include <quonmediatypes/PixelFormat.h>
#include <Tarvel/Interfaces.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace Dravik {
class KernelArguments;
}

namespace Wendrix {

std::string BoolToString(bool value);

// On exactly when the entry, or the default where there is none, is the text "true".
bool IsDebugSwitchEnabled(quoncore::debug::DebugDatabase& database, std::string_view key,
                          const bool& defaultValue);

// An optional "-" and decimal digits up to the first other character; 0 when the text has none or
// the number doesn't fit.
int GetDebugIntValue(quoncore::debug::DebugDatabase& database, std::string_view key,
                     const int& defaultValue);

quoncore::classref::InterfaceRef<Morlund::IProperties>
GetBackendProperties(quoncore::classref::InterfaceRef<Morlund::IBackend> backend);

quoncore::classref::InterfaceRef<Tarvel::IVideoFrameMemoryAccess>
QueryVideoFrameMemoryAccess(const quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame);

quoncore::classref::InterfaceRef<Tarvel::ICompletionEventVideoFrame>
QueryCompletionEventFrame(const quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame);

// 0 for formats without a whole number of bytes a pixel.
uint32_t GetBytesPerPixel(quonmediatypes::PixelFormat format);

// The last of a kernel's arguments; after a failure the status stays and nothing is set.
void SetGPUKernelArgument(std::shared_ptr<Dravik::KernelArguments> arguments, int32_t& status,
                          uint32_t value);

// Whether no other frame refers to this access unit, which begins with a four-byte start code.
bool IsNonReferenceH264Frame(const void* data, int size);

} // namespace Wendrix
