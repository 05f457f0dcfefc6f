// Beta features: switches of the host that a library declares and a user turns on.
#pragma once

#include "quoncore/Export.h"

#include <string>
#include <string_view>
#include <vector>

namespace quonappsupport::feature {

enum class FeatureStage { Beta = 0, Released = 1 };
enum class VisibilityInAllClientApps { Hidden = 0, Visible = 1 };
enum class EnablementChanges { AfterRestart = 0, AtOnce = 1 };
enum class DefaultEnablement { Disabled = 0, Enabled = 1 };

// A static object of a library; it is listed while it lives. Title and description may be keys of
// the localiser.
class QUON_API BetaFeature {
public:
    BetaFeature(std::string key, FeatureStage stage, std::string title, std::string description,
                std::string tracker, VisibilityInAllClientApps visibility,
                EnablementChanges changes, DefaultEnablement defaultEnablement);
    ~BetaFeature();
    BetaFeature(const BetaFeature&) = delete;
    BetaFeature& operator=(const BetaFeature&) = delete;

private:
    std::string mKey;
};

// What SetFeatureEnabled said last, else the feature's default; false for a key that nobody
// declared.
QUON_API bool IsFeatureEnabled(std::string_view key);
QUON_API void SetFeatureEnabled(std::string_view key, bool enabled);

struct FeatureInfo {
    std::string key;
    FeatureStage stage;
    std::u16string title;
    std::u16string description;
    std::string tracker;
    VisibilityInAllClientApps visibility;
    EnablementChanges changes;
    bool enabled;
};
QUON_API std::vector<FeatureInfo> ListFeatures(); // by key

} // namespace quonappsupport::feature
