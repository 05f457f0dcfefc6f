// The machine's graphics adapters, and the formats of their memory. "dxgi.dll", found by name.
#pragma once

#include <COM/Unknown.h>

#include <cstddef>

// The numbers are those of Windows and cross the library's border, so they have to stay; the gaps
// are formats not listed here.
enum DXGI_FORMAT : uint32_t {
    DXGI_FORMAT_UNKNOWN = 0,
    DXGI_FORMAT_R10G10B10A2_UNORM = 24,
    DXGI_FORMAT_R16_UNORM = 56,
    DXGI_FORMAT_R16_UINT = 57,
    DXGI_FORMAT_B8G8R8A8_UNORM = 87,
    DXGI_FORMAT_AYUV = 100,
    DXGI_FORMAT_Y410 = 101,
    DXGI_FORMAT_Y416 = 102,
    DXGI_FORMAT_NV12 = 103,
    DXGI_FORMAT_P010 = 104,
    DXGI_FORMAT_P016 = 105,
    DXGI_FORMAT_420_OPAQUE = 106,
    DXGI_FORMAT_YUY2 = 107,
    DXGI_FORMAT_Y210 = 108,
    DXGI_FORMAT_Y216 = 109,
    DXGI_FORMAT_P8 = 113,
};

// The cast makes these negative, which is how an HRESULT tells failure: 0x887A0001 becomes
// -2005270527.
constexpr HRESULT DXGI_ERROR_INVALID_CALL = HRESULT(0x887A0001);
constexpr HRESULT DXGI_ERROR_NOT_FOUND = HRESULT(0x887A0002);
constexpr HRESULT DXGI_ERROR_UNSUPPORTED = HRESULT(0x887A0004);
constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = HRESULT(0x887A0005);
constexpr HRESULT DXGI_ERROR_WAS_STILL_DRAWING = HRESULT(0x887A000A);

// A Count of 1 with Quality 0 means no multisampling.
struct DXGI_SAMPLE_DESC {
    uint32_t Count;
    uint32_t Quality;

    friend bool operator==(const DXGI_SAMPLE_DESC&, const DXGI_SAMPLE_DESC&) = default;
};

struct DXGI_ADAPTER_DESC1 {
    // char16_t has the 16 bits of a Windows character, where wchar_t on Linux has 32. The closing
    // zero takes one of the 128 places, which leaves 127 for the name.
    char16_t Description[128];
    uint32_t VendorId;
    uint32_t DeviceId;
    size_t DedicatedVideoMemory;
};

struct IDXGIAdapter : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("DD4E6028-1072-4A24-9828-C17E47261562");
};

struct IDXGIAdapter1 : IDXGIAdapter {
    using Parent = IDXGIAdapter;
    static constexpr GUID kId = COM::ParseGuid("2B2730A1-686C-4B00-AF68-C5A17EC6D666");

    virtual HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) = 0;
};

struct IDXGIFactory1 : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("770AAE78-F26F-4DBA-A829-253C83D1B387");

    // DXGI_ERROR_NOT_FOUND past the last one.
    virtual HRESULT EnumAdapters1(uint32_t index, IDXGIAdapter1** adapter) = 0;
};

// Asked of a device through QueryInterface, it leads back to the adapter on which the device was
// made.
struct IDXGIDevice : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("54EC77FA-1377-44E6-8C32-88FD5F44C84C");

    virtual HRESULT GetAdapter(IDXGIAdapter** adapter) = 0;
};

struct IDXGIDevice1 : IDXGIDevice {
    using Parent = IDXGIDevice;
    static constexpr GUID kId = COM::ParseGuid("9823915F-28E9-4368-96E8-B7E75786A66C");
};

using PFN_CREATE_DXGI_FACTORY1 = HRESULT (*)(const GUID& id, void** factory);
