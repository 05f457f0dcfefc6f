#include "quoncore/config.h"
#include "quoncore/threads.h"
#include "Session/HostSession.h"

#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace {

bool Check(bool holds, const char* what) {
    if (!holds)
        std::fprintf(stderr, "Failed: %s\n", what);
    return holds;
}

bool WorkOnSeveralThreads(int (*countFrames)()) {
    constexpr int kFrames = 1000;
    const auto executor = quoncore::threads::CreateCPUBoundExecutor();
    for (int i = 0; i < kFrames; ++i)
        executor->CallAsync([countFrames] { countFrames(); });
    executor->Flush();
    // One frame came from the initialiser.
    return Check(countFrames() == kFrames + 2, "every frame counted once");
}

} // namespace

int main(int argc, char** argv) {
    if (!Check(argc == 3, "HostProcess <library> EndsSession|LeavesSession|ExitsInATask"))
        return 2;
    // A host that forgets to end its session never destroys it.
    static auto* const session = new Session::HostSession;
    void* const library = dlopen(argv[1], RTLD_NOW);
    if (!Check(library != nullptr, "library loaded"))
        return 1;
    quoncore::config::RunInitializers();
    const auto countFrames = reinterpret_cast<int (*)()>(dlsym(library, "CountFrames"));
    if (!Check(countFrames != nullptr, "entry found") || !WorkOnSeveralThreads(countFrames))
        return 1;
    if (std::string_view(argv[2]) == "EndsSession") {
        delete session;
        return Check(countFrames() == 1, "termination hook ran") ? 0 : 1;
    }
    if (std::string_view(argv[2]) == "ExitsInATask") {
        static const std::unique_ptr<Session::HostSession> endsWithTheProcess(session);
        quoncore::config::CreateHeavyInitTask("Exit", [] { std::exit(0); });
        for (;;)
            pause();
    }
    // Its threads are still at work when main returns.
    for (int i = 0; i < 10000; ++i)
        quoncore::threads::GetIOBoundExecutor()->CallAsync([countFrames] { countFrames(); });
    return 0;
}
