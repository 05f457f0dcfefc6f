// What a host tells the decompressor of Canon Cinema RAW Light, and what it can ask about a clip.
#pragma once

#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>
#include <quoncore/allocator.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace Wendrix {

// The colour spaces and curves that a clip can be developed in. RawSDMUtility.h has their names.
namespace CanonRawSettings {

enum class ColorSpace : int32_t { CinemaGamut = 1, Rec2020 = 2, DCIP3 = 3, Rec709 = 4 };

enum class Gamma : int32_t {
    BT709 = 2,
    WideDR = 3,
    DCI = 4,
    CanonLog2 = 5,
    CanonLog3 = 6,
    ST2084 = 0x20001,
    BT2100PQ = 0x20002,
};

// PerFrameSettings::data of a Canon RAW decompressor. Without it, or with another size or version,
// frames come in Rec. 709 with Canon Log 2, for light of 5600 K.
struct Prefs {
    static constexpr int32_t kVersion = 2;

    int32_t version = kVersion;
    uint32_t colorTemperature = 5600; // kelvin
    float adjustment1 = 0;            // from green to magenta, -10 to 10
    float adjustment2 = 0;
    ColorSpace colorSpace = ColorSpace::CinemaGamut;
    Gamma gamma = Gamma::CanonLog2;

    // As the camera was set; GetCanonAsShotSettings writes these.
    int32_t asShotInfo60007 = 0; // the SDK's item of this number
    uint32_t asShotColorTemperature = 0;
    float asShotAdjustment = 0;
    ColorSpace asShotColorSpace{};
    Gamma asShotGamma{};
};
static_assert(sizeof(Prefs) == 44);

} // namespace CanonRawSettings

// What SetSharedContext of a Canon RAW decompressor gets, as the bytes of a RecycledMemory: where
// the clip's two metadata buffers are. The decompressor shares them from then on. Each frame's own
// metadata travel as PerFrameSettings::metadata.
struct CanonRawClipMetadata {
    const std::shared_ptr<quoncore::allocator::RecycledMemory>* first = nullptr;
    const std::shared_ptr<quoncore::allocator::RecycledMemory>* second = nullptr;
};

// Reads how the camera was set from the clip's two metadata buffers and a frame's. False, and the
// settings stay as they were, when these aren't a Canon clip's.
WENDRIX_API bool GetCanonAsShotSettings(const uint8_t* clipMetadata1, uint64_t size1,
                                        const uint8_t* clipMetadata2, uint64_t size2,
                                        const uint8_t* frameMetadata, uint64_t frameSize,
                                        CanonRawSettings::Prefs& settings);

// 16 bytes that mark the box of an MP4 file with Canon's metadata.
WENDRIX_API const uint8_t* GetCanonMetadataBoxUuid();

// How a stream tells the colours of frames that were developed with these CanonRawSettings::Prefs
// into this format: H.273 codes, and 1030 for Cinema Gamut, 1020 for Canon Log 2, 1021 for Canon
// Log 3; 2 for codes without a meaning and without settings.
WENDRIX_API krSEIColorCodesRec GetSEIColorCodesFromOpaqueData(const void* settings,
                                                              quonmediatypes::PixelFormat format);

} // namespace Wendrix
