// One encode, from its start to its finish. Nothing outlives it.
#pragma once

#include "NvidiaCodec/CudaContext.h"
#include "NvidiaCodec/EncodeCapability.h"
#include "NvidiaCodec/EncodeLibrary.h"
#include "NvidiaCodec/EncodeRequest.h"

#include <WinServices/Event.h>
#include <WinServices/OpenFile.h>

#include <chrono>
#include <memory>
#include <optional>
#include <vector>

namespace Wendrix::NvidiaCodec {

// One thread at a time. Answers are those of EncoderReports.h.
class NvidiaEncodeSession {
public:
    // Null when card, settings or output file refuse. Library and generation have to outlive the
    // session. `patience` is how long it waits for a picture before it gives up.
    static std::unique_ptr<NvidiaEncodeSession>
    Start(const EncodeLibrary& library, const NvidiaGeneration& generation,
          std::shared_ptr<const CudaContext> context, EncodeRequest request,
          std::chrono::milliseconds patience = std::chrono::seconds(20));

    // Pictures come out some pushes later. See Encoder::PushSingleFrame; 0 row bytes: rows without
    // padding. A refused picture leaves the session as it was. Once a picture is lost or the file
    // has a hole, every call answers so.
    int32_t Push(const void* pixels, int32_t rowBytes, int32_t width, int32_t height);

    // Writes what is left and closes the file. The last call but the destructor.
    int32_t Finish();

private:
    struct EncoderRelease {
        const NV_ENCODE_API_FUNCTION_LIST* functions;
        void operator()(void* encoder) const { functions->nvEncDestroyEncoder(encoder); }
    };
    // What the library has made for the session: each has an entry that takes it back.
    struct HandleRelease {
        void* encoder;
        NVENCSTATUS (*release)(void* encoder, void* handle);
        void operator()(void* handle) const { release(encoder, handle); }
    };
    using Handle = std::unique_ptr<void, HandleRelease>;
    struct EventRelease {
        void* encoder;
        const NV_ENCODE_API_FUNCTION_LIST* functions;
        uint32_t version;
        void operator()(void* event) const;
    };

    struct SurfaceRelease {
        const CudaContext* context;
        void operator()(void* address) const;
    };
    using SurfaceMemory = std::unique_ptr<void, SurfaceRelease>;

    // What a picture needs on its way. Used again once it is out.
    struct Slot {
        std::unique_ptr<void, EventRelease> event; // registered
        Handle bitstream;
        Handle surface;
        Handle mapped; // while the picture is on its way
    };

    NvidiaEncodeSession(const EncodeLibrary& library, const NvidiaGeneration& generation,
                        std::shared_ptr<const CudaContext> context, EncodeRequest request,
                        std::chrono::milliseconds patience);

    bool OpenEncoder();
    bool OpenOutputFile();
    // How many slots the session needs; empty when the library refuses the settings.
    std::optional<size_t> InitializeEncoder(const LargestSize& largest);
    bool AllocateSurfaces(size_t count);
    bool AddSlot(size_t index);

    bool CopyToSurface(const void* pixels, size_t rowBytes, size_t slot) const;
    bool Submit(size_t slot);
    void CollectUpTo(int64_t picture);
    int32_t Collect(size_t slot);
    int32_t WritePicture(size_t slot);
    void TraceSpeed() const;

    size_t SlotOf(int64_t picture) const { return size_t(picture) % mSlots.size(); }
    size_t RowWidth() const { return size_t(mRequest.width) * (mRequest.is10Bit ? 2 : 1); }
    // Chroma follows luma, at the same pitch.
    size_t RowsOfBothPlanes() const { return size_t(mRequest.height) + (mRequest.height + 1) / 2; }
    NV_ENC_BUFFER_FORMAT SurfaceFormat() const {
        return mRequest.is10Bit ? NV_ENC_BUFFER_FORMAT_YUV420_10BIT : NV_ENC_BUFFER_FORMAT_NV12;
    }

    const NV_ENCODE_API_FUNCTION_LIST& mFunctions;
    const NvidiaGeneration& mGeneration;
    const EncodeRequest mRequest;
    const std::chrono::milliseconds mPatience;
    WinServices::FileOwner mFile;

    // In the order in which they are made: the encoder may read surfaces and set events until it
    // is destroyed.
    std::shared_ptr<const CudaContext> mContext;
    std::vector<SurfaceMemory> mSurfaces;
    size_t mSurfacePitch = 0;
    std::vector<std::unique_ptr<WinServices::Event>> mEvents;
    std::unique_ptr<void, EncoderRelease> mEncoder;
    std::vector<Slot> mSlots;

    int64_t mPicturesSent = 0;
    int64_t mPicturesWritten = 0;
    std::chrono::steady_clock::time_point mFirstPush;
    int32_t mFailure = 0; // the answer from now on
};

} // namespace Wendrix::NvidiaCodec
