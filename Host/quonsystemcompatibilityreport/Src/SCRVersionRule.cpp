/*
 * Reduces each field of a version by mask and modulus, then tests the result against an inclusive
 * range.
 */
#include "quonsystemcompatibilityreport/SCRVersionRule.h"

namespace quonsystemcompatibilityreport {

bool SCRVersionRule::Matches(const Version& version) const {
    const auto reduce = [](uint32_t field, uint32_t fieldMask, uint32_t fieldModulus) {
        // The remainder by 0 is undefined, so a zero modulus is answered first.
        return fieldModulus == 0 ? 0 : (field & fieldMask) % fieldModulus;
    };
    const Version reduced{reduce(version.major, mask.major, modulus.major),
                          reduce(version.minor, mask.minor, modulus.minor),
                          reduce(version.build, mask.build, modulus.build),
                          reduce(version.revision, mask.revision, modulus.revision)};
    return minimum <= reduced && reduced <= maximum;
}

} // namespace quonsystemcompatibilityreport
