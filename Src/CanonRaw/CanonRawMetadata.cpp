// What a host asks about a clip without a decompressor.
#include "CanonRaw/HeaderPack.h"
#include "Wendrix/CanonRaw.h"

#include <cstring>
#include <limits>

namespace Wendrix {

using namespace CanonRaw;
using namespace CanonRawSettings;

namespace {

// Where the camera notes its settings in a frame's metadata.
constexpr size_t kAdjustmentByte = 135, kGammaByte = 169, kColorSpaceByte = 170;

// Codes count half steps from 128: 138 gives 5 and 108 gives -10. Beyond 20 codes either way, as
// with 0 or 255, the result is 0.
float AsShotAdjustment(uint8_t code) {
    constexpr int kNone = 128, kFarthest = 20;
    return std::abs(code - kNone) <= kFarthest ? float(code - kNone) * 0.5f : 0.f;
}

// Several codes share WideDR, and an unknown one counts as Canon Log 2.
Gamma AsShotGamma(uint8_t code) {
    switch (code) {
    case 2:
    case 3:
    case 4:
    case 5:
    case 6:
    case 8:
        return Gamma::WideDR;
    case 7:
        return Gamma::BT709;
    case 9:
        return Gamma::CanonLog3;
    default:
        return Gamma::CanonLog2;
    }
}

// An unknown code counts as Cinema Gamut, the camera's own colour space.
ColorSpace AsShotColorSpace(uint8_t code) {
    switch (code) {
    case 0:
        return ColorSpace::Rec709;
    case 1:
        return ColorSpace::Rec2020;
    case 2:
        return ColorSpace::DCIP3;
    default:
        return ColorSpace::CinemaGamut;
    }
}

// H.273; the codes above 1000 are the host's own.
constexpr int32_t kUnspecified = 2, kBT709 = 1;

// Values outside the enumeration can arrive in a host's bytes; they pass the switch by and end as
// unspecified.
int32_t PrimariesOf(ColorSpace colorSpace) {
    switch (colorSpace) {
    case ColorSpace::CinemaGamut:
        return 1030;
    case ColorSpace::Rec2020:
        return 9;
    case ColorSpace::DCIP3:
        return 11;
    case ColorSpace::Rec709:
        return kBT709;
    }
    return kUnspecified;
}

// WideDR and DCI have no code of their own here and go out as BT.709. Both PQ gammas share 16.
int32_t TransferOf(Gamma gamma) {
    switch (gamma) {
    case Gamma::BT709:
    case Gamma::WideDR:
    case Gamma::DCI:
        return kBT709;
    case Gamma::CanonLog2:
        return 1020;
    case Gamma::CanonLog3:
        return 1021;
    case Gamma::ST2084:
    case Gamma::BT2100PQ:
        return 16;
    }
    return kUnspecified;
}

int32_t BitsOf(const quonmediatypes::PixelFormat& format) {
    // Indexed by the format's depth, so the order must stay that of its enumeration. Zero stands
    // for no known number of bits.
    constexpr int32_t kBits[] = {8, 10, 16, 16, 24, 32, 0, 0};
    return format.IsDescribed() ? kBits[size_t(format.Depth())] : 0;
}

} // namespace

// Writes only the as-shot fields, and only once all checks have passed, so a false answer leaves
// the settings as they were.
bool GetCanonAsShotSettings(const uint8_t* clipMetadata1, uint64_t size1,
                            const uint8_t* clipMetadata2, uint64_t size2,
                            const uint8_t* frameMetadata, uint64_t frameSize, Prefs& settings) {
    const auto pack = HeaderPack::Make({clipMetadata1, size1}, {clipMetadata2, size2},
                                       {frameMetadata, frameSize});
    constexpr uint16_t kDaylight = 5600, kUnknown = 65535;
    uint16_t temperature = kDaylight;
    // The pack is tested first because the later conditions read from it. A temperature of 0 is
    // refused, while 65535 is accepted and becomes 5600 below; 3200 would stay 3200. The last
    // condition guards the reads of single bytes.
    if (!pack || !pack->IsCinemaRawLight() ||
        !pack->Read(CRM_INFO_COLOR_TEMPERATURE, temperature) || temperature == 0 ||
        frameSize <= kColorSpaceByte)
        return false;
    uint32_t info60007 = 200;
    pack->Read(CRM_INFO_60007, info60007); // stays where the camera doesn't say

    settings.asShotInfo60007 = int32_t(info60007);
    settings.asShotColorTemperature = temperature == kUnknown ? kDaylight : temperature;
    settings.asShotAdjustment = AsShotAdjustment(frameMetadata[kAdjustmentByte]);
    settings.asShotColorSpace = AsShotColorSpace(frameMetadata[kColorSpaceByte]);
    settings.asShotGamma = AsShotGamma(frameMetadata[kGammaByte]);
    return true;
}

// The array is static, so the pointer stays valid and callers have nothing to free.
const uint8_t* GetCanonMetadataBoxUuid() {
    static constexpr uint8_t kUuid[16] = {0x85, 0xC0, 0xB6, 0x87, 0x82, 0x0F, 0x11, 0xE0,
                                          0x81, 0x11, 0xF4, 0xCE, 0x46, 0x2B, 0x6A, 0x48};
    return kUuid;
}

// Without settings the answer still tells depth, range and RGB from the pixel format, and leaves
// primaries and transfer unspecified.
krSEIColorCodesRec GetSEIColorCodesFromOpaqueData(const void* settings,
                                                  quonmediatypes::PixelFormat format) {
    krSEIColorCodesRec codes{.primaries = kUnspecified,
                             .transfer = kUnspecified,
                             .matrix = 0, // RGB
                             .bitDepth = BitsOf(format),
                             .fullRange = !format.IsVideoRange(),
                             .rgb = !format.IsYCbCr(),
                             .reserved = 1};
    if (!settings)
        return codes;
    Prefs prefs;
    // Copied because an opaque pointer needn't be aligned for Prefs. It must lead to at least
    // sizeof(Prefs) bytes.
    std::memcpy(&prefs, settings, sizeof(prefs));
    // The camera's own display curves go with BT.709's colours.
    const bool isForDisplay = prefs.gamma == Gamma::WideDR || prefs.gamma == Gamma::DCI;
    codes.primaries = isForDisplay ? kBT709 : PrimariesOf(prefs.colorSpace);
    codes.transfer = TransferOf(prefs.gamma);
    // Becomes 0 for BT2100PQ alone. ST2084 keeps 1, although its transfer code is the same.
    codes.reserved = prefs.gamma != Gamma::BT2100PQ;
    return codes;
}

} // namespace Wendrix
