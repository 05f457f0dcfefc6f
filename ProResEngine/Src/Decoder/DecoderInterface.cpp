/*
 * Offers the frame decoder as plain functions on an opaque handle, and turns std::bad_alloc into a
 * null handle when creating and into a result code when decoding.
 */
#include "Decoder/FrameDecoder.h"
#include "ProResEngine/ProResDecoder.h"

#include <new>

struct ProResDecoderHandle {
    ProResDecoder::FrameDecoder decoder;
};

ProResDecoderHandle* ProResDecoder::Create(int32_t threadCount, void (*threadStartHook)(),
                                           Processor::InstructionSet widest) {
    try {
        return new ProResDecoderHandle{{threadCount, threadStartHook, widest}};
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void ProResDecoder::RunOnWorkers(ProResDecoderHandle* handle, uint32_t count,
                                 void (*work)(void* context, uint32_t index), void* context) {
    // The worker's number is dropped; the caller's function gets its context and the job's index.
    handle->decoder.Workers().RunJobs(count,
                                      [&](uint32_t, uint32_t index) { work(context, index); });
}

void ProResDecoder::Destroy(ProResDecoderHandle* handle) {
    delete handle;
}

int32_t ProResDecoder::DecodeFrame(ProResDecoderHandle* handle, const BufferChunk* frame,
                                   const TargetPicture* target, uint8_t* alphaOpaque) {
    if (!handle || !frame || !target)
        return kBadArgument;
    bool isOpaque = false;
    try {
        const Result result = handle->decoder.Decode(frame, *target, isOpaque);
        // The caller may pass null when the answer isn't needed. If decoding stops before the rows
        // are run, the value written is false.
        if (alphaOpaque)
            *alphaOpaque = isOpaque;
        return result;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
}
