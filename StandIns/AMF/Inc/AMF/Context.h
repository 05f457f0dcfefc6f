#pragma once

#include "AMF/Data.h"

namespace amf {

constexpr int32_t kDirectX11_1 = 111;

// The device with its memory. Components and data keep their context alive.
class AMF_API AMFContext : public AMFInterface {
public:
    // Null: the first device.
    virtual AMFResult InitDX11(void* device, int32_t leastVersion) = 0;
    virtual AMFResult InitDX9(void* device) = 0;
    virtual AMFResult Terminate() = 0;

    virtual AMFResult AllocBuffer(AMFMemoryType type, size_t size, AMFBuffer** buffer) = 0;

    // Both refer to the caller's memory, which has to stay until the object is released or
    // converted.
    virtual AMFResult CreateBufferFromHostNative(void* bytes, size_t size, AMFBuffer** buffer) = 0;
    // Planes lie one after the other; the first has `verticalPitch` rows.
    virtual AMFResult CreateSurfaceFromHostNative(AMFSurfaceFormat format, int32_t width,
                                                  int32_t height, int32_t horizontalPitch,
                                                  int32_t verticalPitch, void* pixels,
                                                  AMFSurface** surface) = 0;

protected:
    ~AMFContext() = default;
};

} // namespace amf
