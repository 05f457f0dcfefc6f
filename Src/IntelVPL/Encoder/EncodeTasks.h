// Pictures between the encoder and the file: their surfaces, their buffers, and the ring in which
// they wait for each other. One thread at a time.
#pragma once

#include "IntelVPL/Encoder/StreamWriter.h"

#include <vpl/mfxvideo.h>

#include <cstdint>
#include <vector>

namespace Wendrix {

// The index of a surface that the runtime doesn't hold. Waits for one as long as busyLimit allows;
// kNoSurface afterwards, and at once when there are no surfaces at all.
inline constexpr uint16_t kNoSurface = 0xFFFF;
uint16_t GetFreeSurfaceIndex(mfxFrameSurface1* surfaces, uint16_t count);

// The memory of a bitstream record, which has no owner of its own. Fresh memory isn't touched: most
// of a buffer is never filled.
mfxStatus InitMfxBitstream(mfxBitstream* buffer, uint32_t size); // drops what was in it
// Keeps what is in the buffer. When that fails, the buffer stays as it was: MFX_ERR_MEMORY_ALLOC,
// or MFX_ERR_UNSUPPORTED for a size that isn't larger.
mfxStatus ExtendMfxBitstream(mfxBitstream* buffer, uint32_t size);
void WipeMfxBitstream(mfxBitstream* buffer); // frees it

// A picture on its way: the encoder fills the buffer, and the sync point tells when it has.
struct EncTask {
    EncTask() = default;
    ~EncTask() { Close(); }
    EncTask(const EncTask&) = delete;
    EncTask& operator=(const EncTask&) = delete;

    mfxStatus Init(uint32_t bufferSize, CSmplBitstreamWriter* writer);
    void Close(); // without a buffer
    void Reset(); // free for the next picture

    mfxBitstream Bitstream{};
    mfxSyncPoint EncSyncPoint = nullptr; // null: the task is free
    std::vector<mfxSyncPoint> DependentVppSyncPoints;
    CSmplBitstreamWriter* Writer = nullptr; // the pool's caller owns it
};

// Tasks leave in the order in which they were filled.
//
//     GetFreeTask, fill it, set its sync point; SynchronizeFirstTask when none is free
//
// After a picture that was lost or not written whole, both answer that first failure until Close,
// and nothing more is written: what follows a gap can't be decoded.
class CEncTaskPool {
public:
    CEncTaskPool() = default;
    virtual ~CEncTaskPool() = default;
    CEncTaskPool(const CEncTaskPool&) = delete;
    CEncTaskPool& operator=(const CEncTaskPool&) = delete;

    // With a second writer the two take turns, and the size is even. Writers and session outlive
    // the pool or its Close.
    virtual mfxStatus Init(mfxSession session, CSmplBitstreamWriter* writer, uint32_t size,
                           uint32_t bufferSize, CSmplBitstreamWriter* otherWriter = nullptr);
    virtual mfxStatus GetFreeTask(EncTask** task); // MFX_ERR_NOT_FOUND: none is free
    // Waits for the oldest task and writes it. MFX_ERR_NOT_FOUND: none is on its way;
    // MFX_ERR_DEVICE_FAILED: it took longer than busyLimit.
    virtual mfxStatus SynchronizeFirstTask();
    virtual void Close();
    virtual uint32_t GetFreeTaskIndex(); // the number of tasks when none is free

private:
    mfxStatus FinishFirstTask(EncTask& task);

    std::vector<EncTask> mTasks;
    uint32_t mStart = 0; // the oldest
    mfxSession mSession = nullptr;
    mfxStatus mFailure = MFX_ERR_NONE;
};

} // namespace Wendrix
