/*
 * Submits samples to the Intel runtime's decoder and takes the pictures through three stages.
 * Synchronize waits for the GPU, CopyNext brings a picture from mDecoded into the host's frame and
 * on to mAnswered, and ReportNext takes it from there and calls the completion function. A failed
 * picture skips the copy. One mutex guards both lists, while mUse, mIsFinishing and mHasGPUStopped
 * tell the stages when to give up. A thread short of a surface may copy pictures but posts a task
 * to report them; a completion function that waits does both itself.
 */
#include "IntelVPL/Decoder/DecodeSession.h"

#include "Framework/Failure.h"
#include "IntelVPL/Decoder/SurfaceCopy.h"

#include <Plexar/Format.h>
#include <quoncore/timer.h>
#include <Tarvel/KPix.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace Wendrix::IntelVPL {

using Framework::Fail;

namespace {

constexpr char kCategory[] = "IntelVPLDecoder";

// Those that are running, of all sessions.
thread_local int completionsOnThread = 0;

// Points into the caller's sample without owning it, so the sample has to live until the runtime
// has taken it. The flag promises a whole frame, which spares the runtime the search for the next
// one's start.
mfxBitstream DescribeSample(std::span<const std::byte> sample) {
    mfxBitstream stream{};
    stream.Data = reinterpret_cast<mfxU8*>(const_cast<std::byte*>(sample.data())); // only read
    stream.DataLength = stream.MaxLength = mfxU32(sample.size());
    stream.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;
    return stream;
}

CodecErrorType ReportRefusedSample(mfxStatus status) {
    if (status == MFX_ERR_INCOMPATIBLE_VIDEO_PARAM)
        return Fail("VPLDecoderWithMCDemux", CodecErrorType::Failed,
                    "Incompatible sequence header or frame found by DecodeFrameAsync - fall back "
                    "to software decode");
    WENDRIX_TRACE(6, "Vossel", "nFrame == " << 0 << ", Failed to decode frame, recoverable?");
    return Fail("Vossel", CodecErrorType::Failed, "Decode Error, sts == ", int32_t(status),
                ", recoverable?");
}

void TraceProcessorCopy(const HostPicture& picture, const quonmediatypes::PixelFormat& format) {
    const int32_t width = picture.width, height = picture.height;
    WENDRIX_TRACE(
        7, "Vossel",
        "CPU copy " << width << " x " << height << ", rowBytes = {" << picture.rowBytes[0] << ", "
                    << picture.rowBytes[1] << "}, bytes = "
                    << Plexar_PixelFormatSize(Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                                              width, height)
                    << ", allocated = " << PixelFormatSize(format, width, height));
}

} // namespace

DecodeSession::DecodeSession(const SessionSettings& settings,
                             std::shared_ptr<IntelD3D11Context> device,
                             Hardware::HWDecoderSlot slot)
    : mSettings(settings), mDevice(std::move(device)), mSlot(std::move(slot)) {}

DecodeSession::~DecodeSession() {
    End();
}

void DecodeSession::Finish() {
    // Set before the wait, so that no new samples keep the group from running empty.
    mIsFinishing = true;
    // A completion function's own picture is a member of the group until the function returns;
    // waiting for it from inside would not end.
    if (!mUse.IsInCompletion())
        WaitFor(mPictures);
    End();
}

// Completion functions that wait help: they may hold all the threads that bring pictures.
void DecodeSession::WaitFor(const PictureGroup& pictures) {
    constexpr std::chrono::milliseconds kPause{2};
    // After a pause of 2 ms without the group running empty, a thread inside a completion function
    // copies and reports until neither list has a picture of the group. Elsewhere the counter is 0
    // and the inner loop ends at once.
    while (!pictures.WaitUntilEmpty(kPause))
        while (completionsOnThread > 0 && (HelpToCopy(pictures) || ReportNext(pictures))) {
        }
}

void DecodeSession::End() {
    // Closing comes before Release, because visits use the decoder, the runtime's session and the
    // surfaces. After Finish the destructor calls this again, so it must bear repetition.
    mUse.Close();
    Release();
}

// --- Samples in --------------------------------------------------------------------------------

