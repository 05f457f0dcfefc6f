#pragma once

#include "MicrosoftMF/ProResRawTransform.h"

namespace Wendrix {

// Develops the sensor's data on the processor, into floats B G R x, the top row first.
class MFCPUDebayer final : public ProResRawTransform {
public:
    using Settings = ProResRawShared::ProResRawSourceSettingsData;

    bool Init(uint32_t width, uint32_t height);
    // `subtype` is the data's, as the decoder has chosen it.
    bool Debayer(IMFSample& sensorData, const GUID& subtype, uint32_t width, uint32_t height,
                 COM::Ref<IMFSample>& developed, const Settings& settings);
    void EndSession() override;

private:
    bool UpdateOutputMediaResolution(const GUID& subtype, uint32_t width, uint32_t height);
    bool DoProcessInputDebayer(IMFSample& sensorData, const Settings& settings);
    bool ProcessOutput(COM::Ref<IMFSample>& developed);
};

} // namespace Wendrix
