#include "quoncore/config.h"
#include "quoncore/debug.h"
#include "quoncore/threads.h"

#include <atomic>

namespace {

// Used by work on the host's threads and once more after main, as codecs do.
quoncore::threads::RecursiveMutex mutex("HostProcessLibrary");
std::atomic<int> frames{0};

struct LastWords {
    ~LastWords() {
        mutex.Lock(nullptr, 60000);
        QUON_TRACE(5, "HostProcess", "unloaded after " << frames << " frames");
        quoncore::threads::GetIOBoundExecutor()->CallAsync([] { ++frames; });
        mutex.Unlock();
    }
} lastWords;

const quoncore::config::InitializerRegistrar registrar(
    "HostProcessLibrary", 4, [] { ++frames; }, [] { frames = 0; }, {{"Fennick"}});

} // namespace

extern "C" QUON_API int CountFrames() {
    mutex.Lock(nullptr, 60000);
    const int count = ++frames;
    mutex.Unlock();
    return count;
}
