// The way of a frame: a surface, video processing, the encoder, a task, the file.
#include "Framework/Trace.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/Encoder/EncodingPipeline.h"
#include "IntelVPL/Encoder/PipelineTrace.h"
#include "IntelVPL/ReturnOnError.h"

#include <quoncore/utility.h>

#include <algorithm>

namespace Wendrix {

using namespace IntelVPL;

namespace {

constexpr char kCategory[] = "IntelEncoder";

// Calls again as long as the answer only says that nothing was done. With a sync point the work has
// begun, whatever the warning.
template<class Call>
mfxStatus Insist(const mfxSyncPoint& point, const Call& call) {
    // Lives as long as this one call, so each submission starts with its full patience.
    BusyWait patience;
    for (;;) {
        const mfxStatus status = call();
        // Warnings are positive. MFX_ERR_MORE_SURFACE is negative like a failure but may also just
        // ask for another call.
        const bool mayTryAgain = status > MFX_ERR_NONE || status == MFX_ERR_MORE_SURFACE;
        // The point is a reference to what the call itself fills in, so it is read anew after each
        // attempt. A warning that came with a point, say 3, becomes 0 and so MFX_ERR_NONE;
        // negative codes pass unchanged.
        if (!mayTryAgain || point)
            return std::min(status, MFX_ERR_NONE);
        if (!patience.Wait())
            return MFX_ERR_DEVICE_FAILED;
    }
}

// No failure: later frames, or the end, bring the picture.
bool IsTaken(mfxStatus status) {
    return status == MFX_ERR_NONE || status == MFX_ERR_MORE_DATA;
}

} // namespace

mfxStatus CEncodingPipeline::InitializePushEncoding() {
    TracePipelineEncode("InitializePushEncoding(): Start");
    m_CurrentViewId = 0;
    g_TotalConvertTime = 0;
    TracePipelineEncode("InitializePushEncoding(): End");
    return MFX_ERR_NONE;
}

mfxStatus CEncodingPipeline::PushFrame(const EncodeFrameRef& frame) {
    TracePipelineEncode("PushFrame(): Start");
    if (!m_EncComponent)
        return MFX_ERR_NOT_INITIALIZED;
    mfxFrameSurface1* const surface = LoadedSurfaces().FindFree();
    if (!surface)
        return ReturnOnError(MFX_ERR_MEMORY_ALLOC);
    // Views take turns, beginning with 0 as InitializePushEncoding sets it.
    surface->Info.FrameId.ViewId = m_CurrentViewId;
    if (const mfxStatus status = LoadFrame(*surface, frame.frame))
        return status;
    // Only after loading, so that a frame that couldn't be loaded doesn't use up its view's turn:
    // 0, 1, 0, 1.
    if (m_IsMultiView)
        m_CurrentViewId ^= 1;
    // With video processing the frame reaches the encoder from inside Process, once for each
    // picture that comes of it.
    const mfxStatus status = m_VppComponent ? Process(surface) : Encode(surface);
    if (!IsTaken(status))
        return status;
    TracePipelineEncode("PushFrame(): End");
    return MFX_ERR_NONE;
}

// What the GPU can't copy, or fails to, the processor does.
mfxStatus CEncodingPipeline::LoadFrame(mfxFrameSurface1& surface, KPixHand frame) {
    const mfxStatus status = LoadNextFrameUsingIntelGPU(surface, frame);
    // Any failure of the GPU leads here, so only the processor's result counts for the caller.
    return status == MFX_ERR_NONE ? status : LoadNextFrame(surface, frame);
}

mfxStatus CEncodingPipeline::LoadNextFrameUsingIntelGPU(const mfxFrameSurface1& surface,
                                                        KPixHand frame) {
    // Without a copier the images aren't touched at all, and the empty answer sends the frame to
    // the processor.
    const auto images = m_IVFA ? m_SurfaceCLImages->Find(surface.Data.MemId) : std::nullopt;
    const bool usesGPU = images && CanLoadByGPU(surface.Info, frame);
    WENDRIX_TRACE(7, kCategory,
                  "CEncodingPipeline::PushFrame: " << (usesGPU ? "IS" : "IS NOT") << " using IVFA");
    if (!usesGPU)
        return MFX_ERR_UNSUPPORTED;
    const mfxStatus status = LoadFrameByGPU(surface.Info, *images, frame, *m_IVFA);
    // A copy that failed ends the GPU's use for the later frames as well. MFX_ERR_UNSUPPORTED says
    // something about this frame only and keeps the copier.
    if (status == MFX_ERR_UNKNOWN) {
        WENDRIX_TRACE(5, kCategory,
                      "LoadNextFrameUsingIntelGPU failed, likely out of CL resources - shutting "
                      "down IVFA instance...");
        m_IVFA.reset();
    }
    return status;
}

mfxStatus CEncodingPipeline::LoadNextFrame(mfxFrameSurface1& surface, KPixHand frame) {
    // The id carries the intent to write, and locking and unlocking get the same one.
    const ReadWriteMemId writing(surface.Data.MemId, ReadWriteMemId::kWrite);
    if (const mfxStatus status =
            ReturnOnError(m_Allocator->LockFrame(writing.Get(), &surface.Data)))
        return status;
    mfxStatus status = MFX_ERR_NONE;
    try {
        status = ReturnOnError(m_FrameLoader.Load(&surface, frame));
    } catch (...) {
        // Loading throws when there is no frame behind the handle. The surface must not stay
        // locked then, and the exception goes on to the caller.
        m_Allocator->UnlockFrame(writing.Get(), &surface.Data);
        throw;
    }
    const mfxStatus unlocked =
        ReturnOnError(m_Allocator->UnlockFrame(writing.Get(), &surface.Data));
    // A failed load matters more than a failed unlock, which is reported only when loading went
    // well.
    return status == MFX_ERR_NONE ? unlocked : status;
}

// One frame may become several pictures, or none until the next one comes. Without a frame: those
// that are still to come.
mfxStatus CEncodingPipeline::Process(mfxFrameSurface1* frame) {
    for (;;) {
        // A new one in each round, since the picture of the round before is now the encoder's.
        mfxFrameSurface1* const picture = m_EncSurfaces.FindFree();
        if (!picture)
            return ReturnOnError(MFX_ERR_MEMORY_ALLOC);
        mfxSyncPoint point = nullptr;
        const mfxStatus status = Insist(point, [&] {
            return m_VppComponent->RunFrameVPPAsync(frame, picture, nullptr, &point);
        });
        if (!IsTaken(status) && status != MFX_ERR_MORE_SURFACE)
            return ReturnOnError(status);
        // No picture came of this call. With a frame the processing waits for the next one;
        // without a frame it has nothing left.
        if (!point)
            return status;
        if (const mfxStatus encoded = Encode(picture, point); !IsTaken(encoded))
            return encoded;
        // MFX_ERR_MORE_SURFACE together with a point means that the same frame yields another
        // picture. A frame that becomes two goes round twice, with MFX_ERR_MORE_SURFACE first and
        // MFX_ERR_NONE second. Without a frame the loop goes on until no point comes.
        if (frame && status != MFX_ERR_MORE_SURFACE)
            return status;
    }
}

// Without a picture: one that the encoder has held back. MFX_ERR_MORE_DATA when none comes of this
// call.
mfxStatus CEncodingPipeline::Encode(mfxFrameSurface1* picture, mfxSyncPoint processed) {
    EncTask* task = nullptr;
    if (const mfxStatus status = GetFreeTask(&task))
        return ReturnOnError(status);
    // The task remembers the processing that its picture still depends on, as that may not have
    // finished when the encoder gets the picture.
    if (processed)
        task->DependentVppSyncPoints.push_back(processed);
    for (;;) {
        const mfxStatus status = Insist(task->EncSyncPoint, [&] {
            return m_EncComponent->EncodeFrameAsync(nullptr, picture, &task->Bitstream,
                                                    &task->EncSyncPoint);
        });
        // The sync point decides, not the code: with one, a picture is on its way into the task's
        // buffer. EndEncoding relies on MFX_ERR_MORE_DATA to stop asking.
        if (IsTaken(status) || status == MFX_ERR_MORE_BITSTREAM)
            return task->EncSyncPoint ? MFX_ERR_NONE : MFX_ERR_MORE_DATA;
        if (status != MFX_ERR_NOT_ENOUGH_BUFFER)
            return ReturnOnError(status);
        // The same picture is then submitted again, with the same task and a larger buffer.
        if (const mfxStatus grown = AllocateSufficientBuffer(task->Bitstream))
            return grown;
    }
}

mfxStatus CEncodingPipeline::GetFreeTask(EncTask** task) {
    const mfxStatus status = m_TaskPool.GetFreeTask(task);
    if (status != MFX_ERR_NOT_FOUND)
        return status;
    // All tasks are in use. Finishing the first one makes room, so a full pool slows the caller
    // down instead of failing.
    if (const mfxStatus written = m_TaskPool.SynchronizeFirstTask())
        return written;
    return m_TaskPool.GetFreeTask(task);
}

// For as much as the encoder says a picture may have. When that isn't enough, nobody knows.
mfxStatus CEncodingPipeline::AllocateSufficientBuffer(mfxBitstream& buffer) {
    TracePipelineEncode("AllocateSufficientBuffer(): Start");
    mfxVideoParam used{};
    if (const mfxStatus status = ReturnOnError(m_EncComponent->GetVideoParam(&used));
        status < MFX_ERR_NONE)
        return status;
    // The encoder counts in units of 1000 bytes, times a multiplier for which 0 means 1: 500 with
    // a multiplier of 2 gives 1000000 bytes. The product of the two 16-bit fields and 1000 can
    // exceed 32 bits, hence the wider type.
    const uint64_t stated = uint64_t(used.mfx.BufferSizeInKB) *
                            std::max<uint64_t>(used.mfx.BRCParamMultiplier, 1) * 1000;
    // A buffer that already has the stated size is doubled, from 1000000 to 2000000 bytes, so that
    // another attempt in Encode doesn't meet the same size again.
    const uint64_t size = stated > buffer.MaxLength ? stated : uint64_t(buffer.MaxLength) * 2;
    // The buffer's length has 32 bits. This bound also ends the doubling.
    if (size > UINT32_MAX)
        return ReturnOnError(MFX_ERR_MEMORY_ALLOC);
    if (const mfxStatus status = ReturnOnError(ExtendMfxBitstream(&buffer, uint32_t(size))))
        return status;
    TracePipelineEncode("AllocateSufficientBuffer(): End");
    return MFX_ERR_NONE;
}

mfxStatus CEncodingPipeline::EndEncoding() {
    TracePipelineEncode("EndEncoding(): Start");
    if (!m_EncComponent)
        return MFX_ERR_NOT_INITIALIZED;
    // The order matters from here on: video processing hands its last pictures to the encoder, the
    // encoder gives up what it holds, the tasks are finished, and only then are the files flushed.
    if (m_VppComponent)
        if (const mfxStatus status = Process(nullptr); !IsTaken(status))
            return status;
    mfxStatus status = MFX_ERR_NONE;
    // Each success is one more picture held back by the encoder; MFX_ERR_MORE_DATA says that it is
    // empty.
    do
        status = Encode(nullptr);
    while (status == MFX_ERR_NONE);
    if (status != MFX_ERR_MORE_DATA)
        return status;
    do
        status = m_TaskPool.SynchronizeFirstTask();
    while (status == MFX_ERR_NONE);
    // MFX_ERR_NOT_FOUND is the expected end: no task is waiting any more.
    if (status != MFX_ERR_NOT_FOUND)
        return ReturnOnError(status);
    if (const mfxStatus written = m_Writers.Flush())
        return written;
    TracePipelineEncode("Total Time spent convert in PixelFormat: " +
                        quoncore::utility::ConvertFloatToBufferT(g_TotalConvertTime, 17));
    TracePipelineEncode("EndEncoding(): End");
    return MFX_ERR_NONE;
}

} // namespace Wendrix
