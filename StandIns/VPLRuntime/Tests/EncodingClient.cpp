#include "EncodingClient.h"

#include "SurfacePicture.h"

#include <atomic>
#include <chrono>
#include <thread>

using namespace FFmpegBridge;

namespace {

constexpr mfxU16 kAsyncDepth = 6;
constexpr size_t kBuffers = 2 * kAsyncDepth;

constexpr mfxU16 RoundUp(int size, int unit) {
    return mfxU16((size + unit - 1) / unit * unit);
}

// Tries again while the hardware is busy.
template<class Call>
mfxStatus Insist(const Call& call) {
    mfxStatus status = call();
    for (; status == MFX_WRN_DEVICE_BUSY; status = call())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return status;
}

} // namespace

mfxVideoParam EncodingClient::Parameters(mfxU32 codec, int width, int height) {
    mfxVideoParam parameters{};
    parameters.IOPattern = MFX_IOPATTERN_IN_VIDEO_MEMORY;
    parameters.mfx.CodecId = codec;
    parameters.mfx.TargetUsage = MFX_TARGETUSAGE_BEST_SPEED;
    parameters.mfx.RateControlMethod = MFX_RATECONTROL_VBR;
    parameters.mfx.TargetKbps = 1000;
    parameters.mfx.MaxKbps = 2000;
    parameters.mfx.GopPicSize = 10;
    mfxFrameInfo& frames = parameters.mfx.FrameInfo;
    frames.FourCC = MFX_FOURCC_NV12;
    frames.ChromaFormat = MFX_CHROMAFORMAT_YUV420;
    frames.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
    frames.FrameRateExtN = 25;
    frames.FrameRateExtD = 1;
    frames.Width = RoundUp(width, 16);
    frames.Height = RoundUp(height, 32);
    frames.CropW = mfxU16(width);
    frames.CropH = mfxU16(height);
    return parameters;
}

EncodingClient::EncodingClient(ID3D11Device* device, const mfxVideoParam& parameters,
                               std::optional<mfxFrameInfo> input)
    : mParameters(parameters), mInput(input), mPool(device), mSession(OpenSession(device)) {
    status = Start();
}

void EncodingClient::Close() {
    if (!mSession.session)
        return;
    MFXVideoENCODE_Close(mSession);
    MFXVideoVPP_Close(mSession);
    mWaiting.clear();
    mEncoderSurfaces.clear();
    mInputSurfaces.clear();
    mSession.session.reset();
}

mfxStatus EncodingClient::Allocate(mfxFrameAllocRequest request, Surfaces& surfaces) {
    request.NumFrameSuggested = mfxU16(request.NumFrameSuggested + kAsyncDepth - 1);
    mfxFrameAllocResponse response{};
    if (const auto result = mAllocator.Alloc(mAllocator.pthis, &request, &response))
        return result;
    surfaces.resize(response.NumFrameActual);
    for (size_t i = 0; i < surfaces.size(); ++i) {
        surfaces[i].Info = request.Info;
        surfaces[i].Data.MemId = response.mids[i];
    }
    return MFX_ERR_NONE;
}

mfxStatus EncodingClient::Start() {
    if (mSession.status != MFX_ERR_NONE)
        return mSession.status;
    if (const auto result = MFXVideoCORE_SetFrameAllocator(mSession, &mAllocator))
        return result;
    mfxFrameAllocRequest request{};
    if (const auto result = MFXVideoENCODE_QueryIOSurf(mSession, &mParameters, &request))
        return result;
    if (const auto result = Allocate(request, mEncoderSurfaces))
        return result;
    if (const auto result = MFXVideoENCODE_Init(mSession, &mParameters))
        return result;
    if (!mInput)
        return MFX_ERR_NONE;

    mfxVideoParam scaling{};
    scaling.IOPattern = MFX_IOPATTERN_IN_VIDEO_MEMORY | MFX_IOPATTERN_OUT_VIDEO_MEMORY;
    scaling.vpp.In = *mInput;
    scaling.vpp.Out = mParameters.mfx.FrameInfo;
    mfxFrameAllocRequest requests[2]{};
    if (const auto result = MFXVideoVPP_QueryIOSurf(mSession, &scaling, requests))
        return result;
    if (const auto result = Allocate(requests[0], mInputSurfaces))
        return result;
    return MFXVideoVPP_Init(mSession, &scaling);
}

mfxFrameSurface1* EncodingClient::FindFree(Surfaces& surfaces) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (std::chrono::steady_clock::now() < deadline) {
        for (mfxFrameSurface1& surface : surfaces)
            if (std::atomic_ref(surface.Data.Locked).load() == 0)
                return &surface;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return nullptr;
}

mfxStatus EncodingClient::Push(const Draw& draw) {
    mfxFrameSurface1* const surface = FindFree(mEncoderSurfaces);
    if (!mInput) {
        draw(LayOutSurface(*surface, mPool));
        return EncodeNext(surface);
    }
    mfxFrameSurface1* const input = FindFree(mInputSurfaces);
    draw(LayOutSurface(*input, mPool));
    mfxSyncPoint point = nullptr;
    const mfxStatus scaled = Insist(
        [&] { return MFXVideoVPP_RunFrameVPPAsync(mSession, input, surface, nullptr, &point); });
    return scaled == MFX_ERR_NONE ? EncodeNext(surface) : scaled;
}

mfxStatus EncodingClient::EncodeNext(mfxFrameSurface1* surface) {
    if (mWaiting.size() == kBuffers)
        if (const auto result = WriteFirst())
            return result;
    Buffer& buffer = mWaiting.emplace_back();
    buffer.memory.resize(LargestPicture() * size_t(1000));
    buffer.stream.Data = buffer.memory.data();
    buffer.stream.MaxLength = mfxU32(buffer.memory.size());
    const mfxStatus result = Insist([&] { return Encode(surface, buffer.stream, buffer.point); });
    if (result != MFX_ERR_NONE)
        mWaiting.pop_back();
    return surface && result == MFX_ERR_MORE_DATA ? MFX_ERR_NONE : result;
}

mfxStatus EncodingClient::WriteFirst() {
    const Buffer& buffer = mWaiting.front();
    if (const auto result = Wait(buffer.point))
        return result;
    pictures.emplace_back(buffer.stream.Data, buffer.stream.Data + buffer.stream.DataLength);
    mWaiting.pop_front();
    return MFX_ERR_NONE;
}

mfxStatus EncodingClient::Finish() {
    mfxStatus result = MFX_ERR_NONE;
    while (result == MFX_ERR_NONE)
        result = EncodeNext(nullptr);
    if (result != MFX_ERR_MORE_DATA)
        return result;
    while (!mWaiting.empty())
        if ((result = WriteFirst()) != MFX_ERR_NONE)
            return result;
    return MFX_ERR_NONE;
}

mfxU32 EncodingClient::LargestPicture() const {
    mfxVideoParam used{};
    MFXVideoENCODE_GetVideoParam(mSession, &used);
    return mfxU32(used.mfx.BufferSizeInKB) * std::max<mfxU16>(used.mfx.BRCParamMultiplier, 1);
}
