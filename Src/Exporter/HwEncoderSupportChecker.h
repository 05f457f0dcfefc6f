#pragma once

#include "Exporter/EncodeRequest.h"
#include "Wendrix/Encoder.h"

#include <memory>

namespace exporter {

// Gives an encoder its settings and starts it. When that fails, the encoder is free again. Call it
// with HardwareSelectionMutex held.
bool StartEncoder(Wendrix::Encoder& encoder, std::shared_ptr<Wendrix::EncodeSettings> settings);

// Whether an encoder takes certain settings. It finds out by starting an encode, once for each set.
class HwEncoderSupportChecker {
public:
    // Without an encoder nothing is supported.
    explicit HwEncoderSupportChecker(std::shared_ptr<Wendrix::Encoder> encoder);

    // True also where it can't be tried now: while the encoder works, and on other threads than the
    // main one. The quality makes no difference.
    bool IsSupported(const EncodeRequest& request) const;

private:
    std::shared_ptr<Wendrix::Encoder> mEncoder;
};

} // namespace exporter
