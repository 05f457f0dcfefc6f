#include "Wendrix/HwAccEncVideoCodecHelper.h"

namespace exporter {

void IHwAccEncVideoCodecHelper::SetFrameCompletionCallback(const quonmediatypes::TickTime&,
                                                           const quonmediatypes::TickTime&,
                                                           const KrSDKKPixCreatorSuite*,
                                                           const FrameCompletionFunction*) {}

int32_t IHwAccEncVideoCodecHelper::EncodeFrame(KPixHand, int32_t) {
    return -100;
}

bool IHwAccEncVideoCodecHelper::GetPixelFormatFor(KrPixelFormat*, bool, bool, bool, bool) {
    return false;
}

} // namespace exporter
