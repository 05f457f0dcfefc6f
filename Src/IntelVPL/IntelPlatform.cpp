#include "IntelVPL/IntelPlatform.h"

#include "Framework/Trace.h"
#include "IntelVPL/EncodingPipeline.h"
#include "IntelVPL/PipelineTrace.h"
#include "IntelVPL/RuntimeSession.h"

#include <quoncore/threads.h>

#include <mutex>
#include <optional>
#include <utility>

namespace Wendrix {

namespace {

struct ModeAvailability {
    quoncore::threads::RecursiveMutex mutex;
    std::optional<uint32_t> answer;

    static ModeAvailability& Instance() {
        static ModeAvailability availability;
        return availability;
    }
};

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

uint32_t CEncodingPipeline::GetModeAvailabilityOnCurrentDevice(uint32_t implementation, int32_t) {
    auto& [mutex, answer] = ModeAvailability::Instance();
    const std::scoped_lock lock(mutex);
    if (answer)
        return *answer;
    if (implementation != MFX_IMPL_HARDWARE) {
        answer = 0;
    } else {
        constexpr uint32_t kThreads = 4;
        IntelVPL::RuntimeSession session("IntelEncoder");
        if (session.Load(kThreads) != MFX_ERR_NONE)
            return 0; // the dispatcher failed, not the GPU: a later call may have more luck
        answer = session.Open() == MFX_ERR_NONE ? MFX_IMPL_HARDWARE : 0;
    }
    TracePipelineEncode("GetModeAvailabilityOnCurrentDevice(): End");
    return *answer;
}

void CEncodingPipeline::ForgetModeAvailability() {
    auto& [mutex, answer] = ModeAvailability::Instance();
    const std::scoped_lock lock(mutex);
    answer.reset();
}

namespace IntelVPL {

bool KnowsPlatforms(const mfxVersion& version) {
    return version.Major > 1 || version.Minor >= 19;
}

uint16_t QueryPlatformCodeName(mfxSession session, std::string_view category) {
    mfxVersion version{};
    if (MFXQueryVersion(session, &version) != MFX_ERR_NONE || !KnowsPlatforms(version))
        return kUnknownPlatform;
    mfxPlatform platform{};
    const mfxStatus status = MFXVideoCORE_QueryPlatform(session, &platform);
    if (status == MFX_ERR_NONE)
        return platform.CodeName;
    Framework::TraceIn(category, 6, "MFXVideoCORE_QueryPlatform failed sts = ", int32_t(status));
    return kUnknownPlatform;
}

} // namespace IntelVPL

} // namespace Wendrix
