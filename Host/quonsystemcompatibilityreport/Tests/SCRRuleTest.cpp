/*
 * Runs one display driver rule without a registry and then against five entries, two of which must
 * come back.
 */
#include "quonsystemcompatibilityreport/SCRRule.h"

#include <gmock/gmock.h>

namespace {

using namespace quoncore::utility;

TEST(SCRRule, PicksByWholeNameAndVersion) {
    const quonsystemcompatibilityreport::SCRRule rule{
        .type = OSComponentType::DisplayDriver,
        .namePattern = R"(^.*\bNVIDIA\b.*$)",
        .version = {.minimum = {0, 0, 5, 7000},
                    .maximum = {0, 0, 9, 7000},
                    .mask = {0, 0, 65535, 65535},
                    .modulus = {0, 0, 10, 65535}},
    };
    EXPECT_TRUE(rule.FindMatchingOSComponents(nullptr).empty());

    const auto registry = std::make_shared<OSComponentRegistry>();
    const auto add = [&](const char* name, const OSComponentVersion& version) {
        registry->Add(OSComponentType::DisplayDriver,
                      std::make_shared<OSComponent>(OSComponent{name, version}));
    };
    // A null entry must be skipped, not dereferenced.
    registry->Add(OSComponentType::DisplayDriver, nullptr);
    add("NVIDIA RTX 4000", {32, 0, 15, 7000});
    // Build 15 reduces to 5, the lowest allowed, so the revision must reach 7000; the maximum's
    // 7000 limits only build 9.
    add("Card by NVIDIA", {32, 0, 15, 8000});
    add("NVIDIA old", {32, 0, 15, 6999});
    // Fails by name alone: the N after the A leaves no word boundary there.
    add("NVIDIAN", {32, 0, 15, 7000});
    std::vector<std::string> names;
    for (const auto& component : rule.FindMatchingOSComponents(registry))
        names.push_back(component->name);
    // The order of the matches is left open.
    EXPECT_THAT(names, testing::UnorderedElementsAre("NVIDIA RTX 4000", "Card by NVIDIA"));
}

} // namespace
