// What the runtime is told about an encode.
#pragma once

#include "IntelVPL/Encoder/EncodeParams.h"

#include <vpl/mfx.h>

#include <cstdint>
#include <vector>

namespace Wendrix::IntelVPL {

// The two blocks point at buffers in here. Fill them once, in the order of the functions.
class EncodingParameters {
public:
    EncodingParameters();
    EncodingParameters(const EncodingParameters&) = delete;
    EncodingParameters& operator=(const EncodingParameters&) = delete;

    // MFX_ERR_UNSUPPORTED for a frame rate without a ratio, and for 10-bit colours that the
    // runtime couldn't write into the stream.
    mfxStatus InitMfxEncParams(const EncodeParams& params, const mfxVersion& runtime,
                               uint16_t platform);
    void InitMfxVppParams(const EncodeParams& params);
    // For multi-view coding: the second view is predicted from the first. MFX_ERR_UNSUPPORTED when
    // there is none, or more than a stream can have.
    mfxStatus AllocAndInitMVCSeqDesc(uint32_t viewCount);

    mfxVideoParam encoder{};
    mfxVideoParam processing{}; // from the host's frames to the encoder's

private:
    mfxStatus SetFrames(const EncodeParams& params);
    void SetRates(const EncodeParams& params);
    void SetGroupsOfPictures(const EncodeParams& params);
    void SetFixedFunctions(int32_t mode, uint16_t platform);
    mfxStatus AddColors(const EncodeParams& params, const mfxVersion& runtime);

    mfxExtVPPDoNotUse mDoNotUse{};
    mfxExtMVCSeqDesc mViews{};
    mfxExtCodingOption mOption{};
    mfxExtCodingOption2 mOption2{};
    mfxExtVideoSignalInfo mColors{};
    std::vector<mfxExtBuffer*> mEncoderBuffers, mProcessingBuffers;

    std::vector<mfxMVCViewDependency> mViewDependencies;
    std::vector<mfxU16> mViewIds;
    mfxMVCOperationPoint mOperationPoint{};
};

} // namespace Wendrix::IntelVPL
