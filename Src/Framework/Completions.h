#pragma once

#include "Wendrix/DecompressorBase.h"

namespace Wendrix::Framework {

// Calls the completion on this thread. While another one of the decompressor runs here, it waits
// until that has returned: however many frames a host submits from their completions, the stack
// doesn't grow. When a completion throws, those that wait for it are dropped.
void Complete(const DecompressorBase& decompressor, const DecompressorBase::Completion& completion,
              CodecErrorType answer, KPixHand frame);

} // namespace Wendrix::Framework
