/*
 * Carries coded pictures from the runtime to the stream writers. CEncTaskPool keeps a ring of
 * tasks, each with its own buffer, and a task counts as busy as long as its EncSyncPoint is set.
 * The caller takes a free task and submits a picture with it; SynchronizeFirstTask waits for the
 * oldest, writes its bitstream, frees it and moves mStart on. The first failure stays in mFailure
 * and blocks the pool until Close. The functions for surfaces and bitstreams at the top stand on
 * their own, and EncTask uses the latter for its buffer.
 */
#include "IntelVPL/Encoder/EncodeTasks.h"

#include "IntelVPL/BusyWait.h"
#include "IntelVPL/ReturnOnError.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <span>

namespace Wendrix {

uint16_t GetFreeSurfaceIndex(mfxFrameSurface1* surfaces, uint16_t count) {
    if (!surfaces || count == 0)
        return kNoSurface;
    IntelVPL::BusyWait wait;
    do {
        // Looks at all surfaces once before the first wait, so a free one is returned without
        // delay. The runtime changes the count from threads of its own, hence the atomic read.
        for (uint16_t index = 0; index < count; ++index)
            if (std::atomic_ref(surfaces[index].Data.Locked).load() ==
                0) // the runtime counts there
                return index;
    } while (wait.Wait());
    return kNoSurface;
}

mfxStatus InitMfxBitstream(mfxBitstream* buffer, uint32_t size) {
    if (!buffer)
        return MFX_ERR_NULL_PTR;
    if (size == 0)
        return ReturnOnError(MFX_ERR_NOT_INITIALIZED);
    // Frees the old buffer, so Data must be null or come from new[]. If the allocation then fails,
    // the record is left without a buffer and with a MaxLength of 0.
    WipeMfxBitstream(buffer);
    buffer->Data = new (std::nothrow) mfxU8[size];
    if (!buffer->Data)
        return MFX_ERR_MEMORY_ALLOC;
    buffer->MaxLength = size;
    return MFX_ERR_NONE;
}

mfxStatus ExtendMfxBitstream(mfxBitstream* buffer, uint32_t size) {
    if (!buffer)
        return MFX_ERR_NULL_PTR;
    if (size <= buffer->MaxLength)
        return ReturnOnError(MFX_ERR_UNSUPPORTED);
    auto* const larger = new (std::nothrow) mfxU8[size];
    if (!larger)
        return MFX_ERR_MEMORY_ALLOC;
    // Only the unread bytes move, and they move to the front: with an offset of 200 and a length
    // of 300, bytes 200 to 499 land at 0 to 299. That is why the offset becomes 0 below while the
    // length stays.
    if (buffer->DataLength > 0)
        std::memcpy(larger, buffer->Data + buffer->DataOffset, buffer->DataLength);
    delete[] buffer->Data;
    buffer->Data = larger;
    buffer->DataOffset = 0;
    buffer->MaxLength = size;
    return MFX_ERR_NONE;
}

// Can be called twice, as Data is null after the first time. Offset and length are left alone;
// EncTask::Close clears them through Reset.
void WipeMfxBitstream(mfxBitstream* buffer) {
    if (!buffer)
        return;
    delete[] buffer->Data;
    buffer->Data = nullptr;
    buffer->MaxLength = 0;
}

mfxStatus EncTask::Init(uint32_t bufferSize, CSmplBitstreamWriter* writer) {
    Close();
    Writer = writer;
    return ReturnOnError(InitMfxBitstream(&Bitstream, bufferSize));
}

void EncTask::Close() {
    WipeMfxBitstream(&Bitstream);
    Reset();
}

// Keeps buffer and writer, so the task can take the next picture without a new allocation.
void EncTask::Reset() {
    EncSyncPoint = nullptr;
    Bitstream.DataOffset = 0;
    Bitstream.DataLength = 0;
    DependentVppSyncPoints.clear();
}

mfxStatus CEncTaskPool::Init(mfxSession session, CSmplBitstreamWriter* writer, uint32_t size,
                             uint32_t bufferSize, CSmplBitstreamWriter* otherWriter) {
    if (!session || !writer)
        return MFX_ERR_NULL_PTR;
    if (size == 0 || bufferSize == 0)
        return ReturnOnError(MFX_ERR_UNDEFINED_BEHAVIOR);
    if (otherWriter && size % 2 != 0)
        return MFX_ERR_UNDEFINED_BEHAVIOR;
    // The arguments are checked before this, so a refused call leaves a running pool as it was. A
    // failure after it leaves the pool empty, and GetFreeTask then answers
    // MFX_ERR_NOT_INITIALIZED.
    Close();
    std::vector<EncTask> tasks(size);
    for (uint32_t index = 0; index < size; ++index) {
        // Even places write to the first writer, odd ones to the other. With three tasks, places 2
        // and 0 would follow each other with the same writer, hence the even size.
        CSmplBitstreamWriter* const own = otherWriter && index % 2 == 1 ? otherWriter : writer;
        if (const mfxStatus status = tasks[index].Init(bufferSize, own); status != MFX_ERR_NONE)
            return ReturnOnError(status);
    }
    mTasks = std::move(tasks);
    mSession = session;
    return MFX_ERR_NONE;
}

uint32_t CEncTaskPool::GetFreeTaskIndex() {
    const auto size = uint32_t(mTasks.size());
    // Searching from the oldest onwards keeps the ring in the order of filling: with four tasks,
    // mStart at 2, and 2 and 3 busy, the answer is 0.
    for (uint32_t passed = 0; passed < size; ++passed) {
        const uint32_t index = (mStart + passed) % size;
        if (!mTasks[index].EncSyncPoint)
            return index;
    }
    return size;
}

mfxStatus CEncTaskPool::GetFreeTask(EncTask** task) {
    if (!task)
        return MFX_ERR_NULL_PTR;
    if (mTasks.empty())
        return MFX_ERR_NOT_INITIALIZED;
    if (mFailure != MFX_ERR_NONE)
        return mFailure;
    // Nothing is reserved here: until the caller sets the sync point, the next call returns the
    // same task.
    const uint32_t index = GetFreeTaskIndex();
    if (index >= mTasks.size())
        return MFX_ERR_NOT_FOUND;
    *task = &mTasks[index];
    return MFX_ERR_NONE;
}

mfxStatus CEncTaskPool::SynchronizeFirstTask() {
    if (mTasks.empty())
        return MFX_ERR_NOT_INITIALIZED;
    if (mFailure != MFX_ERR_NONE)
        return mFailure;
    EncTask& task = mTasks[mStart];
    if (!task.EncSyncPoint)
        return MFX_ERR_NOT_FOUND;
    // On failure the task isn't reset and mStart doesn't move; the status kept here answers all
    // later calls.
    mFailure = FinishFirstTask(task);
    if (mFailure != MFX_ERR_NONE)
        return mFailure;
    task.Reset();
    // On to the next one that is on its way; without any, once round the ring.
    const auto size = uint32_t(mTasks.size());
    for (uint32_t passed = 0; passed < size; ++passed) {
        mStart = (mStart + 1) % size;
        if (mTasks[mStart].EncSyncPoint)
            break;
    }
    return MFX_ERR_NONE;
}

mfxStatus CEncTaskPool::FinishFirstTask(EncTask& task) {
    const auto limit = uint32_t(IntelVPL::busyLimit.load().count());
    const mfxStatus status = MFXVideoCORE_SyncOperation(mSession, task.EncSyncPoint, limit);
    if (status == MFX_ERR_ABORTED) // one of the steps before may know the reason
        for (const mfxSyncPoint step : task.DependentVppSyncPoints)
            if (const mfxStatus reason = MFXVideoCORE_SyncOperation(mSession, step, 0);
                reason < MFX_ERR_NONE)
                return reason;
    // A warning is positive and would not look like an error to a caller that tests for negative
    // values, though the picture isn't there.
    if (status == MFX_WRN_IN_EXECUTION)
        return ReturnOnError(MFX_ERR_DEVICE_FAILED);
    return status == MFX_ERR_NONE
               ? ReturnOnError(task.Writer->WriteNextFrame(&task.Bitstream, true))
               : status;
}

// Destroys the tasks and their buffers, so pointers from GetFreeTask end here. It also clears the
// failure.
void CEncTaskPool::Close() {
    mTasks.clear();
    mStart = 0;
    mSession = nullptr;
    mFailure = MFX_ERR_NONE;
}

} // namespace Wendrix
