// What the SDK is told for each of its two stages.
#pragma once

#include "Wendrix/CanonRaw.h"
#include "Wendrix/CodecTypes.h"

#include <CanonRawSDK/CrmSdk.h>

namespace Wendrix::CanonRaw {

// Of the recorded image, and how much smaller its picture is.
struct ImageScale {
    uint32_t width = 0, height = 0;
    uint32_t scale = 1;
};

// How the SDK gives the pixels of a host's format, the top row first.
struct SDKPixels {
    uint32_t bits, channels;
    CrmOutputLayout layout;

    uint32_t BytesPerPixel() const { return bits / 8 * channels; }
};
inline constexpr SDKPixels kRGB{8, 3, CRM_OUTPUT_RGB}, kARGB{16, 4, CRM_OUTPUT_ARGB};

CrmImageSettings SampleStageImage(const ImageScale& image);
CrmImageSettings DebayerStageImage(const ImageScale& image, const SDKPixels& pixels,
                                   CrmDeviceKind deviceKind);

// Floating-point pictures in BT.709 are to keep the light above white, which that curve ends at:
// they come in Canon Log 3, for the host's library to convert.
struct ColorChoice {
    CrmDevelopSettings settings;
    bool isLog3ForBT709 = false;
};
ColorChoice ChooseColors(const PerFrameSettings& frame, bool isFloatingPoint);

} // namespace Wendrix::CanonRaw
