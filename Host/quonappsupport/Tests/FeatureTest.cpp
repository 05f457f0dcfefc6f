/*
 * Follows feature keys through their life: chosen, declared, listed and withdrawn, with the inner
 * scope playing the part of a loaded library.
 */
#include "quonappsupport/feature.h"

#include <gtest/gtest.h>

namespace {

TEST(BetaFeature, IsSwitchedByKey) {
    using namespace quonappsupport::feature;
    SetFeatureEnabled("Test.Early", true); // before the library that declares it
    EXPECT_FALSE(IsFeatureEnabled("Test.Early"));
    {
        const BetaFeature early("Test.Early", FeatureStage::Beta, "$$$/Test/Early=Early",
                                "Plain text", "T-1", VisibilityInAllClientApps::Hidden,
                                EnablementChanges::AtOnce, DefaultEnablement::Disabled);
        const BetaFeature on("Test.On", FeatureStage::Beta, "On", "", "T-2",
                             VisibilityInAllClientApps::Visible, EnablementChanges::AtOnce,
                             DefaultEnablement::Enabled);
        // The choice made before the declaration beats the Disabled default.
        EXPECT_TRUE(IsFeatureEnabled("Test.Early"));
        EXPECT_TRUE(IsFeatureEnabled("Test.On"));
        SetFeatureEnabled("Test.On", false);
        const auto features = ListFeatures();
        ASSERT_EQ(features.size(), 2u);
        // "Test.Early" sorts before "Test.On", and its title is the default text after the '='.
        EXPECT_EQ(features[0].title, u"Early");
        EXPECT_TRUE(features[0].enabled);
        EXPECT_FALSE(features[1].enabled);
    }
    // The choice is still stored, but without a declaration the answer is false.
    EXPECT_FALSE(IsFeatureEnabled("Test.Early"));
    EXPECT_TRUE(ListFeatures().empty());
}

} // namespace
