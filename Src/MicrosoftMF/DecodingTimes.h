#pragma once

#include <quoncore/codeprofiler.h>

#include <string>
#include <string_view>

namespace Wendrix::MFT {

// The sum of what a step of H.264 and HEVC decoding takes, under the name that profiles know.
inline quoncore::debug::ProfileDataLog& MakeTimeLog(std::string_view step) {
    constexpr int kVolume = 6;
    return quoncore::debug::CodeProfilerManager::Instance().CreateNewProfileDataLog(
        "Wendrix.H26xMFDecompressor::" + std::string(step), kVolume);
}

} // namespace Wendrix::MFT
