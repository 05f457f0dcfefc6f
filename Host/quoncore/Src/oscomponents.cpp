#include "quoncore/oscomponents.h"
#include "quoncore/neverdestroyed.h"

#include <mutex>

namespace quoncore::utility {

namespace {

struct Current {
    std::mutex mutex;
    std::shared_ptr<const OSComponentRegistry> registry;

    static Current& Instance() {
        static NeverDestroyed<Current> current;
        return *current;
    }

    // Others may hold the former registry, which stays as it is.
    template<typename Function>
    void Change(const Function& change) {
        const std::scoped_lock lock(mutex);
        const auto changed = registry ? std::make_shared<OSComponentRegistry>(*registry)
                                      : std::make_shared<OSComponentRegistry>();
        change(*changed);
        registry = changed;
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

void OSComponentRegistry::Remove(const std::shared_ptr<const OSComponent>& component) {
    std::erase_if(mComponents, [&](const auto& entry) { return entry.second == component; });
}

InstalledOSComponent::InstalledOSComponent(OSComponentType type, OSComponent component)
    : mComponent(std::make_shared<const OSComponent>(std::move(component))) {
    Current::Instance().Change([&](auto& registry) { registry.Add(type, mComponent); });
}

InstalledOSComponent::~InstalledOSComponent() {
    Current::Instance().Change([&](auto& registry) { registry.Remove(mComponent); });
}

} // namespace quoncore::utility
