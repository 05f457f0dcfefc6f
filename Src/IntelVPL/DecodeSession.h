// From a successful BeginDecompression to the next one, or to the decoder's end: the runtime's
// session, its surfaces, and the tasks that bring pictures to the host's frames.
#pragma once

#include "Hardware/HWDecoderSlot.h"
#include "IntelVPL/PictureGroup.h"
#include "IntelVPL/RuntimeSession.h"
#include "IntelVPL/SessionUse.h"
#include "IntelVPL/SurfaceImages.h"
#include "IntelVPL/SurfacePool.h"
#include "IntelVPL/SysMemParams.h"
#include "Wendrix/DecompressorBase.h"
#include "Wendrix/IntelD3D11Context.h"

#include <quoncore/threads.h>
#include <vpl/mfxvideo++.h>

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
    // One task at a time runs on the executor.
    DecodeSession(const SessionSettings& settings, std::shared_ptr<IntelD3D11Context> device,
                  quoncore::threads::AsyncExecutorPtr executor, Hardware::HWDecoderSlot slot);
    ~DecodeSession();

    // With the stream's parameter sets, after start codes. After a failure nothing is left but the
    // object.
    mfxStatus Start(std::span<const std::byte> parameterSets);
    // Lets the pictures that are on their way arrive first. Called in a completion function, it
    // drops them.
    void Finish();
    // Returns when nobody writes into a frame any more, and no completion function runs but the
    // caller's own.
    void End();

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
        bool isDecoded;
    };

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

    mfxStatus DecodeInto(uint32_t surface, mfxBitstream& sample, mfxFrameSurface1*& picture,
                         mfxSyncPoint& point);
    void Synchronize(const PendingPicturePtr& picture);
    std::optional<SettledPicture> TakeSettled(const PictureGroup& pictures);
    bool DeliverNext(const PictureGroup& pictures);
    bool HelpToDeliver(const PictureGroup& pictures);
    void Complete(const PendingPicture& picture, CodecErrorType answer);
    CodecErrorType Copy(const mfxFrameSurface1& surface, KPixHand pixels);
    CodecErrorType CopyByProcessor(const mfxFrameSurface1& surface, const HostPicture& picture);

    const SessionSettings mSettings;
    const std::shared_ptr<IntelD3D11Context> mDevice;
    const quoncore::threads::AsyncExecutorPtr mExecutor;
    Hardware::HWDecoderSlot mSlot;
    const PictureGroup mPictures;
    SessionUse mUse;

    RuntimeSession mSession{"IntelVPLDecoder"};
    std::unique_ptr<MFXVideoDECODE> mDecoder;
    mfxVideoParam mParameters{};
    std::shared_ptr<MFXFrameAllocator> mAllocator; // empty with surfaces in system memory
    mfxFrameAllocResponse mAllocated{};
    std::optional<SysMemParams> mSystemMemory;
    std::unique_ptr<SurfaceImages> mImages; // empty where the processor copies everything
    SurfacePool mSurfaces;
    std::mutex mSettledMutex;
    std::deque<SettledPicture> mSettled; // in the order of their samples
};

} // namespace Wendrix::IntelVPL
