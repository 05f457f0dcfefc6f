#pragma once

#include "NvidiaDriver/DecoderLibrary.h"

#include <memory>

namespace Wendrix::GPUDecoder {

using NvidiaDriver::DecoderLibrary;

// Null without one of the entries that the decoder calls. Old drivers tell no decode status, and
// may.
std::shared_ptr<const DecoderLibrary> LoadDecoderLibrary();

// The process's one, once it is there. Each call looks for a missing one: the driver may come
// between two sessions of the host.
std::shared_ptr<const DecoderLibrary> GetDecoderLibrary();

} // namespace Wendrix::GPUDecoder
