#include "NvidiaCodec/NvidiaEncodeSession.h"

#include "NvidiaCodec/EncoderReports.h"

#include <cerrno>
#include <system_error>
#include <utility>

namespace Wendrix::NvidiaCodec {

using EncoderStatus::kFailed;
using EncoderStatus::kSuccess;
using EncoderStatus::kWriteFailed;
using EncoderStatus::kWrongState;

void NvidiaEncodeSession::EventRelease::operator()(void* event) const {
    NV_ENC_EVENT_PARAMS parameters{version, event};
    functions->nvEncUnregisterAsyncEvent(encoder, &parameters);
}

void NvidiaEncodeSession::SurfaceRelease::operator()(void* address) const {
    const ScopedContext current(*context);
    context->Driver().cuMemFree(CUdeviceptr(address));
}

NvidiaEncodeSession::NvidiaEncodeSession(const EncodeLibrary& library,
                                         const NvidiaGeneration& generation,
                                         std::shared_ptr<const CudaContext> context,
                                         EncodeRequest request, std::chrono::milliseconds patience)
    : mFunctions(library.functions), mGeneration(generation), mRequest(std::move(request)),
      mPatience(patience), mContext(std::move(context)),
      mEncoder(nullptr, EncoderRelease{&mFunctions}) {}

std::unique_ptr<NvidiaEncodeSession>
NvidiaEncodeSession::Start(const EncodeLibrary& library, const NvidiaGeneration& generation,
                           std::shared_ptr<const CudaContext> context, EncodeRequest request,
                           std::chrono::milliseconds patience) {
    std::unique_ptr<NvidiaEncodeSession> session(new NvidiaEncodeSession(
        library, generation, std::move(context), std::move(request), patience));
    if (!session->OpenEncoder())
        return nullptr;
    const auto largest = CheckCapability(session->mFunctions, session->mEncoder.get(), generation,
                                         session->mRequest);
    if (!largest || !session->OpenOutputFile())
        return nullptr;
    const auto slots = session->InitializeEncoder(*largest);
    if (!slots || !session->AllocateSurfaces(*slots))
        return nullptr;
    for (size_t i = 0; i < *slots; ++i)
        if (!session->AddSlot(i))
            return nullptr;
    return session;
}

bool NvidiaEncodeSession::OpenEncoder() {
    NV_ENC_OPEN_ENCODE_SESSION_EX_PARAMS parameters{
        .version = mGeneration.encode.versions.openSession,
        .deviceType = NV_ENC_DEVICE_TYPE_CUDA,
        .device = mContext->Handle(),
        .apiVersion = mGeneration.encode.versions.api,
    };
    void* encoder = nullptr;
    const NVENCSTATUS status = mFunctions.nvEncOpenEncodeSessionEx(&parameters, &encoder);
    mEncoder.reset(encoder);
    if (status == NV_ENC_SUCCESS && encoder)
        return true;
    Trace(mGeneration, 5, "nvEncOpenEncodeSessionEx failed with status ", int(status));
    return false;
}

// Without a path the host wants the stream elsewhere; a software encoder can do that.
bool NvidiaEncodeSession::OpenOutputFile() {
    if (!mRequest.outputFilePath.empty())
        mFile = WinServices::OpenFile(mRequest.outputFilePath, "abS");
    if (mFile)
        return true;
    Trace(mGeneration, 5, "ERROR - Nvidia Encoder failed to open dump file: ",
          mRequest.outputFilePath.empty() ? "no path" : std::generic_category().message(errno));
    return false;
}

std::optional<size_t> NvidiaEncodeSession::InitializeEncoder(const LargestSize& largest) {
    constexpr size_t kPicturesOnTheirWay = 4; // so that card and host work side by side
    NV_ENC_INITIALIZE_PARAMS parameters = ToParameters(mRequest, mGeneration);
    NV_ENC_PRESET_CONFIG preset{.version = mGeneration.encode.versions.presetConfig};
    preset.presetCfg.version = mGeneration.encode.versions.config;
    NVENCSTATUS status = mFunctions.nvEncGetEncodePresetConfig(mEncoder.get(), mRequest.codec,
                                                               parameters.presetGUID, &preset);
    NV_ENC_CONFIG config = ToConfig(mRequest, preset.presetCfg, mGeneration);
    parameters.encodeConfig = &config;
    parameters.maxEncodeWidth = uint32_t(largest.width);
    parameters.maxEncodeHeight = uint32_t(largest.height);
    if (status == NV_ENC_SUCCESS)
        status = mFunctions.nvEncInitializeEncoder(mEncoder.get(), &parameters);
    if (status != NV_ENC_SUCCESS) {
        Trace(mGeneration, 5, "Failed to Initialize Nvidia Encoder, with error ", int(status));
        return {};
    }
    return config.frameIntervalP + config.rcParams.lookaheadDepth + kPicturesOnTheirWay;
}

bool NvidiaEncodeSession::AllocateSurfaces(size_t count) {
    constexpr uint32_t kElementBytes = 16;
    ScopedContext current(*mContext);
    if (current.PushResult() != CUDA_SUCCESS) {
        Trace(mGeneration, 5, "Failed to Push CUDA Context");
        return false;
    }
    for (size_t i = 0; i < count; ++i) {
        CUdeviceptr address = 0;
        if (mContext->Driver().cuMemAllocPitch(&address, &mSurfacePitch, RowWidth(),
                                               RowsOfBothPlanes(), kElementBytes) != CUDA_SUCCESS) {
            Trace(mGeneration, 5, "failed to allocate CUDA Memory");
            return false;
        }
        mSurfaces.emplace_back(reinterpret_cast<void*>(address), SurfaceRelease{mContext.get()});
    }
    if (current.Pop() != CUDA_SUCCESS) {
        Trace(mGeneration, 5, "Failed to Pop CUDA Context");
        return false;
    }
    return true;
}

bool NvidiaEncodeSession::AddSlot(size_t index) {
    const NV_ENC_VERSIONS& versions = mGeneration.encode.versions;
    void* const encoder = mEncoder.get();
    const auto fail = [this](const char* step, NVENCSTATUS status) {
        Trace(mGeneration, 5, step, " failed with status ", int(status));
        return false;
    };

    mEvents.push_back(std::make_unique<WinServices::Event>());
    NV_ENC_EVENT_PARAMS event{versions.event, mEvents.back().get()};
    if (const auto status = mFunctions.nvEncRegisterAsyncEvent(encoder, &event))
        return fail("nvEncRegisterAsyncEvent", status);
    Slot slot{.event{event.completionEvent, {encoder, &mFunctions, versions.event}}};

    NV_ENC_CREATE_BITSTREAM_BUFFER buffer{.version = versions.createBitstream};
    if (const auto status = mFunctions.nvEncCreateBitstreamBuffer(encoder, &buffer))
        return fail("nvEncCreateBitstreamBuffer", status);
    slot.bitstream =
        Handle(buffer.bitstreamBuffer, {encoder, mFunctions.nvEncDestroyBitstreamBuffer});

    NV_ENC_REGISTER_RESOURCE surface{
        .version = versions.registerResource,
        .resourceType = NV_ENC_INPUT_RESOURCE_TYPE_CUDADEVICEPTR,
        .width = uint32_t(mRequest.width),
        .height = uint32_t(mRequest.height),
        .pitch = uint32_t(mSurfacePitch),
        .resourceToRegister = mSurfaces[index].get(),
        .bufferFormat = SurfaceFormat(),
        .bufferUsage = NV_ENC_INPUT_IMAGE,
    };
    if (const auto status = mFunctions.nvEncRegisterResource(encoder, &surface))
        return fail("nvEncRegisterResource", status);
    slot.surface =
        Handle(surface.registeredResource, {encoder, mFunctions.nvEncUnregisterResource});
    mSlots.push_back(std::move(slot));
    return true;
}

int32_t NvidiaEncodeSession::Push(const void* pixels, int32_t rowBytes, int32_t width,
                                  int32_t height) {
    if (mFailure)
        return mFailure;
    if (mPicturesSent == 0)
        mFirstPush = std::chrono::steady_clock::now();
    const bool isPacked = rowBytes == 0;
    if (!pixels || width != mRequest.width || height != mRequest.height ||
        (!isPacked && rowBytes < int64_t(RowWidth()))) {
        Trace(mGeneration, 5, "Frame doesn't fit the session: ", width, " x ", height,
              ", row bytes ", rowBytes);
        return kWrongState;
    }
    const size_t slot = SlotOf(mPicturesSent);
    if (!CopyToSurface(pixels, isPacked ? RowWidth() : size_t(rowBytes), slot))
        return kWrongState;
    if (!Submit(slot))
        return kFailed;
    ++mPicturesSent;
    CollectUpTo(mPicturesSent - int64_t(mSlots.size()) + 1);
    return mFailure;
}

bool NvidiaEncodeSession::CopyToSurface(const void* pixels, size_t rowBytes, size_t slot) const {
    const ScopedContext current(*mContext);
    if (current.PushResult() != CUDA_SUCCESS) {
        Trace(mGeneration, 5, "Failed to Push CUDA Context");
        return false;
    }
    const CUDA_MEMCPY2D copy{
        .srcMemoryType = CU_MEMORYTYPE_HOST,
        .srcHost = pixels,
        .srcPitch = rowBytes,
        .dstMemoryType = CU_MEMORYTYPE_DEVICE,
        .dstDevice = CUdeviceptr(mSurfaces[slot].get()),
        .dstPitch = mSurfacePitch,
        .WidthInBytes = RowWidth(),
        .Height = RowsOfBothPlanes(),
    };
    if (mContext->Driver().cuMemcpy2D(&copy) != CUDA_SUCCESS) {
        Trace(mGeneration, 5, "Failed to copy memory to CUDA Device Frame");
        return false;
    }
    return true;
}

// After a refusal the next picture takes the same slot.
bool NvidiaEncodeSession::Submit(size_t index) {
    Slot& slot = mSlots[index];
    NV_ENC_MAP_INPUT_RESOURCE map{.version = mGeneration.encode.versions.mapInput,
                                  .registeredResource = slot.surface.get()};
    NVENCSTATUS status = mFunctions.nvEncMapInputResource(mEncoder.get(), &map);
    if (status == NV_ENC_SUCCESS) {
        slot.mapped =
            Handle(map.mappedResource, {mEncoder.get(), mFunctions.nvEncUnmapInputResource});
        NV_ENC_PIC_PARAMS picture{
            .version = mGeneration.encode.versions.picture,
            .inputWidth = uint32_t(mRequest.width),
            .inputHeight = uint32_t(mRequest.height),
            .inputBuffer = slot.mapped.get(),
            .outputBitstream = slot.bitstream.get(),
            .completionEvent = slot.event.get(),
            .bufferFmt = SurfaceFormat(),
            .pictureStruct = NV_ENC_PIC_STRUCT_FRAME,
        };
        status = mFunctions.nvEncEncodePicture(mEncoder.get(), &picture);
    }
    if (status == NV_ENC_SUCCESS || status == NV_ENC_ERR_NEED_MORE_INPUT)
        return true;
    slot.mapped.reset();
    Trace(mGeneration, 5, "Encoder failed with status ", int(status));
    return false;
}

void NvidiaEncodeSession::CollectUpTo(int64_t picture) {
    while (!mFailure && mPicturesWritten < picture) {
        mFailure = Collect(SlotOf(mPicturesWritten));
        ++mPicturesWritten;
    }
}

int32_t NvidiaEncodeSession::Collect(size_t slot) {
    if (!mEvents[slot]->WaitFor(mPatience)) {
        Framework::TraceIn("EncoderNvidia", 1, "Failed to encode frame", int(NV_ENC_ERR_GENERIC));
        return kFailed;
    }
    const int32_t answer = WritePicture(slot);
    mSlots[slot].mapped.reset();
    return answer;
}

// Straight from the library's memory.
int32_t NvidiaEncodeSession::WritePicture(size_t slot) {
    void* const buffer = mSlots[slot].bitstream.get();
    NV_ENC_LOCK_BITSTREAM lock{.version = mGeneration.encode.versions.lockBitstream,
                               .outputBitstream = buffer};
    const NVENCSTATUS status = mFunctions.nvEncLockBitstream(mEncoder.get(), &lock);
    if (status != NV_ENC_SUCCESS) {
        Trace(mGeneration, 5, "Encoder has lost a picture, status ", int(status));
        return kFailed;
    }
    const size_t size = lock.bitstreamSizeInBytes;
    const bool isWritten = std::fwrite(lock.bitstreamBufferPtr, 1, size, mFile.get()) == size;
    mFunctions.nvEncUnlockBitstream(mEncoder.get(), buffer);
    if (!isWritten)
        Trace(mGeneration, 5, "failed to write frame data to file");
    return isWritten ? kSuccess : kWriteFailed;
}

int32_t NvidiaEncodeSession::Finish() {
    if (!mFailure && mPicturesSent > 0) {
        NV_ENC_PIC_PARAMS end{
            .version = mGeneration.encode.versions.picture,
            .encodePicFlags = NV_ENC_PIC_FLAG_EOS,
            .completionEvent = mSlots[SlotOf(mPicturesSent)].event.get(),
        };
        const NVENCSTATUS status = mFunctions.nvEncEncodePicture(mEncoder.get(), &end);
        if (status != NV_ENC_SUCCESS) { // what is held back never comes
            Trace(mGeneration, 5, "Encoder failed with status ", int(status));
            mFailure = kFailed;
        }
        CollectUpTo(mPicturesSent);
    }
    // A full disk may show only here.
    if (std::fclose(mFile.release()) != 0 && !mFailure) {
        Trace(mGeneration, 5, "failed to write frame data to file");
        mFailure = kWriteFailed;
    }
    if (!mFailure && mPicturesWritten > 0)
        TraceSpeed();
    return mFailure;
}

void NvidiaEncodeSession::TraceSpeed() const {
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - mFirstPush;
    Trace(mGeneration, 5, "Encoded ", mPicturesWritten,
          " Frames Encode FPS = ", double(mPicturesWritten) / elapsed.count(), " Encode Size ",
          mRequest.width, " x ", mRequest.height);
}

} // namespace Wendrix::NvidiaCodec