bool DecodeSession::IsDroppable(std::span<const std::byte> sample) {
    // The lock keeps parallel calls apart but doesn't order them; decoding order is up to the
    // caller.
    const std::scoped_lock lock(mFilterMutex);
    return mFilter.IsDroppable(sample.data(), sample.size());
}

CodecErrorType DecodeSession::Decode(std::span<const std::byte> sample,
                                     const PictureRequest& request, const PictureGroup& run) {
    // Joins the group before mIsFinishing is read. So either this call sees that Finish has begun
    // and gives up, or Finish sees the member and waits for it.
    const PictureGroup::Member call(mPictures); // its picture may be the last to arrive
    const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
    if (!visit || mIsFinishing)
        return Fail(kCategory, CodecErrorType::Failed, "the session has ended meanwhile");
    // Fails at once, rather than letting another sample wait for a GPU that has already used up
    // its time.
    if (mHasGPUStopped)
        return Fail(kCategory, CodecErrorType::Failed, "the GPU has stopped: begin anew");
    // DescribeSample casts the size to 32 bits, where 4294967296 bytes would become 0.
    if (sample.size() > std::numeric_limits<mfxU32>::max())
        return Fail(kCategory, CodecErrorType::Failed, "a sample of ", sample.size(), " bytes");

    mfxBitstream stream = DescribeSample(sample);
    mfxFrameSurface1* surface = nullptr;
    mfxSyncPoint point = nullptr;
    mfxStatus status = MFX_ERR_MORE_SURFACE;
    // Shared by the search for a surface and the calls to the runtime, across the tries of this
    // sample.
    BusyWait busy;
    // The runtime may keep a surface and ask for one more, but never for more than there are.
    for (size_t tries = 0; status == MFX_ERR_MORE_SURFACE && tries <= mSurfaces.Size(); ++tries) {
        // While no surface is free, the callback can copy a decoded picture into its frame, which
        // releases that picture's surface.
        const std::optional<uint32_t> work =
            mSurfaces.Take(mUse, busy, [this] { return HelpToCopy(mPictures); });
        if (!work)
            return Fail(kCategory, CodecErrorType::FallBackToSoftware,
                        "Failed to allocate free surface for decoder");
        status = DecodeInto(*work, stream, busy, surface, point);
    }

    // The runtime has no picture to give out yet, which is no failure if nobody asked for one.
    if (status == MFX_ERR_MORE_DATA && !request.pixels)
        return CodecErrorType::None;
    if (status != MFX_ERR_NONE)
        return ReportRefusedSample(status);
    // The pending picture joins the run and the session, and leaves them when its last reference
    // goes. That is what WaitFor waits for.
    auto task = [weak = weak_from_this(), pending = std::make_shared<const PendingPicture>(
                                              point, surface, request, run, mPictures)] {
        if (const auto session = weak.lock())
            session->Synchronize(pending);
    };
    if (CallAsyncImpl(mSynchronizer, std::move(task), 0))
        return CodecErrorType::None;
    // No task will wait for this picture, so its surface goes back here. The caller learns of the
    // failure from the return value; the completion function isn't called.
    mSurfaces.Release(surface);
    return Fail(kCategory, CodecErrorType::Failed, "the host takes no more tasks");
}

// Until the runtime has taken the sample, or refuses it.
mfxStatus DecodeSession::DecodeInto(uint32_t work, mfxBitstream& sample, BusyWait& busy,
                                    mfxFrameSurface1*& picture, mfxSyncPoint& point) {
    using namespace quoncore::utility::HighPrecisionTime;
    mfxStatus status = MFX_ERR_NONE;
    // Positive statuses are warnings, such as MFX_WRN_DEVICE_BUSY. Without a sync point the
    // runtime hasn't taken the sample, and the call can be repeated with the same arguments.
    const auto isRefused = [&] { return status > MFX_ERR_NONE && !point; };
    do {
        const TimeStamp start = GetCurrentTimeStamp();
        status = mDecoder->DecodeFrameAsync(&sample, &mSurfaces.At(work), &picture, &point);
        const TimeStamp end = GetCurrentTimeStamp();
        WENDRIX_TRACE(9, kCategory,
                      "Time for DecodeFrameAsync : " << ConvertToNanos(end) -
                                                            ConvertToNanos(start));
    } while (isRefused() && !mUse.IsClosed() && !mHasGPUStopped && busy.Wait());
    // A loop left because the session closed says nothing about the GPU; it counts as stopped when
    // the waiting has run out and the sample is still refused.
    if (isRefused() && busy.IsOver())
        mHasGPUStopped = true;

    const bool hasPicture = status >= MFX_ERR_NONE && point && picture;
    // The work surface goes back whether or not there is a picture. The picture may be in another
    // surface, which the pool learns of here and which is released after its copy.
    mSurfaces.PutBack(work, hasPicture ? picture : nullptr);
    if (hasPicture)
        return MFX_ERR_NONE; // a warning that comes with it doesn't matter
    // MFX_ERR_NONE without a picture would pass for success in Decode, which would then queue a
    // null surface or sync point.
    return status == MFX_ERR_NONE ? MFX_ERR_UNKNOWN : status;
}

