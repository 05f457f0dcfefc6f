/*
 * Checks one rule against a table of versions, with cases at and just past both ends of the range.
 */
#include "quonsystemcompatibilityreport/SCRVersionRule.h"

#include <gtest/gtest.h>

namespace {

TEST(SCRVersionRule, ReadsTheDriversOwnNumber) {
    const quonsystemcompatibilityreport::SCRVersionRule rule{
        .minimum = {0, 0, 5, 7000},
        .maximum = {0, 0, 9, 7000},
        .mask = {0, 0, 65535, 65535},
        .modulus = {0, 0, 10, 65535},
    };
    // Build 19 reduces to 9, where revisions end at 7000, so 7001 fails; build 4 is below 5
    // whatever its revision.
    const std::pair<quoncore::utility::OSComponentVersion, bool> versions[] = {
        {{32, 0, 15, 7000}, true},   {{32, 0, 16, 12}, true},    {{32, 0, 15, 6094}, false},
        {{31, 0, 19, 7000}, true},   {{31, 0, 19, 7001}, false}, {{0, 0, 4, 9999}, false},
        {{32, 0, 15, 65535}, false}, // reduces to 0
    };
    for (const auto& [version, matches] : versions)
        EXPECT_EQ(rule.Matches(version), matches) << version.build << '.' << version.revision;
}

} // namespace
