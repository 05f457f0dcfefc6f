// What programs, decoder and debayer tell each other about ProRes RAW frames.
//
// The layouts of both blobs and of the sensor data are this project's own: nothing is known of
// those that real transforms use. Programs treat them as opaque bytes.
#pragma once

#include "MediaFoundation/Attributes.h"

#include <array>

namespace MediaFoundation::ProResRaw {

constexpr GUID kDecoder = COM::ParseGuid("B6040083-CBD1-44F8-B6A7-D7D3F29E0DE6");
constexpr GUID kDebayer = COM::ParseGuid("1E898D0D-458B-469B-9722-755622954AF1");

constexpr GUID kAprh = FourCCSubtype("aprh");
constexpr GUID kAprn = FourCCSubtype("aprn");
constexpr GUID kBp16 = FourCCSubtype("bp16"); // a 16-bit sample a pixel, RGGB; full size only
constexpr GUID kBp64 = FourCCSubtype("bp64"); // four a pixel, R G G B; half the size, or less
constexpr GUID kDeveloped =                   // floats, B G R and one unused, the top row first
    COM::ParseGuid("1A9CFCDF-A713-4685-A8F1-EB5640837B8A");

// --- Of samples --------------------------------------------------------------------------------

constexpr GUID kFrameMetadata = COM::ParseGuid("8C29E30B-ACD0-43B4-A15E-6A6818EC574A");
constexpr GUID kProcessingOverride = COM::ParseGuid("7FA65029-3717-46F5-B616-0169DB3AA0AC");
constexpr GUID kColorPrimaries = // 32 bits: 0 is linear light of Rec. 709, 2 to 8 log spaces
    COM::ParseGuid("49EFE421-D896-4291-ACD1-5933ED85F7C5");

// Red, green and blue in this order; row after row, times the column R G B.
struct Development {
    std::array<float, 3> gains{};
    std::array<float, 9> toRec709{};

    friend bool operator==(const Development&, const Development&) = default;
};

constexpr uint32_t kMetadataVersion = 1;

struct FrameMetadata {
    uint32_t version = kMetadataVersion;
    uint16_t black = 0, white = 0; // of the samples, 16 bits
    Development asShot;
    float exposure = 0; // stops, in addition to the gains
};
static_assert(sizeof(FrameMetadata) == 60);

using ProcessingOverride = Development; // all zero: as shot
static_assert(sizeof(ProcessingOverride) == 48);

} // namespace MediaFoundation::ProResRaw
