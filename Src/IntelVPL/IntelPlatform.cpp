/*
 * Finds out which GPU generation a session runs on, and puts generations and codecs into words.
 * The query depends on the runtime's version, which is therefore asked first.
 */
#include "IntelVPL/IntelPlatform.h"

#include "Framework/Trace.h"

#include <utility>

namespace Wendrix {

namespace {

constexpr std::pair<uint16_t, const char*> kPlatformNames[] = {
    {1, "SANDYBRIDGE"},
    {2, "IVYBRIDGE"},
    {3, "HASWELL"},
    {4, "BAYTRAIL"},
    {5, "BROADWELL"},
    {6, "CHERRYTRAIL"},
    {IntelVPL::kSkylake, "SKYLAKE"},
    {IntelVPL::kApolloLake, "APOLLOLAKE"},
    {9, "KABYLAKE"},
    {10, "GEMINILAKE"},
    {11, "COFFEELAKE"},
    {IntelVPL::kCannonLake, "CANNONLAKE"},
    {IntelVPL::kTigerLake, "Tiger Lake"},
};

} // namespace

// A number without a row in the table gives "Unknown platform", never null. The names are
// literals, so callers needn't free or copy them.
const char* PlatformCodeNameToString(uint16_t codeName) {
    for (const auto& [platform, name] : kPlatformNames)
        if (platform == codeName)
            return name;
    return "Unknown platform";
}

const char* CodecIdToString(const mfxVideoParam& parameters) {
    switch (parameters.mfx.CodecId) {
    case MFX_CODEC_AVC:
        return "H264/AVC";
    case MFX_CODEC_HEVC:
        return "H265/HEVC";
    default:
        return "Unknown Codec";
    }
}

namespace IntelVPL {

bool KnowsPlatforms(const mfxVersion& version) {
    // 1.18 is too old, 1.19 and 2.0 are not.
    return version.Major > 1 || version.Minor >= 19;
}

uint16_t QueryPlatformCodeName(mfxSession session, std::string_view category) {
    mfxVersion version{};
    // An old runtime is an expected case and leaves no trace, unlike a platform query that fails
    // below.
    if (MFXQueryVersion(session, &version) != MFX_ERR_NONE || !KnowsPlatforms(version))
        return kUnknownPlatform;
    mfxPlatform platform{};
    const mfxStatus status = MFXVideoCORE_QueryPlatform(session, &platform);
    // A warning isn't accepted either: it is traced and ends as kUnknownPlatform.
    if (status == MFX_ERR_NONE)
        return platform.CodeName;
    Framework::TraceIn(category, 6, "MFXVideoCORE_QueryPlatform failed sts = ", int32_t(status));
    return kUnknownPlatform;
}

} // namespace IntelVPL

} // namespace Wendrix
