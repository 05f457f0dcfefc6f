// What goes into components and comes out: bytes and pictures.
#pragma once

#include "AMF/Interface.h"

#include <cstddef>

namespace amf {

enum AMFSurfaceFormat : int32_t {
    AMF_SURFACE_UNKNOWN = 0,
    AMF_SURFACE_NV12 = 1,
    AMF_SURFACE_YUV420P = 7, // planes Y, U, V
    AMF_SURFACE_P010 = 10,   // 10 bits at the high end of 16
};

enum AMFMemoryType : int32_t {
    AMF_MEMORY_UNKNOWN = 0,
    AMF_MEMORY_HOST = 1,
    AMF_MEMORY_DX9 = 2,
    AMF_MEMORY_DX11 = 3,
};

class AMF_API AMFData : public AMFInterface {
public:
    static constexpr AMFGuid kId{0x3a5c1e90, 0x7b42, 0x4d1f, {0x91, 0x0e, 0x5c, 0x2a, 0x44, 2}};

    // What comes out of a component has the stamp of what went in. 0 at first.
    virtual void SetPts(int64_t stamp) = 0;
    virtual int64_t GetPts() = 0;
    // Moves the content there. What referred to the caller's memory has its own afterwards, unless
    // it stays in host memory.
    virtual AMFResult Convert(AMFMemoryType type) = 0;

protected:
    ~AMFData() = default;
};

class AMF_API AMFBuffer : public AMFData {
public:
    static constexpr AMFGuid kId{
        0xb04b7248, 0xb6f0, 0x4321, {0xb6, 0x91, 0xba, 0xa4, 0x74, 0x0f, 0x9f, 0xcb}};

    virtual void* GetNative() = 0;
    virtual size_t GetSize() = 0;

protected:
    ~AMFBuffer() = default;
};

// Lives as long as its surface.
class AMF_API AMFPlane {
public:
    virtual void* GetNative() = 0;
    virtual int32_t GetHPitch() = 0; // bytes from row to row
    virtual int32_t GetWidth() = 0;  // visible pixels; those of two samples count once
    virtual int32_t GetHeight() = 0; // visible rows

protected:
    ~AMFPlane() = default;
};

class AMF_API AMFSurface : public AMFData {
public:
    static constexpr AMFGuid kId{0x3a5c1e90, 0x7b42, 0x4d1f, {0x91, 0x0e, 0x5c, 0x2a, 0x44, 3}};

    virtual AMFSurfaceFormat GetFormat() = 0;
    virtual size_t GetPlanesCount() = 0;
    virtual AMFPlane* GetPlaneAt(size_t index) = 0; // null behind the last one

protected:
    ~AMFSurface() = default;
};

} // namespace amf
