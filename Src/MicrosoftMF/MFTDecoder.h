#pragma once

#include "MicrosoftMF/ProResRawTransform.h"
#include "Wendrix/CodecTypes.h"

#include <cstddef>

namespace Wendrix {

// From compressed ProRes RAW frames to the sensor's data.
class MFTDecoder final : public ProResRawTransform {
public:
    bool Init(uint32_t width, uint32_t height, CodecType type);
    // Smaller pictures come as four samples a pixel instead of one.
    bool DecodeSample(const void* data, uint32_t size, uint32_t width, uint32_t height,
                      COM::Ref<IMFSample>& sample);
    void EndSession() override;

    // Of the last sample.
    const GUID& GetOutputSubtype() const { return mOutputSubtype; }
    bool IsReducedSize() const { return mIsReducedSize; }

private:
    bool UpdateOutputMediaResolution(uint32_t width, uint32_t height);
};

} // namespace Wendrix
