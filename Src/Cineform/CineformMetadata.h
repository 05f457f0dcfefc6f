#pragma once

#include <CFHDDecoder/CFHDDecoder.h>

#include <cstdint>
#include <memory>

namespace Wendrix::Cineform {

// Pictures up to this height are in BT.601, higher ones in BT.709.
inline constexpr int kTallestSD = 576;

struct CloseMetadata {
    void operator()(CFHD_MetadataRef metadata) const { CFHD_CloseMetadata(metadata); }
};
using SampleMetadata = std::unique_ptr<CFHD_Metadata, CloseMetadata>;

// What the sample carries beside its picture; null when the SDK has no memory for it.
inline SampleMetadata OpenMetadata(const void* sample, uint32_t sampleBytes) {
    CFHD_MetadataRef metadata = nullptr;
    if (CFHD_OpenMetadata(&metadata) != CFHD_ERROR_OKAY)
        return nullptr;
    CFHD_InitSampleMetadata(metadata, CFHD_METADATATRACK_SAMPLE, sample, sampleBytes);
    return SampleMetadata(metadata);
}

} // namespace Wendrix::Cineform
