// What a worker does with one macroblock row of a picture.
#pragma once

#include "Common/AlignedBuffer.h"
#include "Encoder/AlphaCoder.h"
#include "Encoder/RateControl.h"
#include "Encoder/SliceRecord.h"
#include "ProResEngine/ProResEncoder.h"
#include "Sources/SourceFetch.h"

#include <cstdint>
#include <span>

// What all jobs of a picture share.
struct ProResPictureSource {
    ProResSourceFrame window; // the whole frame, or one field of it
    uint32_t chromaFormat;
    ProResEncoder::ProResSourceFetch fetch;
    ProResAlphaCoder alpha;
};

struct ProResSliceJob {
    bool isFirstPass; // the first pass fills the coefficients that all passes code
    uint32_t mbY;
    std::span<ProResSliceRecord> slices;
    const ProResPictureSource* picture;
};

// One for each worker, kept between frames.
struct alignas(64) ProResWorkerContext {
    AlignedBuffer<uint8_t> strip; // the rows, when they can't be fetched as they are
    ProResQuantState quantState;
};

namespace ProResEncoder {

// Throws std::bad_alloc.
void EncodeSliceJob(ProResWorkerContext& worker, const ProResSliceJob& job);

} // namespace ProResEncoder
