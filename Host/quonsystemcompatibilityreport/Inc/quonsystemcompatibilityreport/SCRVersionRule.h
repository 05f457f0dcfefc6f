#pragma once

#include "quoncore/oscomponents.h"

namespace quonsystemcompatibilityreport {

// Picks versions whose meaningful part lies in a range. Display drivers need it: the fields in
// front belong to the operating system, and of the last but one only the final digit counts.
struct QUON_API SCRVersionRule {
    using Version = quoncore::utility::OSComponentVersion;

    Version minimum;
    Version maximum;
    Version mask;    // applied to each field first
    Version modulus; // reduces each masked field; 0 leaves 0

    bool Matches(const Version& version) const;
};

} // namespace quonsystemcompatibilityreport
