// Decodes as a codec does: a surface for each sample, kept until its picture was looked at.
#pragma once

#include "Dispatcher.h"
#include "TexturePool.h"

#include <FFmpegBridge/Picture.h>
#include <TestFilms/VideoSamples.h>

#include <span>
#include <vector>

enum class Memory : uint8_t { Video, System };

class DecodingClient {
public:
    // `status` is the answer of the first step that failed.
    DecodingClient(ID3D11Device* device, FFmpegBridge::VideoCodec codec,
                   std::span<const uint8_t> parameterSets, Memory memory = Memory::Video);
    ~DecodingClient();

    struct Submitted {
        mfxStatus status;
        mfxFrameSurface1* surface = nullptr;
        mfxSyncPoint point = nullptr;
    };
    // One call, with a surface that nobody uses.
    Submitted Submit(std::span<const uint8_t> sample);
    // Tries again while the runtime is busy.
    Submitted SubmitPatiently(std::span<const uint8_t> sample);
    mfxStatus Wait(const Submitted& submitted, mfxU32 milliseconds = 60000);
    // The picture as it lies in the surface, which is free again once Release was called.
    FFmpegBridge::PictureView Look(const mfxFrameSurface1& surface) const;
    void Release(const mfxFrameSurface1* surface) { std::erase(mInUse, surface); }

    const mfxFrameInfo& Info() const { return mParameters.mfx.FrameInfo; }

    mfxStatus status = MFX_ERR_NONE;

private:
    mfxStatus Start(std::span<const uint8_t> parameterSets);
    mfxFrameSurface1* FindFreeSurface();

    TexturePool mPool;
    mfxFrameAllocator mAllocator = mPool.Callbacks();
    DispatchedSession mSession;
    mfxVideoParam mParameters{};
    std::vector<std::vector<uint8_t>> mSystemMemory;
    std::vector<mfxFrameSurface1> mSurfaces;
    std::vector<const mfxFrameSurface1*> mInUse;
};
