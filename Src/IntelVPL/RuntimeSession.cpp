/*
 * Opens a session on the Intel driver's runtime by way of libvpl's dispatcher. Load makes the
 * loader and describes the wanted implementation and device as filters; Open then creates a
 * session from what fits, so an absent runtime shows only there. Loader and session are owned
 * here, and the session has to go first.
 */
#include "IntelVPL/RuntimeSession.h"

#include "Framework/Trace.h"

#include <utility>
#include <vector>

namespace Wendrix::IntelVPL {

using Framework::TraceIn;

namespace {

constexpr int kFailure = 5;

mfxVariant Number(mfxU32 value) {
    mfxVariant variant{};
    variant.Type = MFX_VARIANT_TYPE_U32;
    variant.Data.U32 = value;
    return variant;
}

mfxVariant Pointer(void* value) {
    mfxVariant variant{};
    variant.Type = MFX_VARIANT_TYPE_PTR;
    variant.Data.Ptr = value;
    return variant;
}

} // namespace

mfxStatus RuntimeSession::Load(uint32_t threads, IntelD3D11Context* device) {
    mLoader.reset(MFXLoad());
    if (!mLoader) {
        TraceIn(mCategory, kFailure, "MFXLoad() failed");
        return MFX_ERR_UNSUPPORTED;
    }
    // The first four together make the dispatcher open the driver's own runtime, and nothing else
    // that lies about.
    char name[] = "mfx-gen";
    // The variants hold bare addresses, so name has to live until the loop below has handed them
    // on.
    std::vector<std::pair<const char*, mfxVariant>> filters{
        {"mfxImplDescription.Impl", Number(MFX_IMPL_TYPE_HARDWARE)},
        {"mfxImplDescription.ImplName", Pointer(name)},
        {"mfxImplDescription.VendorID", Number(0x8086)},
        {"mfxImplDescription.AccelerationMode", Number(MFX_ACCEL_MODE_VIA_D3D11)},
        {"NumThread", Number(threads)},
        {"mfxImplDescription.ApiVersion.Version", Number(0x00010001)}, // 1.1
    };
    // The dispatcher gets the device's handle along with its type, so that the session works on
    // the same device as the surfaces.
    if (device) {
        mfxHandleType type = MFX_HANDLE_D3D11_DEVICE;
        mfxHDL handle = nullptr;
        if (device->GetDeviceHandleAndType(type, handle) != MFX_ERR_NONE) {
            TraceIn(mCategory, kFailure, "The Direct3D device has no handle");
            return MFX_ERR_UNSUPPORTED;
        }
        filters.emplace_back("mfxHandleType", Number(type));
        filters.emplace_back("mfxHDL", Pointer(handle));
    }
    const mfxConfig config = MFXCreateConfig(mLoader.get());
    for (const auto& [property, value] : filters) {
        const mfxStatus status =
            MFXSetConfigFilterProperty(config, reinterpret_cast<const mfxU8*>(property), value);
        // The loader stays after a failure here, and IsLoaded is then true. Only the returned
        // status tells whether the filters are complete.
        if (status != MFX_ERR_NONE) {
            TraceIn(mCategory, kFailure,
                    "MFXSetConfigFilterProperty failed, status = ", int32_t(status));
            return status;
        }
    }
    return MFX_ERR_NONE;
}

mfxStatus RuntimeSession::Open() {
    mfxSession session = nullptr;
    // Index 0 takes the first implementation that passes the filters.
    const mfxStatus status = MFXCreateSession(mLoader.get(), 0, &session);
    mSession.reset(session); // a failure may leave one, too
    if (status != MFX_ERR_NONE) {
        TraceIn(mCategory, kFailure, "MFXCreateSession failed, status = ", int32_t(status));
        // The dispatcher's own status goes only into the trace; callers see one code for every
        // failure.
        return MFX_ERR_UNSUPPORTED;
    }
    TraceIn(mCategory, 6, "Loaded Intel VPL.");
    return MFX_ERR_NONE;
}

void RuntimeSession::Close() {
    // The session came from the loader and must end before it. The destructor keeps the same
    // order, because mSession is declared after mLoader.
    mSession.reset();
    mLoader.reset();
}

} // namespace Wendrix::IntelVPL
