#pragma once

#include <cstdio>
#include <cstdlib>

// For fuzz targets: ends the program, which the fuzzer takes for a finding.
inline void Require(bool condition, const char* what) {
    if (!condition) {
        std::fprintf(stderr, "%s\n", what);
        std::abort();
    }
}
