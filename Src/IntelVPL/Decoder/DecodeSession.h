// From a successful BeginDecompression to the next one, or to the decoder's end: the runtime's
// session, its surfaces, and the tasks that bring pictures to the host's frames.
#pragma once

#include "Hardware/H264SampleFilter.h"
#include "Hardware/HWDecoderSlot.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/Decoder/PictureGroup.h"
#include "IntelVPL/Decoder/SessionUse.h"
#include "IntelVPL/Decoder/SurfacePool.h"
#include "IntelVPL/Decoder/SysMemParams.h"
#include "IntelVPL/RuntimeSession.h"
#include "IntelVPL/SurfaceImages.h"
#include "Wendrix/DecompressorBase.h"
#include "Wendrix/IntelD3D11Context.h"

#include <quoncore/threads.h>
#include <vpl/mfxvideo++.h>

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

namespace Wendrix::IntelVPL {

struct SessionSettings {
    bool isHEVC = false;
    int width = 0; // as the host knows the stream
    int height = 0;
    quonmediatypes::PixelFormat format;
    bool useSystemMemory = false; // surfaces in host memory instead of the GPU's
};

// Where a sample's picture goes, and who hears of it. Without pixels nobody does.
struct PictureRequest {
    DecompressorBase::Completion completion;
    KPixHand pixels = nullptr;
};

// Tasks hold weak references to it: of a session that has ended no frame is completed.
class DecodeSession : public std::enable_shared_from_this<DecodeSession> {
public:
    DecodeSession(const SessionSettings& settings, std::shared_ptr<IntelD3D11Context> device,
                  Hardware::HWDecoderSlot slot);
    ~DecodeSession();

    // With the stream's parameter sets, after start codes. After a failure nothing is left but the
    // object.
    mfxStatus Start(std::span<const std::byte> parameterSets);
    // Takes no more samples, and lets the pictures that are on their way arrive. Called in a
    // completion function, it drops them.
    void Finish();
    // Returns when nobody writes into a frame any more; a completion function may still be running.
    void End();

    // Of H.264: whether no other picture needs this one. Wants every sample, in decoding order.
    bool IsDroppable(std::span<const std::byte> sample);
    // None: the picture will come, or nobody wants it. It belongs to the run until it is there.
    CodecErrorType Decode(std::span<const std::byte> sample, const PictureRequest& request,
                          const PictureGroup& run);
    // Until they are there, or dropped.
    void WaitFor(const PictureGroup& pictures);

private:
    // A picture that the runtime is working on, or that is being copied.
    struct PendingPicture {
        const mfxSyncPoint point;
        mfxFrameSurface1* const surface;
        const PictureRequest request;
        const PictureGroup::Member memberOfRun, memberOfSession;

        PendingPicture(mfxSyncPoint itsPoint, mfxFrameSurface1* itsSurface,
                       const PictureRequest& itsRequest, const PictureGroup& run,
                       const PictureGroup& session)
            : point(itsPoint), surface(itsSurface), request(itsRequest), memberOfRun(run),
              memberOfSession(session) {}
    };
    using PendingPicturePtr = std::shared_ptr<const PendingPicture>;
    // The runtime has finished with it.
    struct SettledPicture {
        PendingPicturePtr picture;
        CodecErrorType answer = CodecErrorType::None; // so far
    };
    using SettledPictures = std::deque<SettledPicture>; // in the order of their samples

    // The steps of a start.
    mfxStatus OpenSession();
    mfxStatus CheckVersionForHEVC() const;
    mfxStatus ReadHeader(std::span<const std::byte> parameterSets);
    mfxStatus CheckPlatformForHEVC(uint16_t codeName) const;
    mfxStatus CheckStream() const;
    std::shared_ptr<IVFA> FindFrameCopier(uint16_t codeName) const;
    mfxStatus CreateSurfaces(const std::shared_ptr<IVFA>& copier);
    mfxStatus AllocateOnGPU(mfxFrameAllocRequest& request);
    mfxStatus AllocateInSystemMemory(const mfxFrameAllocRequest& request);
    mfxStatus InitializeDecoder();
    void Release();

    mfxStatus DecodeInto(uint32_t surface, mfxBitstream& sample, BusyWait& busy,
                         mfxFrameSurface1*& picture, mfxSyncPoint& point);
    void Synchronize(const PendingPicturePtr& picture);
    mfxStatus Await(const PendingPicture& picture);
    void PostDelivery();
    void Deliver();
    bool HelpToCopy(const PictureGroup& pictures);
    bool CopyNext(const PictureGroup& pictures);
    bool ReportNext(const PictureGroup& pictures);
    std::optional<SettledPicture> TakeFirst(SettledPictures& from, const PictureGroup& pictures);
    CodecErrorType Copy(const mfxFrameSurface1& surface, KPixHand pixels);
    CodecErrorType CopyByProcessor(const mfxFrameSurface1& surface, const HostPicture& picture);

    const SessionSettings mSettings;
    const std::shared_ptr<IntelD3D11Context> mDevice;
    // Threads of its own: the host's tasks may hold all those of a shared executor, and wait there
    // for their pictures. One waits for the GPU; the others copy pictures and run the host's
    // functions, which may hold them as long as they like.
    const quoncore::threads::AsyncExecutorPtr mSynchronizer =
        quoncore::threads::CreateSubExecutor(quoncore::threads::CreateIOBoundExecutor(), 1);
    const quoncore::threads::AsyncExecutorPtr mDeliverer =
        quoncore::threads::CreateIOBoundExecutor();
    Hardware::HWDecoderSlot mSlot;
    const PictureGroup mPictures;
    SessionUse mUse;
    std::atomic<bool> mIsFinishing = false;
    std::atomic<bool> mHasGPUStopped = false; // nobody waits for it again

    RuntimeSession mSession{"IntelVPLDecoder"};
    std::unique_ptr<MFXVideoDECODE> mDecoder;
    mfxVideoParam mParameters{};
    std::shared_ptr<MFXFrameAllocator> mAllocator; // empty with surfaces in system memory
    mfxFrameAllocResponse mAllocated{};
    std::optional<SysMemParams> mSystemMemory;
    std::unique_ptr<SurfaceImages> mImages; // empty where the processor copies everything
    SurfacePool mSurfaces;
    std::mutex mFilterMutex;
    Hardware::H264SampleFilter mFilter;
    std::mutex mSettledMutex;
    SettledPictures mDecoded; // still in their surfaces
    SettledPictures mAnswered;
};

} // namespace Wendrix::IntelVPL
