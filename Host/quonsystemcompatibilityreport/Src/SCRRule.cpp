/*
 * Narrows the registry's components of one kind to those whose whole name fits the pattern and
 * whose version passes the version rule.
 */
#include "quonsystemcompatibilityreport/SCRRule.h"

// GCC sees uninitialized members inside <regex> when it adds sanitizers.
#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif
#include <regex>

namespace quonsystemcompatibilityreport {

SCRRule::Components
SCRRule::FindMatchingOSComponents(const std::shared_ptr<const Registry>& registry) const {
    Components matching;
    if (!registry)
        return matching;
    // Compiled once for all components, and only after the null check, so a malformed pattern
    // throws only with a registry.
    const std::regex name(namePattern);
    for (const auto& component : registry->GetComponents(type))
        if (component && std::regex_match(component->name, name) &&
            version.Matches(component->version))
            matching.push_back(component);
    return matching;
}

} // namespace quonsystemcompatibilityreport
