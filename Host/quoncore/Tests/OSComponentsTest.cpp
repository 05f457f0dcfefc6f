#include "quoncore/oscomponents.h"
#include "quoncore/utility.h"

#include <gtest/gtest.h>

namespace {

using namespace quoncore::utility;

TEST(OSComponents, ComeFromTheHost) {
    EXPECT_EQ(OSComponentRegistry::Get(false), nullptr);
    const auto registry = std::make_shared<OSComponentRegistry>();
    registry->Add(OSComponentType::DisplayDriver, nullptr);
    registry->Add(OSComponentType::DisplayDriver,
                  std::make_shared<OSComponent>(OSComponent{"Card", {30, 0, 13025, 1000}}));
    OSComponentRegistry::Set(registry);
    const auto components =
        OSComponentRegistry::Get(false)->GetComponents(OSComponentType::DisplayDriver);
    OSComponentRegistry::Set(nullptr);
    ASSERT_EQ(components.size(), 2u);
    EXPECT_EQ(components[0], nullptr);
    EXPECT_GE(components[1]->version, (OSComponentVersion{30, 0, 13025, 999}));
    EXPECT_LT(components[1]->version, (OSComponentVersion{30, 1}));
    EXPECT_GE(CPUCount(), 1u);
}

TEST(OSComponents, AreInstalledBesideOthers) {
    const auto names = [] {
        std::vector<std::string> found;
        for (const auto& component :
             OSComponentRegistry::Get(false)->GetComponents(OSComponentType::DisplayDriver))
            found.push_back(component->name);
        return found;
    };
    const InstalledOSComponent first(OSComponentType::DisplayDriver, {"First", {1}});
    {
        const InstalledOSComponent second(OSComponentType::DisplayDriver, {"Second", {2}});
        EXPECT_EQ(names(), (std::vector<std::string>{"First", "Second"}));
    }
    EXPECT_EQ(names(), std::vector<std::string>{"First"});
    OSComponentRegistry::Set(nullptr);
}

} // namespace
