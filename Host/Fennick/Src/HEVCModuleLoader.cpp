/*
 * Forwards calls to an encoder module loaded at run time. The constructor loads the module and
 * looks up its entries, keeping either the whole table or none of it; after that nothing in the
 * loader changes. The methods then pass their arguments on as they are, or answer for themselves
 * when the table is empty. An encoder's code lives in the module, so it must be freed before the
 * loader goes.
 */
#include "Fennick/HEVCModuleLoader.h"

namespace Fennick {

namespace {

constexpr int32_t kNotInstalled = -1;

// Serves only the entries that return int32_t; hevcOutVideoNew and hevcOutVideoFree make their own
// null check, as one returns a pointer and the other nothing.
template<typename Function, typename... Arguments>
int32_t Call(Function* function, Arguments... arguments) {
    return function ? function(arguments...) : kNotInstalled;
}

} // namespace

// The module is loaded in the initialiser list, so it is there to be searched when the body runs.
HEVCModuleLoader::HEVCModuleLoader() : mModule(kHEVCEncoderModule) {
    // The search stops at the first missing entry and leaves the rest of this unset, so it is
    // copied only when all eight are found; otherwise mFunctions keeps its nulls.
    HEVCModuleFunctions found;
    const auto find = [&](const char* name, auto& function) {
        return quoncore::utility::FindEntry(mModule.GetModuleRef(), name, function);
    };
    if (find("hevcOutVideoDefaults", found.hevcOutVideoDefaults) &&
        find("hevcOutVideoPerformance", found.hevcOutVideoPerformance) &&
        find("hevcOutVideoChkSettings", found.hevcOutVideoChkSettings) &&
        find("hevcOutVideoNew", found.hevcOutVideoNew) &&
        find("hevcOutVideoInit", found.hevcOutVideoInit) &&
        find("hevcOutVideoPutFrame", found.hevcOutVideoPutFrame) &&
        find("hevcOutVideoDone", found.hevcOutVideoDone) &&
        find("hevcOutVideoFree", found.hevcOutVideoFree))
        mFunctions = found;
}

int32_t HEVCModuleLoader::hevcOutVideoDefaults(const mc_callbacks* callbacks,
                                               hevc_v_settings* settings, int32_t preset,
                                               uint32_t reserved) const {
    return Call(mFunctions.hevcOutVideoDefaults, callbacks, settings, preset, reserved);
}

int32_t HEVCModuleLoader::hevcOutVideoPerformance(const mc_callbacks* callbacks,
                                                  hevc_v_settings* settings, uint32_t reserved0,
                                                  int32_t quality, uint32_t reserved1) const {
    return Call(mFunctions.hevcOutVideoPerformance, callbacks, settings, reserved0, quality,
                reserved1);
}

int32_t HEVCModuleLoader::hevcOutVideoChkSettings(const mc_callbacks* callbacks,
                                                  hevc_v_settings* settings,
                                                  uint32_t reserved) const {
    return Call(mFunctions.hevcOutVideoChkSettings, callbacks, settings, reserved);
}

// Without the module callers get null here, and so have no encoder to pass to the other methods.
hevcenc_instance* HEVCModuleLoader::hevcOutVideoNew(const mc_callbacks* callbacks,
                                                    const hevc_v_settings* settings,
                                                    uint32_t reserved0, int32_t reserved1,
                                                    uint32_t reserved2, uint32_t reserved3) const {
    return mFunctions.hevcOutVideoNew ? mFunctions.hevcOutVideoNew(callbacks, settings, reserved0,
                                                                   reserved1, reserved2, reserved3)
                                      : nullptr;
}

int32_t HEVCModuleLoader::hevcOutVideoInit(hevcenc_instance* encoder, bufstream* output,
                                           const mc_option* options) const {
    return Call(mFunctions.hevcOutVideoInit, encoder, output, options);
}

int32_t HEVCModuleLoader::hevcOutVideoPutFrame(hevcenc_instance* encoder, const void* pixels,
                                               int32_t rowBytes, int32_t width, int32_t height,
                                               uint32_t format, uint32_t reserved) const {
    return Call(mFunctions.hevcOutVideoPutFrame, encoder, pixels, rowBytes, width, height, format,
                reserved);
}

int32_t HEVCModuleLoader::hevcOutVideoDone(hevcenc_instance* encoder, int32_t abort) const {
    return Call(mFunctions.hevcOutVideoDone, encoder, abort);
}

// Does nothing without the module, so cleanup needs no check of its own for that case. With the
// module, a null encoder is passed on to it like any other.
void HEVCModuleLoader::hevcOutVideoFree(hevcenc_instance* encoder) const {
    if (mFunctions.hevcOutVideoFree)
        mFunctions.hevcOutVideoFree(encoder);
}

} // namespace Fennick
