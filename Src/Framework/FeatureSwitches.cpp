#include "Wendrix/FeatureSwitches.h"

#include "Framework/Features.h"

#include <quonappsupport/feature.h>

namespace Wendrix {

namespace {

using namespace quonappsupport::feature;

constexpr char kHEVCInSarnow[] = "HEVCSupportInSarnowKey";
constexpr char kIFrameOnlyScrubbing[] = "IFrameOnlyScrubbingFeatureKey";
constexpr char kAMDDecoderInstanceLimit[] = "IncreaseAMDDecoderInstanceLimit";
constexpr char kMXF420ForNvidia[] = "Enable420ChromaInMXFForNvidia";
constexpr char kProResRawPluginSdk[] = "ProResRawPluginSdk";
constexpr char kSoftwareEncodeImprovement[] = "SoftwareEncodeImprovementFeatureKey";

struct Feature : BetaFeature {
    Feature(const char* key, int stage, const char* title, const char* description,
            const char* tracker, int visibility, int changes)
        : BetaFeature(key, FeatureStage(stage), title, description, tracker,
                      VisibilityInAllClientApps(visibility), EnablementChanges(changes),
                      DefaultEnablement(0)) {}
};

// The host lists these with their texts; the library only asks whether they are on.
const Feature kFeatures[] = {
    {"Wendrix.AppleSiliconPerfImprovements", 0,
     "$$$/Talvane/Wendrix/H26x/AppleSiliconPerformanceImprovements=H.26x Apple Silicon Performance "
     "Improvements",
     "$$$/Talvane/Wendrix/H26x/AppleSiliconPerformanceImprovementsDesc=Improved Performance for "
     "H264/HEVC encodes on Apple Silicon",
     "QUONSE-3725", 1, 1},
    {kSoftwareEncodeImprovement, 0,
     "$$$/Kandrel/Quarrow/BetaFeature/kSoftwareEncodeImprovementFeatureKey=Software Encode "
     "Performance Improvements",
     "$$$/Kandrel/Quarrow/BetaFeature/kSoftwareEncodeImprovementFeatureKey/Desc=Improved "
     "Performance for H264/HEVC encodes using software encoding",
     "QUONFM-3949", 0, 1},
    {"Daskel.EnableMKVOnWinArmOnOpenFile8", 1, "Enable MKV on stable WinARM",
     "Enable MKV import on stable WinARM.", "QUONFM-12827", 1, 0},
    {kHEVCInSarnow, 0,
     "$$$/Talvane/Sarnow/BetaFeature/kEnableHEVCSupportTitle=Enable HEVC support in Sarnow",
     "$$$/Talvane/Sarnow/BetaFeature/kEnableHEVCSupportDescription=This will enable HEVC support "
     "in Sarnow.",
     "QUONFM-7910", 0, 1},
    {kIFrameOnlyScrubbing, 0,
     "$$$/Talvane/Importers/Vossel/BetaFeature/kIFrameScrubbing/kIFrameOnlyScrubbingTitle=Enabling "
     "I Frame Only Scrubbing for H264/HEVC.",
     "$$$/Talvane/Importers/Vossel/BetaFeature/kIFrameScrubbing/"
     "kIFrameOnlyScrubbingDescription=This change will enable I Frame Only Scrubbing for "
     "H264/HEVC.",
     "QUONFM-5661", 0, 1},
    {kAMDDecoderInstanceLimit, 0,
     "$$$/Talvane/Wendrix/AMFDecoder/BetaFeature/kIncreaseAMDDecoderInstanceLimitTitle=Increase "
     "AMD decoder instance limit",
     "$$$/Talvane/Wendrix/AMFDecoder/BetaFeature/kIncreaseAMDDecoderInstanceLimitDescription=This "
     "will increase (double) the max UHD and HD AMD's decoder instance limit for GPUs with memory "
     "> 6GB",
     "QUONFM-8853", 0, 1},
    {kMXF420ForNvidia, 0, "$$$/Talvane/Importers/Tembrel/BetaFeature/MXF420Import=MXF 4:2:0 Import",
     "$$$/Talvane/Importers/Tembrel/BetaFeature/MXF420ImportDesc=Enables 4:2:0 pixel format and "
     "Nvidia hardware decode support for MXF AVC-Intra and HEVC files",
     "QUONFM-12816", 0, 1},
    {kProResRawPluginSdk, 0,
     "$$$/Talvane/Brantel/BetaFeature/kIsProResRawPluginSdkEnabledTitle=ProResRAW Plugin Sdk "
     "Support",
     "$$$/Talvane/Brantel/BetaFeature/kIsProResRawPluginSdkEnabledDescription=This feature adds "
     "support for Apple's new ProResRAW SDK and dynamic plugins.",
     "QUONFM-11644", 0, 1},
    {kFeature_CanonRawOnOpenCL, 0, "Canon RAW on OpenCL",
     "Debayer Canon RAW on the GPU when the renderer is OpenCL.", "", 0, 0},
};

} // namespace

bool EnableHEVCInSarnow() {
    return IsFeatureEnabled(kHEVCInSarnow);
}
bool EnableIFrameOnlyScrubbing() {
    return IsFeatureEnabled(kIFrameOnlyScrubbing);
}
bool IncreaseAMDDecoderInstanceLimit() {
    return IsFeatureEnabled(kAMDDecoderInstanceLimit);
}
bool IsMXF420ImportEnabledForNvidia() {
    return IsFeatureEnabled(kMXF420ForNvidia);
}
bool IsProResRawPluginSdkEnabled() {
    return IsFeatureEnabled(kProResRawPluginSdk);
}
bool ShouldUseBiplanarForSWEncoding() {
    return IsFeatureEnabled(kSoftwareEncodeImprovement);
}
bool EnableMkv() {
    return true;
}
bool EnableHEVCInlineMuxingOnMac() {
    return false;
}

} // namespace Wendrix
