#include "TextureImages.h"

#include "Entry.h"
#include "Platform.h"

#include <Direct3D11/Machine.h>
#include <quoncore/neverdestroyed.h>

#include <map>
#include <mutex>
#include <span>
#include <string_view>

namespace OpenCLSharing {

namespace {

// As the extension numbers them.
constexpr cl_int kInvalidResource = -1007;
constexpr cl_int kAlreadyAcquired = -1008;
constexpr cl_int kNotAcquired = -1009;

struct SharedTexture {
    COM::Ref<ID3D11Texture2D> texture;
    bool isAcquired = false;
};

struct SharedTextures {
    std::mutex lock;
    std::map<cl_mem, SharedTexture> byImage;
};

SharedTextures& GetSharedTextures() {
    static quoncore::NeverDestroyed<SharedTextures> textures;
    return *textures;
}

void CL_CALLBACK ForgetTexture(cl_mem image, void*) {
    SharedTexture released; // after the lock: it may be the last reference
    SharedTextures& textures = GetSharedTextures();
    const std::lock_guard guard(textures.lock);
    const auto found = textures.byImage.find(image);
    released = std::move(found->second);
    textures.byImage.erase(found);
}

// A plane of a picture. Not every OpenCL has images of two channels, so that a chroma pair is one
// wide number; kernels take it apart.
struct Plane {
    cl_image_format format;
    uint32_t widthDivisor = 1;
    uint32_t heightDivisor = 1;
};

std::span<const Plane> PlanesOf(DXGI_FORMAT format) {
    static constexpr Plane kNV12[]{{{CL_R, CL_UNSIGNED_INT8}}, {{CL_R, CL_UNSIGNED_INT16}, 2, 2}};
    static constexpr Plane kP010[]{{{CL_R, CL_UNSIGNED_INT16}}, {{CL_R, CL_UNSIGNED_INT32}, 2, 2}};
    static constexpr Plane kY210[]{{{CL_RGBA, CL_UNSIGNED_INT16}, 2, 1}};
    switch (format) {
    case DXGI_FORMAT_NV12:
        return kNV12;
    case DXGI_FORMAT_P010:
    case DXGI_FORMAT_P016:
        return kP010;
    case DXGI_FORMAT_Y210:
    case DXGI_FORMAT_Y216:
        return kY210;
    default:
        return {};
    }
}

cl_mem CreateFromTexture(cl_context context, cl_mem_flags flags, ID3D11Texture2D* texture,
                         cl_uint subresource, cl_int* error) {
    const auto fail = [&](cl_int code) {
        if (error)
            *error = code;
        return nullptr;
    };
    if (!texture)
        return fail(kInvalidResource);
    D3D11_TEXTURE2D_DESC description{};
    texture->GetDesc(&description);
    const std::span planes = PlanesOf(description.Format);
    if (planes.empty())
        return fail(CL_INVALID_IMAGE_FORMAT_DESCRIPTOR);
    const auto picture = Direct3D::TextureMemory(texture, uint32_t(subresource / planes.size()));
    if (!picture.address)
        return fail(kInvalidResource);

    const size_t index = subresource % planes.size();
    const Plane& plane = planes[index];
    cl_image_desc image{};
    image.image_type = CL_MEM_OBJECT_IMAGE2D;
    image.image_width = (description.Width + plane.widthDivisor - 1) / plane.widthDivisor;
    image.image_height = (description.Height + plane.heightDivisor - 1) / plane.heightDivisor;
    image.image_row_pitch = picture.rowPitch;
    auto* const address =
        static_cast<std::byte*>(picture.address) + size_t(picture.rowPitch) * picture.rows * index;

    const cl_mem created =
        clCreateImage(context, flags | CL_MEM_USE_HOST_PTR, &plane.format, &image, address, error);
    if (!created)
        return nullptr;
    {
        SharedTextures& textures = GetSharedTextures();
        const std::lock_guard guard(textures.lock);
        textures.byImage[created].texture = COM::Ref<ID3D11Texture2D>::Share(texture);
    }
    clSetMemObjectDestructorCallback(created, ForgetTexture, nullptr);
    return created;
}

// All of the images change hands, or none.
cl_int HandOver(std::span<const cl_mem> images, bool toOpenCL) {
    SharedTextures& textures = GetSharedTextures();
    const std::lock_guard guard(textures.lock);
    for (const cl_mem image : images) {
        const auto found = textures.byImage.find(image);
        if (found == textures.byImage.end())
            return CL_INVALID_MEM_OBJECT;
        if (found->second.isAcquired == toOpenCL)
            return toOpenCL ? kAlreadyAcquired : kNotAcquired;
    }
    for (const cl_mem image : images)
        textures.byImage[image].isAcquired = toOpenCL;
    return CL_SUCCESS;
}

template<bool kToOpenCL>
cl_int EnqueueHandOver(cl_command_queue queue, cl_uint count, const cl_mem* images,
                       cl_uint waitCount, const cl_event* waitFor, cl_event* event) {
    if (count > 0 && !images)
        return CL_INVALID_VALUE;
    const cl_int result = HandOver({images, count}, kToOpenCL);
    if (result != CL_SUCCESS)
        return result;
    return clEnqueueMarkerWithWaitList(queue, waitCount, waitFor, event);
}

cl_int GetDevicesOfTexture(cl_platform_id platform, cl_uint, void* object, cl_uint, cl_uint count,
                           cl_device_id* devices, cl_uint* found) {
    if (!object)
        return CL_INVALID_VALUE;
    return GetDevices(platform, CL_DEVICE_TYPE_GPU, count, devices, found);
}

} // namespace

void* FindSharingEntry(std::string_view name) {
    using quoncore::utility::ModuleEntries;
    static quoncore::NeverDestroyed<const ModuleEntries> entries(ModuleEntries{
        Listed<"clGetDeviceIDsFromD3D11KHR", &GetDevicesOfTexture>(),
        Listed<"clCreateFromD3D11Texture2DKHR", &CreateFromTexture>(),
        Listed<"clEnqueueAcquireD3D11ObjectsKHR", &EnqueueHandOver<true>>(),
        Listed<"clEnqueueReleaseD3D11ObjectsKHR", &EnqueueHandOver<false>>(),
    });
    const auto found = entries->find(name);
    return found != entries->end() ? found->second : nullptr;
}

} // namespace OpenCLSharing
