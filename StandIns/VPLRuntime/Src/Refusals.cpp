// The dispatcher wants to find all of a runtime's functions. Nobody calls these; they take other
// arguments than are declared here, and look at none.
#include <cstdint>

namespace {

// The value of MFX_ERR_UNSUPPORTED, as a bare number because no VPL header is included here.
// Beside the real declarations, the definitions below would conflict in their parameters and
// return type.
constexpr int32_t kUnsupported = -3;

} // namespace

// C linkage keeps the plain name that a lookup by name needs, and default visibility exports it
// even when the library is built with hidden symbols.
#define REFUSE(name)                                                                               \
    extern "C" __attribute__((visibility("default"))) int32_t name() {                             \
        return kUnsupported;                                                                       \
    }

// A function that gets a real body elsewhere has to leave this list, or the linker finds its name
// defined twice.
REFUSE(MFXInit)
REFUSE(MFXInitEx)
REFUSE(MFXJoinSession)
REFUSE(MFXDisjoinSession)
REFUSE(MFXSetPriority)
REFUSE(MFXGetPriority)
REFUSE(MFXVideoCORE_GetHandle)

REFUSE(MFXMemory_GetSurfaceForVPP)
REFUSE(MFXMemory_GetSurfaceForVPPOut)
REFUSE(MFXMemory_GetSurfaceForEncode)
REFUSE(MFXMemory_GetSurfaceForDecode)

REFUSE(MFXVideoDECODE_Query)
REFUSE(MFXVideoDECODE_Reset)
REFUSE(MFXVideoDECODE_GetVideoParam)
REFUSE(MFXVideoDECODE_GetDecodeStat)
REFUSE(MFXVideoDECODE_SetSkipMode)
REFUSE(MFXVideoDECODE_GetPayload)
REFUSE(MFXVideoDECODE_VPP_Init)
REFUSE(MFXVideoDECODE_VPP_Reset)
REFUSE(MFXVideoDECODE_VPP_Close)
REFUSE(MFXVideoDECODE_VPP_GetChannelParam)
REFUSE(MFXVideoDECODE_VPP_DecodeFrameAsync)

REFUSE(MFXVideoENCODE_Query)
REFUSE(MFXVideoENCODE_Reset)
REFUSE(MFXVideoENCODE_GetEncodeStat)

REFUSE(MFXVideoVPP_Query)
REFUSE(MFXVideoVPP_Reset)
REFUSE(MFXVideoVPP_GetVideoParam)
REFUSE(MFXVideoVPP_GetVPPStat)
REFUSE(MFXVideoVPP_ProcessFrameAsync)
