#include "AMDMediaFoundation/EncoderAMFImplHEVC.h"

#include "AMDMediaFoundation/AMFReport.h"
#include "AMDMediaFoundation/ComponentSettings.h"
#include "Hardware/HEVCLevel.h"
#include "Wendrix/HWVendors.h"

#include <AMF/ComponentNames.h>

#include <algorithm>

namespace Wendrix {

using namespace amf;
using namespace AMDMediaFoundation;
using Framework::ReportFailure;

namespace {

constexpr Framework::ReportChannel kReports{"AMFEncoderImplHEVC", 5};

constexpr std::u16string_view kProperties[] = {
    u"Usage",
    u"QualityPreset",
    u"FrameSize",
    u"FrameRate",
    u"AspectRatio",
    u"FillerDataEnable",
    u"RateControlMethod",
    u"TargetBitrate",
    u"PeakBitrate",
    u"GOPSize",
    u"GOPSPerIDR",
    u"Profile",
    u"ColorBitDepth",
    u"ProfileLevel",
    u"Tier",
    u"OutColorPrimaries",
    u"OutColorTransferChar",
    u"OutColorProfile",
};

constexpr int32_t kMain = 0, kMain10 = 1;

// 30 times the level.
int64_t ToAMFLevel(int32_t level) {
    constexpr int32_t kOtherwise = 41;
    return 3 * Hardware::FindHEVCLevel(level).value_or(kOtherwise);
}

// Numbers of H.273; 0 for those that the encoder can't write.
int64_t ToPrimaries(int32_t code) {
    constexpr int32_t kKnown[] = {1, 5, 6, 9};
    return std::ranges::count(kKnown, code) ? code : 0;
}

int64_t ToTransfer(int32_t code) {
    constexpr int32_t kKnown[] = {1, 6, 14, 15, 16, 18};
    return std::ranges::count(kKnown, code) ? code : 0;
}

int64_t ToColorProfile(int32_t matrix) {
    switch (matrix) {
    case 1:
        return 1; // BT.709
    case 5:
    case 6:
        return 0; // BT.601
    case 9:
        return 2; // BT.2020
    default:
        return -1;
    }
}

void WriteColors(const ComponentSettings& component, const krSEIColorCodesRec& codes) {
    component.WriteNumber(u"OutColorPrimaries", ToPrimaries(codes.primaries));
    component.WriteNumber(u"OutColorTransferChar", ToTransfer(codes.transfer));
    component.WriteNumber(u"OutColorProfile", ToColorProfile(codes.matrix));
}

} // namespace

EncoderAMFHEVC::EncoderAMFHEVC()
    : EncoderAMF({kHEVCEncoder, "Failed to create HEVC encoder component", kReports}) {}

bool EncoderAMFHEVC::IsOwnRecord(const EncodeSettings& settings) const {
    return dynamic_cast<const HEVCEncodeSettings*>(&settings) != nullptr;
}

int32_t EncoderAMFHEVC::StartComponent(const EncodeSettings& settings) {
    const auto& hevc = static_cast<const HEVCEncodeSettings&>(settings);
    mIs10Bit = settings.mProfile == kMain10;
    if (!IsAMDDriverAvailable())
        return Refuse(kReports, kAMFWrongSettings, "Unsupported Driver or Codec");
    if (mIs10Bit && !IsHEVC10BitEncodeAllowedOnAMDDriver())
        return Refuse(kReports, kAMFWrongSettings, "The driver is too old for 10 bits");

    const ComponentSettings component(*mComponent.Get(), settings, u"Hevc", kReports);
    component.RestoreDefaults(kProperties);
    component.WriteNumber(u"Usage", 0);          // transcoding
    component.WriteNumber(u"QualityPreset", 10); // speed
    component.WritePicture();                    // other frame rates are coded, too
    constexpr int64_t kConstantRate = 3;
    if (!component.WriteRateControl(kConstantRate))
        return kAMFWrongSettings;
    if (settings.mUseKeyFrameDistance)
        component.WriteNumber(u"GOPSize", settings.mKeyFrameDistance);
    component.WriteNumber(u"GOPSPerIDR", 1);
    if (settings.mProfile != kMain && settings.mProfile != kMain10) {
        ReportFailure(kReports, "Profile is not supported", {kFailedCheck});
        return kAMFUnknownProfile;
    }
    component.WriteNumber(u"Profile", mIs10Bit ? 2 : 1);
    if (const AMFResult result = mIs10Bit ? component.WriteNumber(u"ColorBitDepth", 10) : AMF_OK) {
        ReportFailure(kReports, "Encoder Init() failed", {AMFError(result)});
        return kAMFRefused;
    }
    component.WriteNumber(u"ProfileLevel", ToAMFLevel(settings.mLevel));
    component.WriteNumber(u"Tier", hevc.mTier != 0);
    WriteColors(component, hevc.mSEIColorCodes);
    return component.Init(mIs10Bit ? AMF_SURFACE_P010 : AMF_SURFACE_NV12) ? 0 : kAMFRefused;
}

} // namespace Wendrix
