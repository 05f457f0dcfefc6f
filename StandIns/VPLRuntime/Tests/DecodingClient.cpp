/*
 * Plays the part of a program that decodes with the runtime. The constructor opens a session and
 * lets Start read the header, provide surfaces and start the decoder; what came of it stays in
 * `status`, and Submit hands that back instead of decoding if it was an error. Each submitted
 * sample gets a surface that neither the runtime nor the client is using. Wait then fetches the
 * result, after which Look can show the picture.
 */
#include "DecodingClient.h"

#include "SurfacePicture.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

using namespace FFmpegBridge;

namespace {

mfxBitstream SampleOf(std::span<const uint8_t> bytes) {
    mfxBitstream sample{};
    // The C struct wants a pointer that isn't const. Nothing is copied, so the bytes have to
    // outlive the call that gets the sample.
    sample.Data = const_cast<mfxU8*>(bytes.data());
    sample.DataLength = sample.MaxLength = mfxU32(bytes.size());
    sample.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;
    return sample;
}

} // namespace

DecodingClient::DecodingClient(ID3D11Device* device, VideoCodec codec,
                               std::span<const uint8_t> parameterSets, Memory memory)
    : mPool(device), mSession(OpenSession(device)) {
    // Codec and memory pattern are set before Start, whose first call already reads the
    // parameters.
    mParameters.mfx.CodecId = codec == VideoCodec::HEVC ? MFX_CODEC_HEVC : MFX_CODEC_AVC;
    mParameters.IOPattern =
        memory == Memory::Video ? MFX_IOPATTERN_OUT_VIDEO_MEMORY : MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    status = Start(parameterSets);
}

DecodingClient::~DecodingClient() {
    // Also closes after a Start that failed halfway; only without a session is there nothing to
    // close.
    if (mSession.session)
        MFXVideoDECODE_Close(mSession);
}

mfxStatus DecodingClient::Start(std::span<const uint8_t> parameterSets) {
    if (mSession.status != MFX_ERR_NONE)
        return mSession.status;
    mfxBitstream header = SampleOf(parameterSets);
    // Fills in the frame description on which the surfaces below depend. Any status but 0 ends the
    // start here, warnings included.
    if (const auto result = MFXVideoDECODE_DecodeHeader(mSession, &header, &mParameters))
        return result;
    // Pictures are to come in the order in which they are decoded, so that none is held back for
    // display order.
    mParameters.mfx.DecodedOrder = 1;
    const bool isInVideoMemory = mParameters.IOPattern == MFX_IOPATTERN_OUT_VIDEO_MEMORY;
    // The runtime finds textures by their memory ids through this allocator, so it is set before
    // the decoder starts. System memory does without.
    if (isInVideoMemory)
        if (const auto result = MFXVideoCORE_SetFrameAllocator(mSession, &mAllocator))
            return result;
    mfxFrameAllocRequest request{};
    if (const auto result = MFXVideoDECODE_QueryIOSurf(mSession, &mParameters, &request))
        return result;
    mfxFrameAllocResponse response{};
    if (isInVideoMemory)
        if (const auto result = mAllocator.Alloc(mAllocator.pthis, &request, &response))
            return result;

    const mfxFrameInfo& info = mParameters.mfx.FrameInfo;
    // Enough for the widest sample of each layout: two bytes per pixel for NV12 and P010, four for
    // Y210. A width of 1920 gives 3840 or 7680.
    const size_t pitch = size_t(info.Width) * (info.FourCC == MFX_FOURCC_Y210 ? 4 : 2);
    // Sized once and for all: mInUse and the runtime keep pointers to the elements.
    mSurfaces.resize(request.NumFrameSuggested);
    for (size_t i = 0; i < mSurfaces.size(); ++i) {
        mSurfaces[i].Info = info;
        mfxFrameData& data = mSurfaces[i].Data;
        if (isInVideoMemory) {
            data.MemId = response.mids[i];
            continue;
        }
        // The first half of the buffer is for Y, the second for UV. With a pitch of 3840 and 1088
        // rows, UV begins 4177920 bytes in.
        data.Y = mSystemMemory.emplace_back(pitch * info.Height * 2).data();
        data.UV = data.Y + pitch * info.Height;
        data.PitchLow = mfxU16(pitch);
        // The upper bits, for pitches beyond 65535: 65536 is split into low 0 and high 1.
        data.PitchHigh = mfxU16(pitch >> 16);
    }
    return MFXVideoDECODE_Init(mSession, &mParameters);
}

mfxFrameSurface1* DecodingClient::FindFreeSurface() {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (std::chrono::steady_clock::now() < deadline) {
        // Locked tells what the runtime still uses, mInUse what the client was given. A surface
        // must be free of both, or a picture yet to be looked at would be overwritten.
        for (mfxFrameSurface1& surface : mSurfaces)
            if (std::atomic_ref(surface.Data.Locked).load() == 0 &&
                std::ranges::find(mInUse, &surface) == mInUse.end())
                return &surface;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // After 60 seconds a test should fail rather than hang.
    return nullptr;
}

DecodingClient::Submitted DecodingClient::Submit(std::span<const uint8_t> bytes) {
    mfxBitstream sample = SampleOf(bytes);
    Submitted result{status};
    if (status != MFX_ERR_NONE)
        return result;
    result.status = MFXVideoDECODE_DecodeFrameAsync(mSession, &sample, FindFreeSurface(),
                                                    &result.surface, &result.point);
    // Remembered whatever the status says, so that FindFreeSurface passes over it even when Locked
    // is back at 0.
    if (result.surface)
        mInUse.push_back(result.surface);
    return result;
}

DecodingClient::Submitted DecodingClient::SubmitPatiently(std::span<const uint8_t> sample) {
    Submitted result = Submit(sample);
    while (result.status == MFX_WRN_DEVICE_BUSY) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Begins anew with the whole sample and another search for a surface, since a busy device
        // has taken nothing.
        result = Submit(sample);
    }
    return result;
}

// MFX_WRN_IN_EXECUTION means that the time ran out; the same point can then be waited for again.
mfxStatus DecodingClient::Wait(const Submitted& submitted, mfxU32 milliseconds) {
    return MFXVideoCORE_SyncOperation(mSession, submitted.point, milliseconds);
}

PictureView DecodingClient::Look(const mfxFrameSurface1& surface) const {
    return LayOutSurface(surface, mPool);
}
