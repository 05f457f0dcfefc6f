// The library's own task scheduler as the record of functions that the decode options take.
#include "Threading/Workers.h"

#include <JexJPEG/Functions.h>

namespace JexJPEG {

namespace {

using JexThreading::Worker;

template<uint32_t Kind>
void* CreateWorkerOfKind(void*, void*) {
    return JexThreading::CreateWorker(Kind).release();
}

uint32_t Schedule(void* worker, const JexThreading::Task* task) {
    return static_cast<Worker*>(worker)->Schedule(*task);
}

uint64_t Wait(void* worker) {
    auto* waiting = static_cast<Worker*>(worker);
    waiting->Wait();
    return uint64_t(waiting->GetResult()) << 32;
}

void ReleaseWorker(void* worker) {
    delete static_cast<Worker*>(worker);
}

} // namespace

JexJPEGTaskScheduler* MakeTaskScheduler(JexJPEGTaskScheduler* out, uint32_t kind) {
    const auto doNothing = [] {};
    *out = {CreateWorkerOfKind<0>, Schedule, Wait, doNothing, doNothing, ReleaseWorker};
    switch (kind) {
    case 1:
    case 2:
    case 4:
        out->createWorker = CreateWorkerOfKind<1>;
        break;
    case 3:
        out->createWorker = CreateWorkerOfKind<3>;
        break;
    }
    return out;
}

} // namespace JexJPEG
