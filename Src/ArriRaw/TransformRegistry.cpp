/*
 * Keeps one map for the process, from a platform and a transform to the function that makes an
 * instance. Register, Contains and Create each hold the same lock for their whole run, so a maker
 * can't be replaced by another thread while Create is calling it.
 */
#include "ArriRaw/TransformRegistry.h"

#include <quoncore/neverdestroyed.h>
#include <quoncore/threads.h>

#include <map>
#include <mutex>
#include <utility>

namespace Wendrix::ArriRaw::TransformRegistry {

using ArriImageSdk::Types::UUID;

namespace {

struct Registry {
    // Recursive, because Create holds it during a maker's call, and that maker may look up or
    // create another transform on the same thread.
    quoncore::threads::RecursiveMutex mutex;
    std::map<std::pair<UUID, UUID>, InstanceMaker> makers; // by platform and transform
};

Registry& GetRegistry() {
    // Never destroyed, so calls made while the process tears down its statics still find a live
    // map and mutex.
    static quoncore::NeverDestroyed<Registry> registry;
    return *registry;
}

} // namespace

void Register(const UUID& platform, const UUID& transform, InstanceMaker maker) {
    Registry& registry = GetRegistry();
    const std::scoped_lock lock(registry.mutex);
    registry.makers[{platform, transform}] = std::move(maker);
}

bool Contains(const UUID& platform, const UUID& transform) {
    Registry& registry = GetRegistry();
    const std::scoped_lock lock(registry.mutex);
    return registry.makers.contains({platform, transform});
}

InstancePointer
Create(const UUID& platform, const UUID& transform,
       const ArriImageSdk::SharedPtr<const ArriImageSdk::Metadata::IMetaElement>& metadata) {
    Registry& registry = GetRegistry();
    const std::scoped_lock lock(registry.mutex);
    const auto found = registry.makers.find({platform, transform});
    return found == registry.makers.end() ? InstancePointer() : found->second(metadata);
}

} // namespace Wendrix::ArriRaw::TransformRegistry