// --- Pictures out ------------------------------------------------------------------------------

void DecodeSession::Synchronize(const PendingPicturePtr& picture) {
    mfxStatus status = MFX_ERR_ABORTED;
    {
        const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
        if (!visit)
            return;
        mSurfaces.BeginWait();
        status = Await(*picture);
        mSurfaces.EndWait(picture->surface);
    }
    // Await breaks off when the session closes, so the picture may be unfinished, and it is
    // dropped without an answer.
    if (mUse.IsClosed())
        return;
    const bool isDecoded = status == MFX_ERR_NONE;
    // A decoded picture that somebody wants keeps its surface until CopyNext is through with it;
    // the others give theirs back now.
    if (!isDecoded || !picture->request.pixels)
        mSurfaces.Release(picture->surface);
    if (!picture->request.pixels)
        return;
    const CodecErrorType answer = isDecoded ? CodecErrorType::None
                                            : Fail(kCategory, CodecErrorType::Failed,
                                                   "SyncOperation failed, sts = ", int32_t(status));
    {
        const std::scoped_lock lock(mSettledMutex);
        (isDecoded ? mDecoded : mAnswered).push_back({picture, answer});
    }
    PostDelivery();
}

// Asks in turns: an end doesn't wait for a GPU that has stopped.
mfxStatus DecodeSession::Await(const PendingPicture& picture) {
    // A sync that times out returns MFX_WRN_IN_EXECUTION, so closing is noticed after about 50 ms.
    // Once the GPU counts as stopped, the timeout is 0 and later pictures are asked for just once.
    constexpr mfxU32 kTurn = 50; // ms
    BusyWait busy;
    mfxStatus status = MFX_ERR_NONE;
    do
        status =
            MFXVideoCORE_SyncOperation(mSession.Get(), picture.point, mHasGPUStopped ? 0 : kTurn);
    while (status == MFX_WRN_IN_EXECUTION && !mUse.IsClosed() && !mHasGPUStopped && busy.Wait());
    if (status == MFX_WRN_IN_EXECUTION && busy.IsOver())
        mHasGPUStopped = true;
    return status;
}

// Each picture that comes to mDecoded or mAnswered has a delivery behind it.
void DecodeSession::PostDelivery() {
    auto task = [weak = weak_from_this()] {
        if (const auto session = weak.lock())
            session->Deliver();
    };
    // If the task is refused, this thread delivers, so that the picture doesn't stay behind in its
    // list.
    if (!CallAsyncImpl(mDeliverer, std::move(task), 0)) // the host's session is ending
        Deliver();
}

void DecodeSession::Deliver() {
    // Copies at most one picture and reports at most one, which need not be the picture it was
    // posted for. For a failed picture with mDecoded empty, the first step finds nothing and the
    // second one reports it.
    CopyNext(mPictures);
    ReportNext(mPictures);
}

// For threads that need a surface or a picture. The host's function runs elsewhere: it may want a
// lock that this thread holds.
bool DecodeSession::HelpToCopy(const PictureGroup& pictures) {
    if (!CopyNext(pictures))
        return false;
    // The picture's own delivery may have run during the copy and found it in neither list.
    // Without a new one nobody might report it.
    PostDelivery();
    return true;
}

