/*
 * Feeds compressed samples to the Intel runtime's asynchronous decoder and brings the pictures
 * into the host's frames. Decode takes a work surface, submits the sample and queues Synchronize,
 * which waits for the picture and puts it into mSettled; a further task takes it from there,
 * copies it and calls the host's completion function. The list has its own mutex, and mUse lets
 * the steps in as visits, so that a step refused after the session has closed gives up. A
 * completion function that waits delivers pictures on its own thread meanwhile.
 */
#include "IntelVPL/DecodeSession.h"

#include "Framework/Failure.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/SurfaceCopy.h"

#include <Plexar/Format.h>
#include <quoncore/timer.h>
#include <Tarvel/KPix.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace Wendrix::IntelVPL {

using Framework::Fail;
using quoncore::threads::AsyncExecutorPtr;

namespace {

constexpr char kCategory[] = "IntelVPLDecoder";

// Those that are running, of all sessions.
thread_local int completionsOnThread = 0;

// The stream borrows the sample's memory and owns nothing. The flag tells the runtime that a whole
// frame is there, so it needn't look for the start of the next one before it decodes.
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
    WENDRIX_TRACE(5, "Vossel", "nFrame == " << 0 << ", Failed to decode frame, recoverable?");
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
                             std::shared_ptr<IntelD3D11Context> device, AsyncExecutorPtr executor,
                             Hardware::HWDecoderSlot slot)
    : mSettings(settings), mDevice(std::move(device)), mExecutor(std::move(executor)),
      mSlot(std::move(slot)) {}

DecodeSession::~DecodeSession() {
    End();
}

void DecodeSession::Finish() {
    // Inside a completion function the wait is skipped: the picture being completed stays in the
    // group until that function returns, so the wait could not end.
    if (!mUse.IsInCompletion())
        WaitFor(mPictures);
    End();
}

void DecodeSession::WaitFor(const PictureGroup& pictures) {
    // Between pauses of 2 ms a thread inside a completion function delivers one picture of the
    // group itself; on other threads the loop just waits on.
    constexpr std::chrono::milliseconds kPause{2};
    while (!pictures.WaitUntilEmpty(kPause))
        HelpToDeliver(pictures);
}

void DecodeSession::End() {
    // Closing comes first, because decoding and copying use what Release takes away. The
    // destructor comes here even after Finish has, so a second call must do no harm.
    mUse.Close();
    Release();
}

// --- Samples in --------------------------------------------------------------------------------

CodecErrorType DecodeSession::Decode(std::span<const std::byte> sample,
                                     const PictureRequest& request, const PictureGroup& run) {
    // Held until the function returns, so that the decoder and the surfaces stay while it uses
    // them. The size check protects the cast to 32 bits in DescribeSample: 4294967296 bytes would
    // become a length of 0.
    const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
    if (!visit || sample.size() > std::numeric_limits<mfxU32>::max())
        return CodecErrorType::Failed;

    mfxBitstream stream = DescribeSample(sample);
    mfxFrameSurface1* surface = nullptr;
    mfxSyncPoint point = nullptr;
    // This value lets the loop start. With 8 surfaces it makes at most 9 tries, as the comparison
    // with the size includes equality.
    mfxStatus status = MFX_ERR_MORE_SURFACE;
    // The runtime may keep a surface and ask for one more, but never for more than there are.
    for (size_t tries = 0; status == MFX_ERR_MORE_SURFACE && tries <= mSurfaces.Size(); ++tries) {
        // While no surface is free, the callback can deliver a settled picture, which releases the
        // surface that it occupies.
        const std::optional<uint32_t> work =
            mSurfaces.Take(mUse, [this] { return HelpToDeliver(mPictures); });
        if (!work) {
            WENDRIX_TRACE(6, kCategory, "Failed to allocate free surface for decoder");
            return CodecErrorType::FallBackToSoftware;
        }
        status = DecodeInto(*work, stream, surface, point);
    }

    // The runtime wants more input before it gives out a picture. That is no failure if nobody
    // asked for this one; with pixels it is reported below.
    if (status == MFX_ERR_MORE_DATA && !request.pixels)
        return CodecErrorType::None;
    if (status != MFX_ERR_NONE)
        return ReportRefusedSample(status);
    // From here on the picture counts as a member of the run and of the session, until the last
    // reference to it goes.
    const auto pending =
        std::make_shared<const PendingPicture>(point, surface, request, run, mPictures);
    auto task = [weak = weak_from_this(), pending] {
        if (const auto session = weak.lock())
            session->Synchronize(pending);
    };
    // If the task is refused, the completion function hears of the failure right here, on the
    // caller's thread, and so the return value doesn't report it again.
    if (!CallAsyncImpl(mExecutor, std::move(task), 0))
        Complete(*pending, CodecErrorType::Failed);
    return CodecErrorType::None;
}

