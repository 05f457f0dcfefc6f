// Which GPU a session runs on. The runtime numbers Intel's generations in the order of their age.
#pragma once

#include <vpl/mfxvideo.h>

#include <cstdint>
#include <string_view>

namespace Wendrix {

const char* PlatformCodeNameToString(uint16_t codeName);
const char* CodecIdToString(const mfxVideoParam& parameters);

namespace IntelVPL {

enum Platform : uint16_t {
    kUnknownPlatform = 0,
    kSkylake = 7,
    kApolloLake = 8,
    kCannonLake = 20,
    kIceLake = 30,
    kTigerLake = 40,
};

// Older runtimes can't tell.
bool KnowsPlatforms(const mfxVersion& version);
// kUnknownPlatform when the session can't tell; a failure is traced in the category.
uint16_t QueryPlatformCodeName(mfxSession session, std::string_view category);

} // namespace IntelVPL

} // namespace Wendrix