// False when there is none to copy.
bool DecodeSession::CopyNext(const PictureGroup& pictures) {
    std::optional<SettledPicture> settled = TakeFirst(mDecoded, pictures);
    if (!settled)
        return false;
    const PendingPicture& picture = *settled->picture;
    {
        // Covers the copy and the release, so that the surfaces stay until both are done. If the
        // session has closed, the picture is dropped, and true says that one was taken.
        const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
        if (!visit)
            return true;
        settled->answer = Copy(*picture.surface, picture.request.pixels);
        mSurfaces.Release(picture.surface);
    }
    // Locked just for the push: the copy ran without the lock, so that other threads could use the
    // lists meanwhile.
    const std::scoped_lock lock(mSettledMutex);
    mAnswered.push_back(std::move(*settled));
    return true;
}

// False when there is none to report.
bool DecodeSession::ReportNext(const PictureGroup& pictures) {
    const std::optional<SettledPicture> settled = TakeFirst(mAnswered, pictures);
    if (!settled)
        return false;
    const PictureRequest& request = settled->picture->request;
    // In a closed session the picture is dropped without a call. The result is still true, because
    // the list has got shorter and a helping loop may find more.
    if (const SessionUse::Visit visit(mUse, SessionUse::Purpose::Completion); visit) {
        // Completion functions can nest: one that waits may report another picture on this thread,
        // which takes the counter from 1 to 2 and back.
        ++completionsOnThread;
        request.completion(settled->answer, request.pixels);
        --completionsOnThread;
    }
    return true;
}

std::optional<DecodeSession::SettledPicture>
DecodeSession::TakeFirst(SettledPictures& from, const PictureGroup& pictures) {
    const std::scoped_lock lock(mSettledMutex);
    // The search runs from the front, so the oldest entry of the group wins. With A of run 1
    // before B of run 2, run 2 gets B and the session gets A.
    const auto found = std::ranges::find_if(from, [&](const SettledPicture& settled) {
        return settled.picture->memberOfRun.IsIn(pictures) ||
               settled.picture->memberOfSession.IsIn(pictures);
    });
    if (found == from.end())
        return std::nullopt;
    SettledPicture taken = std::move(*found);
    from.erase(found);
    return taken;
}

CodecErrorType DecodeSession::Copy(const mfxFrameSurface1& surface, KPixHand pixels) {
    const std::optional<HostPicture> picture =
        DescribePicture(pixels, mSettings.width, mSettings.height);
    if (!picture)
        return Fail(kCategory, CodecErrorType::Failed,
                    "a frame that can't be written, or of another format or size");
    const bool isBiPlanar = picture->planes[1] && !picture->planes[2];
    if (isBiPlanar)
        WENDRIX_TRACE(7, "Vossel",
                      "Copying NV12 data to NV12/BiPlanar KPix at 0x"
                          << std::hex << uintptr_t(picture->planes[0]));
    // Empty means that the images leave this copy to the processor; false means that they tried
    // and failed, which is final.
    if (mImages)
        if (const std::optional<bool> isCopied = mImages->Copy(surface, *picture))
            return *isCopied ? CodecErrorType::None : CodecErrorType::Failed;
    if (isBiPlanar)
        TraceProcessorCopy(*picture, Tarvel::GetUnderlyingVideoFramePixelFormat(pixels));
    return CopyByProcessor(surface, *picture);
}

CodecErrorType DecodeSession::CopyByProcessor(const mfxFrameSurface1& surface,
                                              const HostPicture& picture) {
    const ReadWriteMemId reading(surface.Data.MemId, ReadWriteMemId::kRead);
    // LockFrame fills this with the addresses of the mapped surface, and UnlockFrame gets the same
    // description back.
    mfxFrameData memory{};
    if (!mAllocator) // the processor sees the surface as it is
        memory = surface.Data;
    else if (mAllocator->LockFrame(reading.Get(), &memory) != MFX_ERR_NONE)
        return Fail(kCategory, CodecErrorType::Failed, "no access to a surface");
    // Judged after the unlock, so that a failed copy doesn't leave the surface locked.
    const bool isCopied = CopySurface(surface.Info, memory, picture);
    if (mAllocator && mAllocator->UnlockFrame(reading.Get(), &memory) != MFX_ERR_NONE)
        return Fail(kCategory, CodecErrorType::Failed, "a surface stays locked");
    return isCopied ? CodecErrorType::None
                    : Fail(kCategory, CodecErrorType::Failed, "a frame with other chroma");
}

} // namespace Wendrix::IntelVPL
