#pragma once

#include "Object.h"

#include "AMF/Data.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Picture.h>

#include <array>
#include <memory>

namespace AMFRuntime {

FFmpegBridge::PictureFormat LayoutOf(AMFSurfaceFormat format); // unknown for unknown ones

// A picture in the format that the runtime was asked for. Decoded pictures lie in the device's own
// layout until they are converted to host memory.
class Surface final : public Object<AMFSurface, AMFData> {
public:
    // For the runtime's own components, to reach the picture.
    static constexpr AMFGuid kId{0x3a5c1e90, 0x7b42, 0x4d1f, {0x91, 0x0e, 0x5c, 0x2a, 0x44, 9}};

    // `memory` may be empty: then the planes are the caller's. `place` is held as long as the
    // surface lives.
    Surface(AMFSurfaceFormat format, const FFmpegBridge::PictureView& picture,
            std::shared_ptr<const void> memory, std::shared_ptr<void> place = {});

    void SetPts(int64_t stamp) override { mStamp = stamp; }
    int64_t GetPts() override { return mStamp; }
    AMFResult Convert(AMFMemoryType type) override;
    AMFResult QueryInterface(const AMFGuid& id, void** object) override;

    AMFSurfaceFormat GetFormat() override { return mFormat; }
    size_t GetPlanesCount() override;
    AMFPlane* GetPlaneAt(size_t index) override;

    // Valid while the surface lives and isn't converted.
    const FFmpegBridge::PictureView& Picture() const { return mPicture; }

private:
    class Plane final : public AMFPlane {
    public:
        void* GetNative() override { return native; }
        int32_t GetHPitch() override { return pitch; }
        int32_t GetWidth() override { return width; }
        int32_t GetHeight() override { return height; }

        void* native = nullptr;
        int32_t pitch = 0;
        int32_t width = 0;
        int32_t height = 0;
    };

    void DescribePlanes();

    Calls::Alive mAlive{"AMF surface"};
    const std::shared_ptr<void> mPlace;
    const AMFSurfaceFormat mFormat;
    FFmpegBridge::PictureView mPicture;
    std::shared_ptr<const void> mMemory;
    std::array<Plane, 3> mPlanes;
    int64_t mStamp = 0;
};

// New memory in the format's own layout, and rows that are longer than most hosts' ones. Empty for
// unknown formats and without memory.
struct SurfaceMemory {
    FFmpegBridge::PictureTarget picture;
    std::shared_ptr<const void> memory;
};
SurfaceMemory AllocateSurface(AMFSurfaceFormat format, int32_t width, int32_t height);

} // namespace AMFRuntime
