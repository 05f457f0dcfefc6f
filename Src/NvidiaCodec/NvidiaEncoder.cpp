#include "NvidiaCodec/NvidiaEncoder.h"

#include "NvidiaCodec/EncoderReports.h"
#include "Wendrix/HWVendors.h"

#include <quoncore/guard.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace Wendrix {

using namespace NvidiaCodec;

namespace {

void TraceFailure(const NvidiaGeneration& generation, CudaContext::Step step) {
    switch (step) {
    case CudaContext::Step::Driver:
        return Trace(generation, 5, "cuInit failed");
    case CudaContext::Step::DeviceCount:
        return Trace(generation, 5, "cuDeviceGetCount failed");
    case CudaContext::Step::Device:
        return Trace(generation, 5, "cuDeviceGet failed");
    case CudaContext::Step::Context:
        return Trace(generation, 5, "cuCtxCreate failed");
    case CudaContext::Step::Pop:
        return Trace(generation, 5, "Failed to Pop CUDA Context");
    }
}

} // namespace

EncoderNvidia::~EncoderNvidia() {
    EncoderNvidia::Terminate();
}

int32_t EncoderNvidia::Initialize() {
    const std::scoped_lock lock(mMutex);
    // A session may be using the library.
    int32_t status = mLibrary ? EncoderStatus::kSuccess : EncoderStatus::kWrongState;
    const auto load = [&] {
        auto library = std::make_unique<EncodeLibrary>();
        status = library->Load(mGeneration);
        if (status == EncoderStatus::kSuccess)
            mLibrary = std::move(library);
    };
    if (!mLibrary && !quoncore::utility::exceptions::RunGuarded(
                         load, __FILE__, __LINE__, "Wendrix::EncoderNvidia::Initialize"))
        Trace(mGeneration, 5, "Failed to Initialize Nvidia Encoder");
    mIsTerminated = !mLibrary;
    return status;
}

int32_t EncoderNvidia::Terminate() {
    const std::scoped_lock lock(mMutex);
    mIsTerminated = true; // before an encode ends: nobody may take it for a free one
    const auto unload = [this] {
        if (mLibrary)
            mUntoldFailure = Finish();
        mLibrary.reset();
    };
    if (quoncore::utility::exceptions::RunGuarded(unload, __FILE__, __LINE__,
                                                  "Wendrix::EncoderNvidia::Terminate"))
        return EncoderStatus::kSuccess;
    Trace(mGeneration, 5, "Failed to Terminate Nvidia Encoder");
    return EncoderStatus::kWrongState;
}

int32_t EncoderNvidia::TakeRequest(const std::optional<EncodeRequest>& request, const char* file) {
    const std::scoped_lock lock(mMutex);
    if (!request || mSession) {
        Trace(mGeneration, 5,
              "Settings refused: ", request ? "an encode runs" : "not of this codec");
        return EncoderStatus::kWrongState;
    }
    if (!mRequest.outputFilePath.empty())
        Assert("Base::mOutputFilePath.empty()", "", file);
    mRequest = *request;
    return EncoderStatus::kSuccess;
}

int32_t EncoderNvidia::StartEncode() {
    const std::scoped_lock lock(mMutex);
    if (mSession) {
        Assert("!mIsEncodeInProgress");
        Trace(mGeneration, 5, "Start refused: an encode runs");
        return EncoderStatus::kWrongState;
    }
    mUntoldFailure = EncoderStatus::kSuccess;
    const int32_t status = Start();
    mRequest.outputFilePath.clear(); // each encode brings its own
    mIsEncodeInProgress = mSession != nullptr;
    return status;
}

int32_t EncoderNvidia::Start() {
    CudaContext::Failure failure{};
    const auto context = CudaContext::Create(failure);
    if (!context) {
        TraceFailure(mGeneration, failure.step);
        return EncoderStatus::kNoDevice;
    }
    int major = 0, minor = 0;
    if (context->Driver().cuDeviceComputeCapability(&major, &minor, context->Device()) ==
        CUDA_SUCCESS)
        mComputeCapabilityMajor = major;
    else
        Trace(mGeneration, 5, "cuDeviceComputeCapability failed");
    if (!mLibrary || !IsNvidiaDriverAvailable()) {
        Trace(mGeneration, 5,
              "Failed to Load CUDA Device or Nvidia Driver is not available or Encoder API is not "
              "loaded: ",
              mLibrary ? "no driver" : "not initialized");
        return EncoderStatus::kNoDevice;
    }
    mSession = NvidiaEncodeSession::Start(*mLibrary, mGeneration, context, mRequest);
    return mSession ? EncoderStatus::kSuccess : EncoderStatus::kFailed;
}

int32_t EncoderNvidia::PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                                       int32_t height) {
    const std::scoped_lock lock(mMutex);
    if (mSession)
        return mSession->Push(pixels, rowBytes, width, height);
    Trace(mGeneration, 5, "Encoder Not Initialized");
    return EncoderStatus::kFailed;
}

int32_t EncoderNvidia::FinishEncode() {
    const std::scoped_lock lock(mMutex);
    return Finish();
}

int32_t EncoderNvidia::Finish() {
    if (!mSession) {
        Trace(mGeneration, 7, "Encoder or EncoderAPI function pointer is NULL");
        Trace(mGeneration, 7, "Encoder instance is NULL");
        return std::exchange(mUntoldFailure, EncoderStatus::kSuccess);
    }
    const int32_t status = mSession->Finish();
    mSession.reset();
    mIsEncodeInProgress = false;
    return status;
}

EncoderNvidiaH264::EncoderNvidiaH264(const NvidiaGeneration& generation)
    : EncoderNvidia(generation, {.codec = NV_ENC_CODEC_H264_GUID}) {}

EncoderNvidiaHEVC::EncoderNvidiaHEVC(const NvidiaGeneration& generation)
    : EncoderNvidia(generation, {.codec = NV_ENC_CODEC_HEVC_GUID}) {}

int32_t EncoderNvidiaH264::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    const auto* const own = dynamic_cast<const H264EncodeSettings*>(settings.get());
    return TakeRequest(own ? std::optional(ToRequest(*own)) : std::nullopt, __FILE__);
}

int32_t EncoderNvidiaHEVC::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    const auto* const own = dynamic_cast<const HEVCEncodeSettings*>(settings.get());
    return TakeRequest(own ? std::optional(ToRequest(*own, ComputeCapability())) : std::nullopt,
                       __FILE__);
}

int32_t CreateNvidiaEncoder(const NvidiaGeneration& generation, HwAccCodecType codec,
                            std::shared_ptr<EncoderNvidia>& encoder) {
    SharedState& shared = *generation.shared;
    const std::scoped_lock lock(shared.mutex);
    const auto place =
        std::ranges::find_if(shared.encoders, [](const std::weak_ptr<EncoderNvidia>& made) {
            const auto alive = made.lock();
            return !alive || alive->IsTerminated();
        });
    if (place == std::end(shared.encoders)) {
        Trace(generation, 5, "No more encoders: two are there already");
        return EncoderStatus::kWrongState;
    }
    switch (codec) {
    case HwAccCodecType::H264:
        encoder = std::make_shared<EncoderNvidiaH264>(generation);
        break;
    case HwAccCodecType::HEVC:
        encoder = std::make_shared<EncoderNvidiaHEVC>(generation);
        break;
    default:
        Trace(generation, 5, "No encoder for codec ", int(codec));
        return EncoderStatus::kUnknownCodec;
    }
    *place = encoder;
    return EncoderStatus::kSuccess;
}

} // namespace Wendrix
