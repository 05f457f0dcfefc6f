#include "Dispatcher.h"

#include <string>

namespace {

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

DispatchedSession OpenSession(ID3D11Device* device) {
    constexpr mfxU32 kVendor = 0x8086;
    constexpr mfxU32 kThreads = 8;
    constexpr mfxU32 kVersion = 0x00010001;
    static std::string name = "mfx-gen";
    const std::pair<const char*, mfxVariant> filters[] = {
        {"mfxImplDescription.Impl", Number(MFX_IMPL_TYPE_HARDWARE)},
        {"mfxImplDescription.ImplName", Pointer(name.data())},
        {"mfxImplDescription.VendorID", Number(kVendor)},
        {"mfxImplDescription.AccelerationMode", Number(MFX_ACCEL_MODE_VIA_D3D11)},
        {"NumThread", Number(kThreads)},
        {"mfxImplDescription.ApiVersion.Version", Number(kVersion)},
        {"mfxHandleType", Number(MFX_HANDLE_D3D11_DEVICE)},
        {"mfxHDL", Pointer(device)},
    };
    DispatchedSession result;
    result.loader.reset(MFXLoad());
    const mfxConfig config = MFXCreateConfig(result.loader.get());
    for (const auto& [property, value] : filters)
        if (result.status == MFX_ERR_NONE)
            result.status =
                MFXSetConfigFilterProperty(config, reinterpret_cast<const mfxU8*>(property), value);
    mfxSession session = nullptr;
    if (result.status == MFX_ERR_NONE)
        result.status = MFXCreateSession(result.loader.get(), 0, &session);
    result.session.reset(session);
    return result;
}
