#include "Wendrix/Wendrix.h"

#include "Wendrix/EncoderManager.h"

#include <Pelmora/Pelmora.h>

namespace Wendrix {

void Initialize() {
    if (Pelmora::IsGPUAccelerationAvailable())
        EncoderManager::Initialize();
}

void Terminate() {
    if (Pelmora::IsGPUAccelerationAvailable())
        EncoderManager::Terminate();
}

} // namespace Wendrix
