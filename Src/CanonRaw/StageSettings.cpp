#include "CanonRaw/StageSettings.h"

#include <cstring>
#include <optional>

namespace Wendrix::CanonRaw {

using namespace CanonRawSettings;

namespace {

std::optional<Prefs> ReadPrefs(const PerFrameSettings& frame) {
    Prefs prefs;
    if (!frame.data || frame.size != sizeof(prefs))
        return std::nullopt;
    std::memcpy(&prefs, frame.data, sizeof(prefs));
    return prefs.version == Prefs::kVersion ? std::optional(prefs) : std::nullopt;
}

uint32_t SDKColorSpace(ColorSpace colorSpace) {
    switch (colorSpace) {
    case ColorSpace::Rec2020:
        return CRM_COLOR_REC2020;
    case ColorSpace::DCIP3:
        return CRM_COLOR_DCI_P3;
    case ColorSpace::Rec709:
        return CRM_COLOR_REC709;
    default:
        return CRM_COLOR_CINEMA_GAMUT;
    }
}

uint32_t SDKGamma(Gamma gamma) {
    switch (uint32_t(gamma)) {
    case CRM_GAMMA_LINEAR: // hosts and SDK have the same numbers for most
    case CRM_GAMMA_BT709:
    case CRM_GAMMA_WIDE_DR:
    case CRM_GAMMA_DCI:
    case CRM_GAMMA_CANON_LOG2:
    case CRM_GAMMA_CANON_LOG3:
    case CRM_GAMMA_WIDE_DR_2:
    case CRM_GAMMA_DCI_2:
        return uint32_t(gamma);
    case uint32_t(Gamma::ST2084):
        return CRM_GAMMA_ST2084;
    case uint32_t(Gamma::BT2100PQ):
        return CRM_GAMMA_BT2100_PQ;
    default:
        return CRM_GAMMA_CANON_LOG2;
    }
}

} // namespace

CrmImageSettings SampleStageImage(const ImageScale& image) {
    return {.scale = image.scale};
}

CrmImageSettings DebayerStageImage(const ImageScale& image, const SDKPixels& pixels,
                                   CrmDeviceKind deviceKind) {
    const bool isBest = pixels.bits == 16 && image.scale == 1;
    return {.quality = isBest ? 1u : 2u,
            .develops = 1,
            .imageWidth = image.width,
            .imageHeight = image.height,
            .reserved36 = {2, 0},
            .reserved44 = 17,
            .reserved52 = 0x20001,
            .deviceKind = deviceKind,
            .scale = image.scale};
}

ColorChoice ChooseColors(const PerFrameSettings& frame, bool isFloatingPoint) {
    ColorChoice choice{{.reserved12 = 2,
                        .colorTemperature = 5600,
                        .reserved40 = 1,
                        .gamma = CRM_GAMMA_CANON_LOG2}};
    const auto prefs = ReadPrefs(frame);
    if (!prefs)
        return choice;
    CrmDevelopSettings& settings = choice.settings;
    settings.adjustment1 = prefs->adjustment1;
    settings.adjustment2 = prefs->adjustment2;
    settings.colorTemperature = prefs->colorTemperature;
    settings.colorSpace = SDKColorSpace(prefs->colorSpace);
    settings.gamma = SDKGamma(prefs->gamma);
    choice.isLog3ForBT709 = isFloatingPoint && prefs->gamma == Gamma::BT709;
    if (choice.isLog3ForBT709)
        settings.gamma = CRM_GAMMA_CANON_LOG3;
    return choice;
}

} // namespace Wendrix::CanonRaw
