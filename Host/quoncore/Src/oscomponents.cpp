#include "quoncore/oscomponents.h"

#include <mutex>

namespace quoncore::utility {

namespace {

struct Current {
    std::mutex mutex;
    std::shared_ptr<const OSComponentRegistry> registry;

    static Current& Instance() {
        static auto& current = *new Current;
        return current;
    }
};

} // namespace

std::shared_ptr<const OSComponentRegistry> OSComponentRegistry::Get(bool) {
    Current& current = Current::Instance();
    const std::scoped_lock lock(current.mutex);
    return current.registry;
}

void OSComponentRegistry::Set(std::shared_ptr<const OSComponentRegistry> registry) {
    Current& current = Current::Instance();
    const std::scoped_lock lock(current.mutex);
    current.registry.swap(registry);
}

std::vector<std::shared_ptr<const OSComponent>>
OSComponentRegistry::GetComponents(OSComponentType type) const {
    std::vector<std::shared_ptr<const OSComponent>> components;
    const auto [first, last] = mComponents.equal_range(type);
    for (auto entry = first; entry != last; ++entry)
        components.push_back(entry->second);
    return components;
}

void OSComponentRegistry::Add(OSComponentType type, std::shared_ptr<const OSComponent> component) {
    mComponents.emplace(type, std::move(component));
}

} // namespace quoncore::utility
