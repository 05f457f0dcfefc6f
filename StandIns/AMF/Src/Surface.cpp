/*
 * Holds pictures for the AMF interfaces and moves them into memory that hosts can read. A surface
 * starts with a picture in any layout, over its own or the caller's memory. Convert copies it into
 * a block from AllocateSurface when the requested memory type demands that, and DescribePlanes
 * must follow each change of the picture, because the planes handed to hosts repeat its pointers
 * and pitches.
 */
#include "Surface.h"

#include <FFmpegBridge/Planes.h>
#include <quoncore/allocator.h>

namespace AMFRuntime {

using namespace FFmpegBridge;

PictureFormat LayoutOf(AMFSurfaceFormat format) {
    switch (format) {
    case AMF_SURFACE_NV12:
        return kNV12;
    case AMF_SURFACE_YUV420P:
        return kI420;
    case AMF_SURFACE_P010:
        return kP010;
    default:
        return {};
    }
}

SurfaceMemory AllocateSurface(AMFSurfaceFormat format, int32_t width, int32_t height) {
    constexpr size_t kRowUnit = 256;
    const PictureFormat layout = LayoutOf(format);
    SurfaceMemory result;
    result.picture.format = layout;
    result.picture.width = width;
    result.picture.height = height;
    std::array<size_t, 4> offsets{};
    size_t size = 0;
    for (int i = 0; i < 3; ++i) {
        const PlaneSize plane = SizeOfPlane(layout, width, height, i);
        // Rounds up to the next multiple of 256 and never stays at the row's own length: 1920
        // bytes give 2048, and 2048 give 2304.
        const size_t pitch = (plane.rowBytes / kRowUnit + 1) * kRowUnit;
        offsets[size_t(i)] = size;
        // A plane without rows, such as NV12's third, gets step 0. The loop below then leaves its
        // pointer unset.
        result.picture.rowSteps[size_t(i)] = plane.rows ? ptrdiff_t(pitch) : 0;
        size += pitch * size_t(plane.rows);
    }
    if (size == 0)
        return {};
    const auto memory = quoncore::allocator::RecycledMemory::Create(size);
    if (!memory->Data())
        return {};
    result.memory = memory;
    for (size_t i = 0; i < 3; ++i)
        if (result.picture.rowSteps[i])
            result.picture.planes[i] = reinterpret_cast<uint8_t*>(memory->Data()) + offsets[i];
    return result;
}

Surface::Surface(AMFSurfaceFormat format, const PictureView& picture,
                 std::shared_ptr<const void> memory, std::shared_ptr<void> place)
    : mPlace(std::move(place)), mFormat(format), mPicture(picture), mMemory(std::move(memory)) {
    DescribePlanes();
}

// Lets the runtime's components get from an interface to the Surface itself. Like every successful
// query it adds a reference, which the receiver has to release.
AMFResult Surface::QueryInterface(const AMFGuid& id, void** object) {
    if (id != kId)
        return Object::QueryInterface(id, object);
    *object = this;
    Acquire();
    return AMF_OK;
}

AMFResult Surface::Convert(AMFMemoryType type) {
    const bool isReadable = mPicture.format == LayoutOf(mFormat);
    // Host memory needs the readable layout; other types need memory that the surface owns. A
    // caller's NV12 planes thus pass as host memory but are copied for other types, and a decoded
    // picture in the device's layout is the reverse.
    if (type == AMF_MEMORY_HOST ? isReadable : mMemory != nullptr)
        return AMF_OK;
    SurfaceMemory own = AllocateSurface(mFormat, mPicture.width, mPicture.height);
    // A failure up to here leaves the surface as it was.
    if (!own.memory || !CopyPlanes(mPicture, own.picture))
        return AMF_FAILED;
    // The new block knows only layout and size, so the interlacing has to be carried over.
    own.picture.isInterlaced = mPicture.isInterlaced;
    mPicture = own.picture;
    mMemory = std::move(own.memory);
    DescribePlanes();
    return AMF_OK;
}

// Only pictures in the surface's own layout have planes that others can read.
void Surface::DescribePlanes() {
    const PictureFormat layout = LayoutOf(mFormat);
    const bool isReadable = mPicture.format == layout;
    for (int i = 0; i < 3; ++i) {
        const PlaneSize size = SizeOfPlane(layout, mPicture.width, mPicture.height, i);
        Plane& plane = mPlanes[size_t(i)];
        // AMFPlane hands out a pointer to mutable data, hence the cast. Unreadable layouts show
        // null and pitch 0 until Convert to host memory.
        plane.native = isReadable ? const_cast<uint8_t*>(mPicture.planes[size_t(i)]) : nullptr;
        plane.pitch = isReadable ? int32_t(mPicture.rowSteps[size_t(i)]) : 0;
        // Chroma widths count samples, or pairs of them in NV12 and P010, and round up: 1919 gives
        // 960.
        plane.width = i == 0 ? mPicture.width : (mPicture.width + 1) / 2;
        plane.height = size.rows;
    }
}

size_t Surface::GetPlanesCount() {
    return LayoutOf(mFormat).order == SampleOrder::Planar ? 3 : 2;
}

AMFPlane* Surface::GetPlaneAt(size_t index) {
    return index < GetPlanesCount() ? &mPlanes[index] : nullptr;
}

} // namespace AMFRuntime
