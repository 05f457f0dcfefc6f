// Devices, and textures that decoders, encoders and compute programs share. "d3d11.dll", found by
// name.
//
// Textures live in host memory. As on a card, rows are longer than the picture needs, and only
// staging textures can be mapped.
#pragma once

#include "Direct3D11/DXGI.h"

// By Direct3D's rule UNKNOWN goes with an adapter given by the caller, HARDWARE with a null one.
enum D3D_DRIVER_TYPE : uint32_t { D3D_DRIVER_TYPE_UNKNOWN = 0, D3D_DRIVER_TYPE_HARDWARE = 1 };

// The top digit is the major version and the next the minor, so 0xB100 is 11.1 and levels can be
// compared as numbers.
enum D3D_FEATURE_LEVEL : uint32_t {
    D3D_FEATURE_LEVEL_10_0 = 0xA000,
    D3D_FEATURE_LEVEL_10_1 = 0xA100,
    D3D_FEATURE_LEVEL_11_0 = 0xB000,
    D3D_FEATURE_LEVEL_11_1 = 0xB100,
};

constexpr uint32_t D3D11_SDK_VERSION = 7;

enum D3D11_USAGE : uint32_t {
    D3D11_USAGE_DEFAULT = 0, // the card alone reads and writes
    D3D11_USAGE_STAGING = 3, // only copied, and mapped by the processor
};

// Single bits, to be combined: a texture that is decoded into and then read by shaders has 0x200 |
// 0x8, which is 0x208.
enum D3D11_BIND_FLAG : uint32_t {
    D3D11_BIND_SHADER_RESOURCE = 0x8,
    D3D11_BIND_RENDER_TARGET = 0x20,
    D3D11_BIND_DECODER = 0x200,
    D3D11_BIND_VIDEO_ENCODER = 0x400,
};

enum D3D11_CPU_ACCESS_FLAG : uint32_t {
    D3D11_CPU_ACCESS_WRITE = 0x10000,
    D3D11_CPU_ACCESS_READ = 0x20000,
};

enum D3D11_RESOURCE_MISC_FLAG : uint32_t { D3D11_RESOURCE_MISC_SHARED = 0x2 };

// READ_WRITE is READ | WRITE, so one bit test tells whether an access reads or writes.
enum D3D11_MAP : uint32_t { D3D11_MAP_READ = 1, D3D11_MAP_WRITE = 2, D3D11_MAP_READ_WRITE = 3 };
// Makes Map answer DXGI_ERROR_WAS_STILL_DRAWING where it would otherwise wait for the card.
enum D3D11_MAP_FLAG : uint32_t { D3D11_MAP_FLAG_DO_NOT_WAIT = 0x100000 };

// Eleven 32-bit values in a fixed order, 44 bytes. Callers that find the library by name rely on
// this layout, so fields can't be moved or added.
struct D3D11_TEXTURE2D_DESC {
    uint32_t Width;
    uint32_t Height;
    uint32_t MipLevels;
    uint32_t ArraySize;
    DXGI_FORMAT Format;
    DXGI_SAMPLE_DESC SampleDesc;
    D3D11_USAGE Usage;
    uint32_t BindFlags;
    uint32_t CPUAccessFlags;
    uint32_t MiscFlags;

    // Compares all the fields, and needs the operator of DXGI_SAMPLE_DESC for the nested one.
    friend bool operator==(const D3D11_TEXTURE2D_DESC&, const D3D11_TEXTURE2D_DESC&) = default;
};

struct D3D11_BUFFER_DESC {
    uint32_t ByteWidth;
    D3D11_USAGE Usage;
    uint32_t BindFlags;
    uint32_t CPUAccessFlags;
    uint32_t MiscFlags;
    uint32_t StructureByteStride;
};

// SysMemPitch is the distance in bytes between rows of the source; buffers have no rows and ignore
// it.
struct D3D11_SUBRESOURCE_DATA {
    const void* pSysMem;
    uint32_t SysMemPitch;
    uint32_t SysMemSlicePitch;
};

// Row y begins at pData + y * RowPitch, so with a pitch of 2048 row 10 is at 20480, however narrow
// the picture is. Copying by width alone would shear it.
struct D3D11_MAPPED_SUBRESOURCE {
    void* pData;
    uint32_t RowPitch;
    uint32_t DepthPitch;
};

// Right, bottom and back lie just outside the box. A 16 by 8 region at the origin of a texture
// runs from 0, 0, 0 to 16, 8, 1; with back at 0 it would be empty.
struct D3D11_BOX {
    uint32_t left, top, front;
    uint32_t right, bottom, back;
};

