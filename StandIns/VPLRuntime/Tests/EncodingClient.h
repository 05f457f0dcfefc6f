// Encodes as a codec does: a ring of buffers, each written out before it is used again.
#pragma once

#include "Dispatcher.h"
#include "TexturePool.h"

#include <FFmpegBridge/Picture.h>

#include <deque>
#include <functional>
#include <optional>
#include <vector>

class EncodingClient {
public:
    static mfxVideoParam Parameters(mfxU32 codec, int width, int height);

    // `status` is the answer of the first step that failed. Frames of another size are scaled.
    EncodingClient(ID3D11Device* device, const mfxVideoParam& parameters,
                   std::optional<mfxFrameInfo> input = std::nullopt);
    ~EncodingClient() { Close(); }
    void Close();

    // Draws into a free surface and hands it in, patiently.
    using Draw = std::function<void(const FFmpegBridge::PictureTarget&)>;
    mfxStatus Push(const Draw& draw);
    mfxStatus Finish();

    // A single call, for tests of its answers.
    mfxStatus Encode(mfxFrameSurface1* surface, mfxBitstream& output, mfxSyncPoint& point) {
        return MFXVideoENCODE_EncodeFrameAsync(mSession, nullptr, surface, &output, &point);
    }
    mfxFrameSurface1* FindFreeSurface() { return FindFree(mEncoderSurfaces); }
    mfxStatus Wait(mfxSyncPoint point, mfxU32 milliseconds = 60000) {
        return MFXVideoCORE_SyncOperation(mSession, point, milliseconds);
    }
    mfxU32 LargestPicture() const;

    mfxStatus status = MFX_ERR_NONE;
    std::vector<std::vector<uint8_t>> pictures; // coded, in their order

private:
    struct Buffer {
        std::vector<uint8_t> memory;
        mfxBitstream stream{};
        mfxSyncPoint point = nullptr;
    };
    using Surfaces = std::vector<mfxFrameSurface1>;

    mfxStatus Start();
    mfxStatus Allocate(mfxFrameAllocRequest request, Surfaces& surfaces);
    static mfxFrameSurface1* FindFree(Surfaces& surfaces);
    mfxStatus EncodeNext(mfxFrameSurface1* surface);
    mfxStatus WriteFirst();

    mfxVideoParam mParameters;
    const std::optional<mfxFrameInfo> mInput;
    TexturePool mPool;
    mfxFrameAllocator mAllocator = mPool.Callbacks();
    DispatchedSession mSession;
    Surfaces mEncoderSurfaces;
    Surfaces mInputSurfaces; // of the video processing
    std::deque<Buffer> mWaiting;
};
