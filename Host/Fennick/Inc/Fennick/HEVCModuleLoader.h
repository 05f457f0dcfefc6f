// The HEVC encoder, a module that the host installs on demand.
#pragma once

#include "quoncore/Export.h"
#include "quoncore/modules.h"

#include <cstdint>

class bufstream;
struct hevc_v_settings;
struct hevcenc_instance;
struct mc_callbacks;
struct mc_option;

namespace Fennick {

inline constexpr char16_t kHEVCEncoderModule[] = u"mc_enc_hevc.dll";

// The module's entries, each under its own name. What they do is the module's business.
struct HEVCModuleFunctions {
    int32_t (*hevcOutVideoDefaults)(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                    int32_t preset, uint32_t);
    int32_t (*hevcOutVideoPerformance)(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                       uint32_t, int32_t quality, uint32_t);
    int32_t (*hevcOutVideoChkSettings)(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                       uint32_t);
    hevcenc_instance* (*hevcOutVideoNew)(const mc_callbacks* callbacks,
                                         const hevc_v_settings* settings, uint32_t, int32_t,
                                         uint32_t, uint32_t);
    int32_t (*hevcOutVideoInit)(hevcenc_instance* encoder, bufstream* output,
                                const mc_option* options);
    int32_t (*hevcOutVideoPutFrame)(hevcenc_instance* encoder, const void* pixels, int32_t rowBytes,
                                    int32_t width, int32_t height, uint32_t format, uint32_t);
    int32_t (*hevcOutVideoDone)(hevcenc_instance* encoder, int32_t abort);
    void (*hevcOutVideoFree)(hevcenc_instance* encoder);
};

// Holds the module while it lives; an encoder must not outlive the loader that made it. Where the
// module isn't installed, or lacks an entry, hevcOutVideoNew answers null and the others -1.
class QUON_API HEVCModuleLoader {
public:
    HEVCModuleLoader();

    int32_t hevcOutVideoDefaults(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                 int32_t preset, uint32_t reserved) const;
    int32_t hevcOutVideoPerformance(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                    uint32_t reserved0, int32_t quality, uint32_t reserved1) const;
    int32_t hevcOutVideoChkSettings(const mc_callbacks* callbacks, hevc_v_settings* settings,
                                    uint32_t reserved) const;
    hevcenc_instance* hevcOutVideoNew(const mc_callbacks* callbacks,
                                      const hevc_v_settings* settings, uint32_t reserved0,
                                      int32_t reserved1, uint32_t reserved2,
                                      uint32_t reserved3) const;
    int32_t hevcOutVideoInit(hevcenc_instance* encoder, bufstream* output,
                             const mc_option* options) const;
    int32_t hevcOutVideoPutFrame(hevcenc_instance* encoder, const void* pixels, int32_t rowBytes,
                                 int32_t width, int32_t height, uint32_t format,
                                 uint32_t reserved) const;
    int32_t hevcOutVideoDone(hevcenc_instance* encoder, int32_t abort) const;
    void hevcOutVideoFree(hevcenc_instance* encoder) const;

private:
    quoncore::utility::ScModuleLoadUnload mModule;
    HEVCModuleFunctions mFunctions{}; // all null when one is missing
};

} // namespace Fennick
