// Drivers and other components that the host found on the machine.
#pragma once

#include "quoncore/Export.h"

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace quoncore::utility {

// The first differing field decides a comparison.
struct OSComponentVersion {
    uint32_t major = 0;
    uint32_t minor = 0;
    uint32_t build = 0;
    uint32_t revision = 0;

    friend auto operator<=>(const OSComponentVersion&, const OSComponentVersion&) = default;
};

enum class OSComponentType : uint32_t { DisplayDriver = 1 };

struct OSComponent {
    std::string name;
    OSComponentVersion version;
};

class QUON_API OSComponentRegistry {
public:
    // Empty until the host has set one. The flag asks a host that scans the machine to scan it
    // anew.
    static std::shared_ptr<const OSComponentRegistry> Get(bool rescan);
    static void Set(std::shared_ptr<const OSComponentRegistry> registry);

    // Entries may be null.
    std::vector<std::shared_ptr<const OSComponent>> GetComponents(OSComponentType type) const;
    void Add(OSComponentType type, std::shared_ptr<const OSComponent> component);
    void Remove(const std::shared_ptr<const OSComponent>& component);

private:
    std::multimap<OSComponentType, std::shared_ptr<const OSComponent>> mComponents;
};

// A component beside those that are registered, for as long as the object lives.
class QUON_API InstalledOSComponent {
public:
    InstalledOSComponent(OSComponentType type, OSComponent component);
    ~InstalledOSComponent();
    InstalledOSComponent(const InstalledOSComponent&) = delete;
    InstalledOSComponent& operator=(const InstalledOSComponent&) = delete;

private:
    std::shared_ptr<const OSComponent> mComponent;
};

} // namespace quoncore::utility
