#include "CFHDDecoder/CFHDDecoder.h"

#include <Calls/Calls.h>

// Metadata is what cameras and editors add to samples; the decoder behind this library doesn't read
// it, so nothing is ever found.
struct CFHD_Metadata {
    Calls::Alive alive{"Cineform metadata"};
    bool hasSample = false;
};

int32_t CFHD_OpenMetadata(CFHD_MetadataRef* metadata) {
    if (const auto failure = Calls::Enter("CFHD_OpenMetadata", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    if (!metadata)
        return CFHD_ERROR_INVALID_ARGUMENT;
    *metadata = new CFHD_Metadata;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_CloseMetadata(CFHD_MetadataRef metadata) {
    if (const auto failure = Calls::Enter("CFHD_CloseMetadata", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    delete metadata;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_InitSampleMetadata(CFHD_MetadataRef metadata, uint32_t track, const void* sample,
                                uint32_t sampleBytes) {
    if (const auto failure = Calls::Enter("CFHD_InitSampleMetadata", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    if (!metadata || track != CFHD_METADATATRACK_SAMPLE || !sample || sampleBytes == 0)
        return CFHD_ERROR_INVALID_ARGUMENT;
    metadata->hasSample = true;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_FindMetadata(CFHD_MetadataRef metadata, uint32_t, const void** data, uint32_t* type,
                          uint32_t* bytes) {
    if (const auto failure = Calls::Enter("CFHD_FindMetadata", CFHD_ERROR_NOT_FOUND))
        return int32_t(*failure);
    if (!metadata || !metadata->hasSample || !data || !type || !bytes)
        return CFHD_ERROR_INVALID_ARGUMENT;
    return CFHD_ERROR_NOT_FOUND;
}
