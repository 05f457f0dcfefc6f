// What a worker does with a macroblock row of a picture, or with a part of it.
#pragma once

#include "Common/AlignedBuffer.h"
#include "Encoder/AlphaCoder.h"
#include "Encoder/RateControl.h"
#include "Encoder/SliceRecord.h"
#include "ProResEngine/ProResEncoder.h"
#include "Sources/SourceFetch.h"
#include "Syntax/Macroblock.h"

#include <atomic>
#include <cstddef>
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
    // To keep them for the next passes takes memory traffic that a single pass can do without.
    enum Coefficients { kMakeOnce, kMakeAndKeep, kUseKept };

    Coefficients coefficients;
    uint32_t mbY; // where they are made, which takes a whole row
    std::span<ProResSliceRecord> slices;
    const ProResPictureSource* picture;
    const ProResRateControl::SliceStep* step;
};

// One for each worker, kept between frames.
struct alignas(64) ProResWorkerContext {
    std::atomic<size_t> nextJob = 0; // of its share, from which others take when theirs is done
    AlignedBuffer<uint8_t> strip;    // the rows, when they can't be fetched as they are
    // Of its present slice.
    alignas(64) int16_t samples[ProResCodec::kMaxSliceCoefficients];
    alignas(64) int16_t coefficients[ProResCodec::kMaxSliceCoefficients];
    ProResQuantState quantState;
    ProResRateControl::PictureSums sums; // of the slices that it had in this pass
    bool alphaOpaque = true;             // in this picture
};

namespace ProResEncoder {

// Throws std::bad_alloc.
void EncodeSliceJob(ProResWorkerContext& worker, const ProResSliceJob& job);

} // namespace ProResEncoder
