#include "Wendrix/Wendrix.h"

#include "Wendrix/EncoderManager.h"

#include <Pelmora/Pelmora.h>

namespace Wendrix {

void Initialize() {
    if (Pelmora::IsGPUAccelerationAvailable())
        EncoderManager::Initialize();
}

// The last card may have left since its encoders were made.
void Terminate() {
    EncoderManager::Terminate();
}

} // namespace Wendrix
