// Decodes whole frames: one job a macroblock row, one context a worker.
#pragma once

#include "Decoder/CodedFrame.h"
#include "ProResEngine/ProResDecoder.h"
#include "Workers/WorkerPool.h"

#include <cstdint>
#include <memory>
#include <new>
#include <vector>

namespace ProResDecoder {

class FrameDecoder {
public:
    // Throws std::bad_alloc when the worker threads can't be started.
    FrameDecoder(int32_t threadCount, WorkerPool::StartHook threadStartHook,
                 Processor::InstructionSet widest);

    // Throws std::bad_alloc before anything is written.
    Result Decode(const BufferChunk* frame, const TargetPicture& target, bool& alphaOpaque);

    // How the slices of the last frame become this target, down to the kernels.
    PictureContext MakePictureContext(const TargetPicture& target) const;

    WorkerPool& Workers() { return *mPool; } // between frames

private:
    struct Worker {
        Worker() {
            if (!InitializeContext(&context)->sliceState)
                throw std::bad_alloc();
        }
        ~Worker() { ReleaseContext(&context); }
        Worker(const Worker&) = delete;
        Worker& operator=(const Worker&) = delete;

        DecoderContext context;
        std::vector<SliceJob> slices; // of the row in work
        Result result;
        bool isOpaque;
    };

    void DecodeRow(Worker& worker, const PictureContext& picture, const TargetPicture& target,
                   const CodedRow& row);

    const Processor::InstructionSet mInstructionSet;
    std::unique_ptr<WorkerPool> mPool;
    std::vector<Worker> mWorkers;
    CodedFrame mFrame; // its memory stays from frame to frame
};

} // namespace ProResDecoder
