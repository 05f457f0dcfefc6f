// The host's hold on the ProRes RAW transforms, and the frame that it draws on its GPU.
#pragma once

#include <COM/Ref.h>
#include <MediaFoundation/Transform.h>
#include <quonmediatypes/PixelFormat.h>

#include <array>
#include <cstddef>
#include <cstdint>

#define DRAVIK_PRORES_RAW_API __attribute__((visibility("default")))

namespace ProResRawShared {

struct ProResRawSourceSettingsData {
    float exposure = 0; // stops
    uint32_t colorPrimaries = 1;
};

} // namespace ProResRawShared

namespace Dravik {

// The sensor's data in one sample, of which the header owns a reference.
struct ProResRawBayeredHeader {
    quonmediatypes::PixelFormat pixelFormat; // that the host has asked for
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t byteCount = 0;
    bool isReducedSize = false;
    ProResRawShared::ProResRawSourceSettingsData settings;
    IMFSample* sample = nullptr;
};

} // namespace Dravik

namespace Dravik::ProResRawUtils {

using FrameMetadata = std::array<uint8_t, 60>;      // as the decoder attaches it
using ProcessingOverride = std::array<uint8_t, 48>; // as the debayer wants it

// A sample with one buffer of this size; empty on failure.
DRAVIK_PRORES_RAW_API void CreateIMFSampleWithMediaBuffer(uint32_t size,
                                                          COM::Ref<IMFSample>& sample);

// Brings the settings' exposure into the override. All zero, that is as shot, for metadata of
// another version.
DRAVIK_PRORES_RAW_API void
GenerateOverrideSettings(const ProResRawShared::ProResRawSourceSettingsData& settings,
                         const FrameMetadata& metadata, ProcessingOverride& processingOverride);

// One transform with its types: first Init, then InitializeSession, then SendStartMessage. Sizes
// and subtypes may change later, through SetMediaTypes. One thread at a time. Whoever destroys it
// knows its own type.
class DRAVIK_PRORES_RAW_API MFTransform {
public:
    MFTransform() = default;
    MFTransform(const MFTransform&) = delete;
    MFTransform& operator=(const MFTransform&) = delete;

    virtual void EndSession() = 0;
    virtual bool Startup() = 0;

    void Init(const GUID& classId, const GUID& inputSubtype, const GUID& outputSubtype,
              uint32_t inputWidth, uint32_t inputHeight, uint32_t outputWidth,
              uint32_t outputHeight);
    bool InitializeSession(); // COM and Media Foundation run already
    bool SendStartMessage();
    bool SendInput(const void* data, uint32_t byteCount);

protected:
    ~MFTransform() = default;

    bool SetMediaTypes();
    bool GetBufferRequirements();

    COM::Ref<IMFTransform> mTransform;
    GUID mInputSubtype{};
    GUID mOutputSubtype{};
    uint32_t mMFTInputWidth = 0;
    uint32_t mMFTInputHeight = 0;
    uint32_t mMFTOutputWidth = 0;
    uint32_t mMFTOutputHeight = 0;
    uint32_t mOutputBufferSize = 0; // bytes
    bool mIsReducedSize = false;

private:
    GUID mClassId{};
};

} // namespace Dravik::ProResRawUtils
