#pragma once

#include "quonsystemcompatibilityreport/SCRVersionRule.h"

#include <memory>
#include <string>
#include <vector>

namespace quonsystemcompatibilityreport {

// Picks components of the machine by their kind, their whole name and their version.
struct QUON_API SCRRule {
    using Registry = quoncore::utility::OSComponentRegistry;
    using Components = std::vector<std::shared_ptr<const quoncore::utility::OSComponent>>;

    quoncore::utility::OSComponentType type;
    std::string namePattern; // a regular expression in ECMAScript's grammar
    SCRVersionRule version;

    // Throws std::regex_error when the pattern is none. Without a registry nothing matches.
    Components FindMatchingOSComponents(const std::shared_ptr<const Registry>& registry) const;
};

} // namespace quonsystemcompatibilityreport
