// What goes into transforms and comes out of them.
#pragma once

#include "MediaFoundation/Attributes.h"

struct IMFMediaBuffer : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("E62A014F-202F-4DA0-984E-BCA804B634A3");

    // The memory is the caller's until Unlock. Sizes may be null.
    virtual HRESULT Lock(uint8_t** data, uint32_t* maxLength, uint32_t* currentLength) = 0;
    virtual HRESULT Unlock() = 0;
    virtual HRESULT GetCurrentLength(uint32_t* length) = 0;
    virtual HRESULT SetCurrentLength(uint32_t length) = 0; // at most the largest
    virtual HRESULT GetMaxLength(uint32_t* length) = 0;
};

// Of buffers that hold rows.
struct IMF2DBuffer : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("5B0B4402-F3D9-4C38-ACEE-8DA326EFD321");

    virtual HRESULT LockRows(uint8_t** topRow, int32_t* pitch) = 0;
    virtual HRESULT UnlockRows() = 0;
    virtual HRESULT GetContiguousLength(uint32_t* length) = 0; // of all rows without padding
};

// Of buffers that lie in a texture.
struct IMFDXGIBuffer : IUnknown {
    using Parent = IUnknown;
    static constexpr GUID kId = COM::ParseGuid("C159A79A-7250-40F4-85FE-FF16BE1443F1");

    // The texture, for which the picture is finished at the first call: that takes as long as a
    // copy. It is the sample's, and free for the next picture once the sample is released.
    virtual HRESULT GetResource(const GUID& interfaceId, void** resource) = 0;
    virtual HRESULT GetSubresourceIndex(uint32_t* index) = 0; // the picture's place in an array
};

struct IMFSample : IMFAttributes {
    using Parent = IMFAttributes;
    static constexpr GUID kId = COM::ParseGuid("99E9435B-07F6-4BC3-89AF-B04D61BA9B45");

    virtual HRESULT GetTime(int64_t* time) = 0; // fails until somebody has set it
    virtual HRESULT SetTime(int64_t time) = 0;
    virtual HRESULT GetBufferCount(uint32_t* count) = 0;
    virtual HRESULT GetBufferByIndex(uint32_t index, IMFMediaBuffer** buffer) = 0;
    virtual HRESULT AddBuffer(IMFMediaBuffer* buffer) = 0;
    // One buffer with everything, which stays the sample's. Fails without any.
    virtual HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) = 0;
};
