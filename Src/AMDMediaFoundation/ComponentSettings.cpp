#include "AMDMediaFoundation/ComponentSettings.h"

#include "AMDMediaFoundation/AMFReport.h"
#include "AMDMediaFoundation/FrameRateRatio.h"
#include "Framework/Trace.h"

#include <algorithm>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;

namespace {

template<typename... Parts>
void TraceValue(const Framework::ReportChannel& reports, const Parts&... parts) {
    constexpr int kLevel = 7;
    Framework::TraceIn(reports.name, kLevel, parts...);
}

AMFRate ToRate(const quonmediatypes::FrameRate& rate) {
    constexpr int64_t kLargestNumber = 65535;
    AMFRate result;
    ReduceRatio(result.numerator, result.denominator, quonmediatypes::kTicksPerSecond,
                rate.GetFrameDuration(), kLargestNumber);
    return result;
}

} // namespace

void ComponentSettings::RestoreDefaults(std::span<const std::u16string_view> names) const {
    for (const std::u16string_view name : names) {
        const AMFPropertyInfo* info = nullptr;
        if (mComponent.GetPropertyInfo(mPrefix + std::u16string(name), info) == AMF_OK)
            Write(name, info->defaultValue);
    }
}

AMFResult ComponentSettings::Write(std::u16string_view name, const AMFVariant& value) const {
    return mComponent.SetProperty(mPrefix + std::u16string(name), value);
}

AMFResult ComponentSettings::WritePicture() const {
    const auto& aspect = mSettings.mPixelAspectRatio;
    Write(u"FrameSize", AMFSize{mSettings.mWidth, mSettings.mHeight});
    const AMFResult result = Write(u"FrameRate", ToRate(mSettings.mFrameRate));
    Write(u"AspectRatio",
          AMFRatio{uint32_t(aspect.GetNumerator()), uint32_t(aspect.GetDenominator())});
    return result;
}

bool ComponentSettings::WriteRateControl(int64_t constantMethod) const {
    constexpr int32_t kConstant = 0, kVariable = 2;
    constexpr int64_t kVariableBelowPeak = 2;
    if (mSettings.mBitrateMode != kConstant && mSettings.mBitrateMode != kVariable)
        return Refuse(mReports, false, "Bitrate mode is not supported: ", mSettings.mBitrateMode);
    const bool isConstant = mSettings.mBitrateMode == kConstant;
    if (isConstant)
        Write(u"FillerDataEnable", true);
    WriteNumber(u"RateControlMethod", isConstant ? constantMethod : kVariableBelowPeak);

    const int64_t target = WriteBitRate(u"TargetBitrate", mSettings.mAvgBitrate);
    const int64_t peak = WriteBitRate(u"PeakBitrate", mSettings.mMaxBitrate);
    const AMFRate rate = ToRate(mSettings.mFrameRate);
    TraceValue(mReports, "bitrateTarget (bps) = ", target);
    TraceValue(mReports, "bitratePeak (bps) = ", peak);
    TraceValue(mReports, "Video Level (bps) = ", mSettings.mLevel);
    TraceValue(mReports, "Frame Rate = ", rate.numerator, "/", rate.denominator);
    return true;
}

// At most the component's highest one. Answers what was written, in bits per second.
int64_t ComponentSettings::WriteBitRate(std::u16string_view name, int32_t units) const {
    constexpr int64_t kBitsPerUnit = 1024;
    int64_t rate = units * kBitsPerUnit;
    const AMFPropertyInfo* info = nullptr;
    if (mComponent.GetPropertyInfo(mPrefix + std::u16string(name), info) == AMF_OK)
        if (const auto* const highest = std::get_if<int64_t>(&info->maximum))
            rate = std::min(rate, *highest);
    WriteNumber(name, rate);
    return rate;
}

struct ComponentSettings::Side {
    const char* name;
    int32_t requested;
    void (AMFIOCaps::*getRange)(int32_t* minimum, int32_t* maximum);
};

bool ComponentSettings::Holds(const Side& side, AMFIOCaps& caps) const {
    int32_t minimum = 0, maximum = 0;
    (caps.*side.getRange)(&minimum, &maximum);
    if (side.requested >= minimum && side.requested <= maximum)
        return true;
    TraceValue(mReports, "Max ", side.name, " = ", maximum);
    TraceValue(mReports, "Min ", side.name, " = ", minimum);
    TraceValue(mReports, "Requested ", side.name, " = ", side.requested);
    ReportFailure(mReports, "Resolution Not Supported", {AMFError(AMF_NOT_SUPPORTED)});
    return false;
}

bool ComponentSettings::HoldsSize() const {
    AMFRef<AMFCaps> caps;
    AMFRef<AMFIOCaps> input;
    if (mComponent.GetCaps(caps.Receive()) != AMF_OK ||
        caps->GetInputCaps(input.Receive()) != AMF_OK)
        return true; // Init will tell
    return Holds({"Width", mSettings.mWidth, &AMFIOCaps::GetWidthRange}, *input.Get()) &&
           Holds({"Height", mSettings.mHeight, &AMFIOCaps::GetHeightRange}, *input.Get());
}

bool ComponentSettings::Init(AMFSurfaceFormat format) const {
    if (!HoldsSize())
        return false;
    const AMFResult result = mComponent.Init(format, mSettings.mWidth, mSettings.mHeight);
    if (result != AMF_OK)
        ReportFailure(mReports, "Encoder Init() failed", {AMFError(result)});
    return result == AMF_OK;
}

} // namespace Wendrix::AMDMediaFoundation
