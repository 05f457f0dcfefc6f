/*
 * Keeps the declared features and the user's choices in two maps under one mutex. A BetaFeature
 * adds its declaration when constructed and removes it when destroyed, while SetFeatureEnabled
 * writes only the choice. A lookup needs the declaration first and then prefers the choice to the
 * default, so a choice outlives the library and applies again once the key is declared anew.
 */
#include "quonappsupport/feature.h"

#include "quoncore/config.h"
#include "quoncore/neverdestroyed.h"

#include <map>
#include <mutex>

namespace quonappsupport::feature {

namespace {

struct Declaration {
    FeatureStage stage;
    std::string title;
    std::string description;
    std::string tracker;
    VisibilityInAllClientApps visibility;
    EnablementChanges changes;
    DefaultEnablement defaultEnablement;
};

struct Features {
    std::mutex mutex;
    // std::less<> lets find() take a string_view without building a string.
    std::map<std::string, Declaration, std::less<>> declared;
    std::map<std::string, bool, std::less<>> chosen; // may come before the library that declares it

    static Features& Instance() {
        // Static BetaFeature objects come here from their destructors at exit too, so the registry
        // has to outlive them.
        static quoncore::NeverDestroyed<Features> features;
        return *features;
    }

    // Call with the mutex held. It isn't recursive, so locking here would hang the callers, which
    // already own it.
    bool IsEnabled(std::string_view key) const {
        const auto feature = declared.find(key);
        if (feature == declared.end())
            return false;
        const auto choice = chosen.find(key);
        return choice == chosen.end()
                   ? feature->second.defaultEnablement == DefaultEnablement::Enabled
                   : choice->second;
    }
};

} // namespace

BetaFeature::BetaFeature(std::string key, FeatureStage stage, std::string title,
                         std::string description, std::string tracker,
                         VisibilityInAllClientApps visibility, EnablementChanges changes,
                         DefaultEnablement defaultEnablement)
    : mKey(std::move(key)) {
    Features& features = Features::Instance();
    const std::scoped_lock lock(features.mutex);
    // Uses mKey because key has been moved from. A key declared again takes the newer declaration.
    features.declared.insert_or_assign(mKey, Declaration{stage, std::move(title),
                                                         std::move(description), std::move(tracker),
                                                         visibility, changes, defaultEnablement});
}

BetaFeature::~BetaFeature() {
    Features& features = Features::Instance();
    const std::scoped_lock lock(features.mutex);
    features.declared.erase(mKey);
}

bool IsFeatureEnabled(std::string_view key) {
    Features& features = Features::Instance();
    const std::scoped_lock lock(features.mutex);
    return features.IsEnabled(key);
}

void SetFeatureEnabled(std::string_view key, bool enabled) {
    Features& features = Features::Instance();
    const std::scoped_lock lock(features.mutex);
    features.chosen.insert_or_assign(std::string(key), enabled);
}

std::vector<FeatureInfo> ListFeatures() {
    const auto& localizer = quoncore::config::Localizer::Get();
    Features& features = Features::Instance();
    const std::scoped_lock lock(features.mutex);
    std::vector<FeatureInfo> list;
    // The map's order makes the list sorted by key. The texts are copied, so the result stays
    // valid after a library withdraws its feature.
    for (const auto& [key, feature] : features.declared)
        list.push_back({key, feature.stage, localizer.GetString(feature.title),
                        localizer.GetString(feature.description), feature.tracker,
                        feature.visibility, feature.changes, features.IsEnabled(key)});
    return list;
}

} // namespace quonappsupport::feature
