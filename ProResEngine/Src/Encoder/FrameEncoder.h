// Writes whole frames: the frame header around one picture, or around the two fields of a frame.
#pragma once

#include "Encoder/PictureEncoder.h"
#include "ProResEngine/ProResEncoder.h"
#include "Syntax/FrameHeader.h"
#include "Workers/WorkerPool.h"

#include <cstdint>
#include <memory>
#include <span>

struct ProResFrameParams {
    uint32_t initialQuantiser;
    uint32_t matrixIndex;
    int64_t frameBytes;  // hard budget, alpha excluded
    int64_t targetBytes; // what rate control aims at
    uint32_t interlaceMode;
    uint32_t chromaFormat;
    uint32_t colourPrimaries;
    uint32_t transferCharacteristic;
    uint32_t matrixCoefficients; // any but 1, 6 and 9 are replaced by what the height suggests
    bool hasAlpha;
};

class ProResEncoderEngine {
public:
    // Throws std::bad_alloc when the worker threads can't be started.
    ProResEncoderEngine(int32_t threadCount, WorkerPool::StartHook threadStartHook);

    // `output` holds frameBytes at least. Answers a code of ProResEncoder::Result. Throws
    // std::bad_alloc.
    int32_t EncodeFrame(const ProResFrameParams& params, const ProResSourceFrame& source,
                        std::span<uint8_t> output, int32_t& written, bool& alphaOpaque);

    uint32_t aspectRatioCode = 0;
    uint32_t frameRateCode = 0;

private:
    std::unique_ptr<WorkerPool> mPool;
    ProResPictureEncoder mPictureEncoder;
};