// Until the runtime has taken the sample, or refuses it.
mfxStatus DecodeSession::DecodeInto(uint32_t work, mfxBitstream& sample, mfxFrameSurface1*& picture,
                                    mfxSyncPoint& point) {
    using namespace quoncore::utility::HighPrecisionTime;
    BusyWait busy;
    mfxStatus status = MFX_ERR_NONE;
    // Positive statuses are warnings, such as MFX_WRN_DEVICE_BUSY. Without a sync point the sample
    // hasn't been taken, so the same call is repeated until it is, the session closes or the
    // waiting runs out.
    do {
        const TimeStamp start = GetCurrentTimeStamp();
        status = mDecoder->DecodeFrameAsync(&sample, &mSurfaces.At(work), &picture, &point);
        const TimeStamp end = GetCurrentTimeStamp();
        WENDRIX_TRACE(9, kCategory,
                      "Time for DecodeFrameAsync : " << ConvertToNanos(end) -
                                                            ConvertToNanos(start));
    } while (status > MFX_ERR_NONE && !point && !mUse.IsClosed() && busy.Wait());

    const bool hasPicture = status >= MFX_ERR_NONE && point && picture;
    // The picture may be in another surface than the one handed in as work. The pool learns of it
    // here, and Complete or Synchronize releases it later.
    mSurfaces.PutBack(work, hasPicture ? picture : nullptr);
    if (hasPicture)
        return MFX_ERR_NONE; // a warning that comes with it doesn't matter
    // Success without a picture must not reach Decode as MFX_ERR_NONE, or it would queue a task
    // with a null surface or sync point.
    return status == MFX_ERR_NONE ? MFX_ERR_UNKNOWN : status;
}

// --- Pictures out ------------------------------------------------------------------------------

void DecodeSession::Synchronize(const PendingPicturePtr& picture) {
    constexpr mfxU32 kPatience = 60000; // ms
    mfxStatus status = MFX_ERR_ABORTED;
    {
        const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
        if (!visit)
            return;
        status = MFXVideoCORE_SyncOperation(mSession.Get(), picture->point, kPatience);
    }
    // Even a picture that nobody wants had to be waited for, since the runtime writes to its
    // surface until then.
    if (!picture->request.pixels)
        return mSurfaces.Release(picture->surface);
    {
        const std::scoped_lock lock(mSettledMutex);
        mSettled.push_back({picture, status == MFX_ERR_NONE});
    }
    // Also a failure goes there: the host's functions would keep this thread from later pictures.
    auto task = [weak = weak_from_this()] {
        if (const auto session = weak.lock())
            session->DeliverNext(session->mPictures);
    };
    // If this task is refused, one picture is still answered: the first in the list, which need
    // not be the one just added.
    if (!CallAsyncImpl(quoncore::threads::CreatePreTerminationExecutor(), std::move(task), 0))
        if (const auto settled = TakeSettled(mPictures))
            Complete(*settled->picture, CodecErrorType::Failed);
}

// The first of the group.
std::optional<DecodeSession::SettledPicture>
DecodeSession::TakeSettled(const PictureGroup& pictures) {
    // A picture is found through its run or its session. With A of run 1 before B of run 2, asking
    // for run 2 takes B and leaves A, while asking for the session takes A. The lock ends here,
    // before copying or calling the host.
    const std::scoped_lock lock(mSettledMutex);
    const auto found = std::ranges::find_if(mSettled, [&](const SettledPicture& settled) {
        return settled.picture->memberOfRun.IsIn(pictures) ||
               settled.picture->memberOfSession.IsIn(pictures);
    });
    if (found == mSettled.end())
        return std::nullopt;
    SettledPicture taken = std::move(*found);
    mSettled.erase(found);
    return taken;
}

// For completion functions that wait: they may have all the threads that bring pictures otherwise.
bool DecodeSession::HelpToDeliver(const PictureGroup& pictures) {
    return completionsOnThread > 0 && DeliverNext(pictures);
}

// False when there is none to deliver.
bool DecodeSession::DeliverNext(const PictureGroup& pictures) {
    const std::optional<SettledPicture> settled = TakeSettled(pictures);
    if (!settled)
        return false;
    const PendingPicture& picture = *settled->picture;
    CodecErrorType answer = CodecErrorType::Failed;
    if (settled->isDecoded) {
        const SessionUse::Visit visit(mUse, SessionUse::Purpose::Work);
        // The session has closed meanwhile: the picture is dropped without an answer, and true
        // says that one was taken from the list.
        if (!visit)
            return true;
        const SurfacePool::Copying copying(mSurfaces);
        answer = Copy(*picture.surface, picture.request.pixels);
    }
    // A picture that failed to decode skips the copy and arrives here with Failed.
    Complete(picture, answer);
    return true;
}

void DecodeSession::Complete(const PendingPicture& picture, CodecErrorType answer) {
    // Released before the host's function runs, so that a Decode called from there can use the
    // surface again.
    mSurfaces.Release(picture.surface);
    if (!picture.request.pixels)
        return;
    if (const SessionUse::Visit visit(mUse, SessionUse::Purpose::Completion); visit) {
        // A counter, not a flag: a completion function that waits may deliver another picture on
        // this thread, which takes it from 1 to 2 and back to 1.
        ++completionsOnThread;
        picture.request.completion(answer, picture.request.pixels);
        --completionsOnThread;
    }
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
    // An empty result means that the images didn't take on this copy, and the processor does it.
    // False is a failure, and no second way is tried.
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
    mfxFrameData memory{};
    if (!mAllocator) // the processor sees the surface as it is
        memory = surface.Data;
    else if (mAllocator->LockFrame(reading.Get(), &memory) != MFX_ERR_NONE)
        return Fail(kCategory, CodecErrorType::Failed, "no access to a surface");
    // The result is kept until the surface is unlocked, so that a failed copy doesn't leave it
    // locked. A failed unlock counts as a failure even after a good copy.
    const bool isCopied = CopySurface(surface.Info, memory, picture);
    if (mAllocator && mAllocator->UnlockFrame(reading.Get(), &memory) != MFX_ERR_NONE)
        return Fail(kCategory, CodecErrorType::Failed, "a surface stays locked");
    return isCopied ? CodecErrorType::None
                    : Fail(kCategory, CodecErrorType::Failed, "a frame with other chroma");
}

} // namespace Wendrix::IntelVPL
