// Codecs that the host installs on demand.
#pragma once

#include "quoncore/config.h"

#include <cstdint>
#include <memory>
#include <utility>

namespace Fennick {

enum class InstallableCodecID : uint32_t { HEVCDecoder = 2 };

// Whether the codec is installed; settable by the host, true until then.
QUON_API bool DecoderInstallerEnabled(InstallableCodecID codec);
QUON_API void SetDecoderInstallerEnabled(InstallableCodecID codec, bool enabled);

namespace detail {

// Asked once: an initialiser that completes later changes nothing for this library.
inline bool InstallerStageIsComplete() {
    static const bool complete = [] {
        const auto flag = std::make_shared<bool>(false);
        quoncore::config::ExecuteOnInitializationCompleted("Fennick",
                                                           [weak = std::weak_ptr<bool>(flag)] {
                                                               if (const auto stillWaiting =
                                                                       weak.lock())
                                                                   *stillWaiting = true;
                                                           },
                                                           {});
        return *flag;
    }();
    return complete;
}

} // namespace detail

// Runs the function now, on the calling thread, when the initialiser "Fennick" has completed;
// otherwise never.
template<typename Function>
void WhenAvailable(Function&& function) {
    if (detail::InstallerStageIsComplete())
        std::forward<Function>(function)();
}

} // namespace Fennick