struct ID3D11Device;

// The order of the virtual methods is the binary interface in this and the following types, so a
// new one can't go between the old.
struct ID3D11DeviceChild : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("35169DCF-53AD-4E0D-920C-6F2619B6D705");

    // As usual in COM, the pointer handed out carries a reference that the caller releases.
    virtual void GetDevice(ID3D11Device** device) = 0;
};

struct ID3D11Resource : ID3D11DeviceChild {
    using Parent = ID3D11DeviceChild;
    static constexpr GUID kId = COM::ParseGuid("74458579-8142-4502-B6FE-D366779A370E");
};

struct ID3D11Buffer : ID3D11Resource {
    using Parent = ID3D11Resource;
    static constexpr GUID kId = COM::ParseGuid("2551A1F1-C184-4F3E-86D4-207BA0BD8414");

    virtual void GetDesc(D3D11_BUFFER_DESC* description) = 0;
};

struct ID3D11Texture2D : ID3D11Resource {
    using Parent = ID3D11Resource;
    static constexpr GUID kId = COM::ParseGuid("B214EFD7-B85D-4ACC-A199-4D268E8EEEAF");

    virtual void GetDesc(D3D11_TEXTURE2D_DESC* description) = 0;
};

// A subresource is one picture of an array. Two threads at once are an error unless the context is
// protected (ID3D10Multithread).
struct ID3D11DeviceContext : ID3D11DeviceChild {
    using Parent = ID3D11DeviceChild;
    static constexpr GUID kId = COM::ParseGuid("4370259C-0872-4A7B-9A58-9F6D370D2DEB");

    virtual HRESULT Map(ID3D11Resource* resource, uint32_t subresource, D3D11_MAP access,
                        uint32_t flags, D3D11_MAPPED_SUBRESOURCE* mapped) = 0;
    // Ends what Map began for the same subresource; the mapped pointer must not be used
    // afterwards.
    virtual void Unmap(ID3D11Resource* resource, uint32_t subresource) = 0;
    // Both of one format; a null box means the whole picture.
    virtual void CopySubresourceRegion(ID3D11Resource* to, uint32_t toSubresource, uint32_t toX,
                                       uint32_t toY, uint32_t toZ, ID3D11Resource* from,
                                       uint32_t fromSubresource, const D3D11_BOX* box) = 0;
    // Copies all subresources, so both must agree in size, format and array length.
    virtual void CopyResource(ID3D11Resource* to, ID3D11Resource* from) = 0;
};

struct ID3D11Device : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("F1FFC8F3-B584-46AC-BE93-16D48414A81E");

    virtual HRESULT CreateBuffer(const D3D11_BUFFER_DESC* description,
                                 const D3D11_SUBRESOURCE_DATA* data, ID3D11Buffer** buffer) = 0;
    // Null data leaves the contents undefined; otherwise there is one entry for each subresource.
    virtual HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* description,
                                    const D3D11_SUBRESOURCE_DATA* data,
                                    ID3D11Texture2D** texture) = 0;
    // A device has a single immediate context, so repeated calls give the same one, each time with
    // a reference to release.
    virtual void GetImmediateContext(ID3D11DeviceContext** context) = 0;
};

// Their presence tells that a device can decode and encode.
struct ID3D11VideoDevice : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("5D12C9EF-40FE-4FCA-A34D-6E4F7A7F5975");
};
struct ID3D11VideoContext : ID3D11DeviceChild {
    using Parent = ID3D11DeviceChild;
    static constexpr GUID kId = COM::ParseGuid("4514110A-F86E-4BE9-929E-375DDBB30792");
};

struct ID3D10Multithread : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("9B7E4E00-342C-4106-A19F-4F2704F689F0");

    // Holds the lock across several calls, so that no other thread comes between a Map and its
    // Unmap. Each Enter needs a Leave.
    virtual void Enter() = 0;
    virtual void Leave() = 0;
    virtual int32_t SetMultithreadProtected(int32_t isProtected) = 0; // answers what it was
    virtual int32_t GetMultithreadProtected() = 0;
};

using PFN_D3D11_CREATE_DEVICE = HRESULT (*)(IDXGIAdapter* adapter, D3D_DRIVER_TYPE driverType,
                                            void* softwareModule, uint32_t flags,
                                            const D3D_FEATURE_LEVEL* levels, uint32_t levelCount,
                                            uint32_t sdkVersion, ID3D11Device** device,
                                            D3D_FEATURE_LEVEL* level,
                                            ID3D11DeviceContext** immediateContext);
