// What a hardware encoder needs to know before it starts. Filled by whoever starts the encode, read
// by the encoders of all vendors; nobody changes a record after Encoder::PutSettings.
#pragma once

#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/MediaTypes.h>

#include <cstdint>
#include <string>

namespace Wendrix {

struct WENDRIX_API EncodeSettings {
    virtual ~EncodeSettings() = default;

    std::u16string mOutputFilePath; // of the elementary stream; see Encoder.h
    int32_t mWidth = 0;
    int32_t mHeight = 0;
    quonmediatypes::FrameRate mFrameRate; // 25 a second: FrameRate(kTicksPerSecond / 25)
    quonmediatypes::PixelAspectRatio mPixelAspectRatio;
    int32_t mFieldType = 0;  // 0 progressive, 1 upper field first, 2 lower field first
    int32_t mAvgBitrate = 0; // units of 1024 bit/s, for every vendor
    int32_t mMaxBitrate = 0; // the same
    bool mUseKeyFrameDistance = false;
    int32_t mKeyFrameDistance = 0; // frames, at most 30
    int32_t mLevel = 0;            // times ten: 41 is level 4.1
    int32_t mHWEncodeOption = 0;   // the host's; no encoder reads it
    int32_t mBufferConstraint = 0; // 0 none, 1 and 2 the two sizes that Intel encoders know
    int32_t mBitrateMode = 0;      // 0 constant, 2 variable in one pass; hardware refuses 1 and 3
    int32_t mProfile = 0; // H.264: 0 Baseline, 1 Main, 2 Extended, 3 High, 4 High with 10 bits
                          // HEVC: 0 Main, 1 Main 10, 2 Main Still Picture, 3 Range Extensions
};

struct WENDRIX_API H264EncodeSettings : EncodeSettings {};

struct WENDRIX_API HEVCEncodeSettings : EncodeSettings {
    int32_t mTier = 0;                                      // 0 Main, any other value High
    int32_t mQuality = 0;                                   // from fast to good: 1, 7, 15, 23, 30
    krSEIColorCodesRec mSEIColorCodes{1, 1, 1, 8, 0, 0, 0}; // BT.709 with 8 bits
};

} // namespace Wendrix
