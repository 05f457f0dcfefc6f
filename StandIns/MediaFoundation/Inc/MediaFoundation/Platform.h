// Starts, objects by class, the list of transforms, and what is made without any of them. Linked by
// the library, so that a platform's own can take its place.
#pragma once

#include "MediaFoundation/Transform.h"

constexpr uint32_t COINIT_MULTITHREADED = 0; // of the process: any thread may end it
namespace MediaFoundation {
constexpr uint32_t kSingleThreaded = 1; // the other mode of CoInitializeEx, of the thread alone
}

// S_FALSE when it runs already, which counts too; kOtherMode when the thread has chosen the other
// mode. Every success wants its CoUninitialize.
extern "C" MEDIA_FOUNDATION_API HRESULT CoInitializeEx(void* reserved, uint32_t mode);
extern "C" MEDIA_FOUNDATION_API void CoUninitialize();

constexpr uint32_t CLSCTX_INPROC_SERVER = 1;

extern "C" MEDIA_FOUNDATION_API HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer,
                                                         uint32_t context, const GUID& interfaceId,
                                                         void** object);
extern "C" MEDIA_FOUNDATION_API void CoTaskMemFree(void* memory);

constexpr uint32_t MF_VERSION = 0x20070;
constexpr uint32_t MFSTARTUP_LITE = 1;

// Counted. Without a start nothing below can be made; what exists lives on.
extern "C" MEDIA_FOUNDATION_API HRESULT MFStartup(uint32_t version, uint32_t flags);
extern "C" MEDIA_FOUNDATION_API HRESULT MFShutdown();

extern "C" MEDIA_FOUNDATION_API HRESULT MFCreateMediaType(IMFMediaType** type);
extern "C" MEDIA_FOUNDATION_API HRESULT MFCreateSample(IMFSample** sample);
extern "C" MEDIA_FOUNDATION_API HRESULT MFCreateMemoryBuffer(uint32_t size,
                                                             IMFMediaBuffer** buffer);

// Through it transforms reach the program's Direct3D device.
struct IMFDXGIDeviceManager : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("36DD042B-E0F2-442E-BA98-ACD7B37CC9AF");

    // Wants the token that came with the manager.
    virtual HRESULT ResetDevice(IUnknown* device, uint32_t token) = 0;
    virtual HRESULT GetDevice(const GUID& interfaceId, void** device) = 0;
};
extern "C" MEDIA_FOUNDATION_API HRESULT MFCreateDXGIDeviceManager(uint32_t* token,
                                                                  IMFDXGIDeviceManager** manager);

// --- The list of transforms --------------------------------------------------------------------

constexpr GUID MFT_CATEGORY_VIDEO_DECODER = COM::ParseGuid("D6C02D4B-6833-45B4-971A-05A4B04BAB91");
constexpr GUID CLSID_VideoProcessorMFT = COM::ParseGuid("88753B26-5B24-49BD-B2E7-0C445C78C982");

constexpr uint32_t MFT_ENUM_FLAG_ALL = 0x3F; // of every kind, in the order of their installation

namespace MediaFoundation {
struct TypeInfo {
    GUID majorType;
    GUID subtype;
};
} // namespace MediaFoundation

struct IMFActivate : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("A61725F9-88F9-41D5-A406-DC0BC458552D");

    virtual HRESULT ActivateObject(const GUID& interfaceId, void** object) = 0;
};

// Transforms of the category, for this input or, without one, for any. `flags` are all, `output` is
// null. The array wants CoTaskMemFree and each of its objects a release; it is null when there are
// none.
extern "C" MEDIA_FOUNDATION_API HRESULT MFTEnumEx(const GUID& category, uint32_t flags,
                                                  const MediaFoundation::TypeInfo* input,
                                                  const MediaFoundation::TypeInfo* output,
                                                  IMFActivate*** activates, uint32_t* count);
