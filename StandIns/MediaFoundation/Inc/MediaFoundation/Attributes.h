// Values by key, which media types, samples and transforms carry, and the keys.
#pragma once

#include "MediaFoundation/Results.h"

#include <COM/Unknown.h>

// Getters fail, and leave the target as it was, for an absent key, a value of another type, and a
// blob of another size. Any thread may call.
struct IMFAttributes : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("B50493D0-0B66-45C7-9334-18A5E9D0EF94");

    virtual HRESULT GetUINT32(const GUID& key, uint32_t* value) = 0;
    virtual HRESULT GetUINT64(const GUID& key, uint64_t* value) = 0;
    virtual HRESULT GetGUID(const GUID& key, GUID* value) = 0;
    virtual HRESULT GetBlob(const GUID& key, uint8_t* value, uint32_t size) = 0;
    // With a reference for the caller.
    virtual HRESULT GetUnknown(const GUID& key, const GUID& interfaceId, void** value) = 0;

    virtual HRESULT SetUINT32(const GUID& key, uint32_t value) = 0;
    virtual HRESULT SetUINT64(const GUID& key, uint64_t value) = 0;
    virtual HRESULT SetGUID(const GUID& key, const GUID& value) = 0;
    virtual HRESULT SetBlob(const GUID& key, const uint8_t* value, uint32_t size) = 0;
    virtual HRESULT SetUnknown(const GUID& key, IUnknown* value) = 0;

    virtual HRESULT DeleteItem(const GUID& key) = 0; // an absent key is fine
    // What the target has besides stays there.
    virtual HRESULT CopyAllItems(IMFAttributes* target) = 0;
};

struct IMFMediaType : IMFAttributes {
    using Parent = IMFAttributes;
    static constexpr GUID kId = COM::ParseGuid("82788BA2-40C1-4B28-B507-385058A50D5F");
};

// --- Of media types ----------------------------------------------------------------------------

constexpr GUID MF_MT_MAJOR_TYPE = COM::ParseGuid("C68F303C-375A-4FF4-BF8F-6EAE5A0D66A1");
constexpr GUID MF_MT_SUBTYPE = COM::ParseGuid("A16524CF-2829-441C-BA92-D9BA28F87016");
// 64 bits: the width in the high half, the height in the low one.
constexpr GUID MF_MT_FRAME_SIZE = COM::ParseGuid("A57FE372-AE9D-4C6B-A054-EC22E8386C22");
constexpr GUID MF_MT_PIXEL_ASPECT_RATIO = COM::ParseGuid("C6376A1E-8D0A-4027-BE45-6D9A0AD39BB6");
constexpr GUID MF_MT_VIDEO_NOMINAL_RANGE = COM::ParseGuid("266865A4-B25A-40DC-8FF2-2C5E25645C5E");
constexpr GUID MF_MT_VIDEO_NO_FRAME_ORDERING =
    COM::ParseGuid("3F5B106F-6BC2-4EE3-B7ED-8902C18F5351");
constexpr GUID MF_MT_MPEG2_PROFILE = COM::ParseGuid("AD76A80B-2D5C-4E0B-B375-64E520137036");
constexpr GUID MF_MT_MPEG2_LEVEL = COM::ParseGuid("96F66574-11C5-4015-8666-BFF516436DA7");

enum MFNominalRange : uint32_t { MFNominalRange_0_255 = 1, MFNominalRange_16_235 = 2 };

constexpr GUID MFMediaType_Video = COM::ParseGuid("73646976-0000-0010-8000-00AA00389B71");

namespace MediaFoundation {

// These follow from subtype and frame size. A transform refuses a type where they say something
// else.
constexpr GUID kAperture = // 64 bits, as the frame size
    COM::ParseGuid("883539DF-22ED-4EF4-999F-04371F92A926");
constexpr GUID kStride = // 32 bits: bytes of a luma row without padding
    COM::ParseGuid("F15E5B88-3FE1-4718-BFFC-A16AE4DEBAEB");
constexpr GUID kSampleSize = // 32 bits: bytes of all rows without padding
    COM::ParseGuid("18BD253E-D77F-4BD4-AB8F-AA187C8A5864");

// "NV12": the first character in the lowest byte.
consteval GUID FourCCSubtype(const char (&code)[5]) {
    GUID subtype = COM::ParseGuid("00000000-0000-0010-8000-00AA00389B71");
    for (int i = 0; i < 4; ++i)
        subtype.Data1 |= uint32_t(uint8_t(code[i])) << 8 * i;
    return subtype;
}

} // namespace MediaFoundation

constexpr GUID MFVideoFormat_H264 = MediaFoundation::FourCCSubtype("H264");
constexpr GUID MFVideoFormat_HEVC = MediaFoundation::FourCCSubtype("HEVC");
constexpr GUID MFVideoFormat_NV12 = MediaFoundation::FourCCSubtype("NV12");
constexpr GUID MFVideoFormat_P010 = MediaFoundation::FourCCSubtype("P010");
constexpr GUID MFVideoFormat_YUY2 = MediaFoundation::FourCCSubtype("YUY2");

// --- Of transforms -----------------------------------------------------------------------------

constexpr GUID MF_LOW_LATENCY = COM::ParseGuid("9C27891A-ED7A-40E1-88E8-B22727A024EE");
constexpr GUID MF_SA_D3D11_AWARE = COM::ParseGuid("206B4FC8-FCF9-4C51-AFE3-9764369E33A0");
constexpr GUID MF_XVP_DISABLE_FRC = COM::ParseGuid("2C0AFA19-7A97-4D5A-9EE8-16D4FC518D8C");
