#include "Fennick/Fennick.h"

#include "quoncore/neverdestroyed.h"

#include <mutex>
#include <set>

namespace Fennick {

namespace {

struct Disabled {
    std::mutex mutex;
    std::set<InstallableCodecID> codecs;

    static Disabled& Instance() {
        static quoncore::NeverDestroyed<Disabled> disabled;
        return *disabled;
    }
};

// Codecs that need the installer wait for this name. The installed ones are known at once.
const quoncore::config::InitializerRegistrar registrar("Fennick", 4, [] {});

} // namespace

bool DecoderInstallerEnabled(InstallableCodecID codec) {
    Disabled& disabled = Disabled::Instance();
    const std::scoped_lock lock(disabled.mutex);
    return !disabled.codecs.contains(codec);
}

void SetDecoderInstallerEnabled(InstallableCodecID codec, bool enabled) {
    Disabled& disabled = Disabled::Instance();
    const std::scoped_lock lock(disabled.mutex);
    if (enabled)
        disabled.codecs.erase(codec);
    else
        disabled.codecs.insert(codec);
}

} // namespace Fennick
