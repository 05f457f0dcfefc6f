#include "Processors.h"

#include <quoncore/neverdestroyed.h>
#include <quoncore/utility.h>

namespace ArriImageSdk {

Processors::Processors() : mTeam(int32_t(quoncore::utility::CPUCount())) {}

std::shared_ptr<Processors> Processors::Share() {
    static std::mutex mutex;
    static quoncore::NeverDestroyed<std::weak_ptr<Processors>> last;
    const std::scoped_lock lock(mutex);
    std::shared_ptr<Processors> processors = last->lock();
    if (!processors)
        *last = processors = std::shared_ptr<Processors>(new Processors);
    return processors;
}

void Processors::Run(int32_t count, const RawCamera::WorkerTeam::Work& work) {
    const std::unique_lock lock(mMutex, std::try_to_lock);
    if (lock)
        return mTeam.Run(count, work);
    for (int32_t job = 0; job < count; ++job)
        work(job, 0);
}

} // namespace ArriImageSdk
