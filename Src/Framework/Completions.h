#pragma once

#include "Wendrix/DecompressorBase.h"

namespace Wendrix::Framework {

// Calls the completion on this thread. While another one of the decompressor runs here, it waits
// until that has returned: however many frames a host submits from their completions, the stack
// doesn't grow. What a completion throws reaches the caller when those that waited for it are done.
void Complete(const DecompressorBase& decompressor, const DecompressorBase::Completion& completion,
              CodecErrorType answer, KPixHand frame);

} // namespace Wendrix::Framework
