// A program's surfaces: how their pictures lie in memory, and who may touch them.
#pragma once

#include <FFmpegBridge/Picture.h>
#include <vpl/mfxvideo.h>

#include <optional>
#include <utility>

namespace VPLRuntime {

// Order Unknown for those that the runtime doesn't know.
FFmpegBridge::PictureFormat LayoutOf(mfxU32 fourCC);

// The whole surface, of its Width and Height: in the addresses that it names, else in the texture
// that the program's allocator knows by its memory id. Empty where the picture wouldn't fit.
std::optional<FFmpegBridge::PictureTarget> FindPicture(const mfxFrameSurface1& surface,
                                                       const mfxFrameAllocator& allocator);

// The part that `frames` says is to be seen.
FFmpegBridge::PictureTarget CropPicture(FFmpegBridge::PictureTarget picture,
                                        const mfxFrameInfo& frames);

// Fills the surface beyond a picture of this size as hardware does, with its last column and row:
// programs may count what the stream cuts off.
void RepeatEdges(const FFmpegBridge::PictureTarget& surface, int width, int height);

// The program sees that the surface is in use, and leaves it alone.
class SurfaceUse {
public:
    SurfaceUse() = default;
    explicit SurfaceUse(mfxFrameSurface1& surface);
    SurfaceUse(SurfaceUse&& other) noexcept : mSurface(std::exchange(other.mSurface, nullptr)) {}
    SurfaceUse& operator=(SurfaceUse&& other) noexcept {
        std::swap(mSurface, other.mSurface);
        return *this;
    }
    ~SurfaceUse() { End(); }

    void End();

private:
    mfxFrameSurface1* mSurface = nullptr;
};

bool IsInUse(mfxFrameSurface1& surface);

} // namespace VPLRuntime
