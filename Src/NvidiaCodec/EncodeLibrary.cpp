/*
 * Loads the driver's encoder library and asks it for its table of functions, in the version of one
 * generation.
 */
#include "NvidiaCodec/EncodeLibrary.h"

#include "NvidiaCodec/EncoderReports.h"

namespace Wendrix::NvidiaCodec {

// Lets go of an earlier library first, so that a failed call leaves the members empty.
int32_t EncodeLibrary::Load(const NvidiaGeneration& generation) {
    *this = {};
    ModuleOwner loaded(quoncore::utility::OS_LoadModule(u"nvEncodeAPI64.dll"));
    if (!loaded) {
        Trace(generation, 5, "Error loading Nvidia Encoder DLL");
        return EncoderStatus::kNoLibrary;
    }
    NvEncodeAPICreateInstanceFunction* create;
    if (!quoncore::utility::FindEntry(loaded.get(), "NvEncodeAPICreateInstance", create)) {
        Trace(generation, 5, "Error getting address for NvEncodeAPICreateInstance");
        return EncoderStatus::kNoInterface;
    }
    NV_ENCODE_API_FUNCTION_LIST list{.version = generation.encode.versions.functionList};
    if (create(&list) != NV_ENC_SUCCESS) {
        Trace(generation, 5, "Error creating instance of Encoder API");
        return EncoderStatus::kNoInterface;
    }
    // The functions lie in the module, so the two are kept together, and only after both steps
    // have worked.
    module = std::move(loaded);
    functions = list;
    return EncoderStatus::kSuccess;
}

} // namespace Wendrix::NvidiaCodec
