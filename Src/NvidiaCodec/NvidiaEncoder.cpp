#include "NvidiaCodec/NvidiaEncoder.h"

#include "NvidiaCodec/EncoderReports.h"
#include "Wendrix/HWVendors.h"

#include <quoncore/guard.h>

#include <utility>

namespace Wendrix {

using namespace NvidiaCodec;

namespace {

void TraceFailure(const NvidiaGeneration& generation, CudaContext::Step step) {
    switch (step) {
    case CudaContext::Step::Driver:
        return Trace(generation, 6, "cuInit failed");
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
    if (mLibrary) // a session may be using it
        return EncoderStatus::kSuccess;
    int32_t status = EncoderStatus::kWrongState;
    const auto load = [&] {
        auto library = std::make_unique<EncodeLibrary>();
        status = library->Load(mGeneration);
        if (status == EncoderStatus::kSuccess)
            mLibrary = std::move(library);
    };
    if (!quoncore::utility::exceptions::RunGuarded(load, __FILE__, __LINE__,
                                                   "Wendrix::EncoderNvidia::Initialize"))
        Trace(mGeneration, 5, "Failed to Initialize Nvidia Encoder");
    return status;
}

int32_t EncoderNvidia::Terminate() {
    const std::scoped_lock lock(mMutex);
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

bool EncoderNvidia::TakeRequest(const EncodeRequest& request, const char* file) {
    const std::scoped_lock lock(mMutex);
    if (mSession)
        return false;
    if (!mRequest.outputFilePath.empty())
        Assert("Base::mOutputFilePath.empty()", "", file);
    mRequest = request;
    return true;
}

int32_t EncoderNvidia::StartEncode() {
    const std::scoped_lock lock(mMutex);
    if (mSession) {
        Assert("!mIsEncodeInProgress");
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
    } else {
        int major = 0, minor = 0;
        if (context->Driver().cuDeviceComputeCapability(&major, &minor, context->Device()) ==
            CUDA_SUCCESS)
            mComputeCapabilityMajor = major;
        else
            Trace(mGeneration, 5, "cuDeviceComputeCapability failed");
    }
    if (!context || !IsNvidiaDriverAvailable() || !mLibrary) {
        Trace(mGeneration, 6,
              "Failed to Load CUDA Device or Nvidia Driver is not available or Encoder API is not "
              "loaded");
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
    Trace(mGeneration, 5, "Failed to encode frame");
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
    return own && TakeRequest(ToRequest(*own), __FILE__) ? EncoderStatus::kSuccess
                                                         : EncoderStatus::kWrongState;
}

int32_t EncoderNvidiaHEVC::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    const auto* const own = dynamic_cast<const HEVCEncodeSettings*>(settings.get());
    return own && TakeRequest(ToRequest(*own, ComputeCapability()), __FILE__)
               ? EncoderStatus::kSuccess
               : EncoderStatus::kWrongState;
}

int32_t CreateNvidiaEncoder(const NvidiaGeneration& generation, HwAccCodecType codec,
                            std::shared_ptr<EncoderNvidia>& encoder) {
    {
        const std::scoped_lock lock(generation.shared.mutex);
        if (generation.shared.encodersLeft < 1)
            return EncoderStatus::kWrongState;
        --generation.shared.encodersLeft;
    }
    switch (codec) {
    case HwAccCodecType::H264:
        encoder = std::make_shared<EncoderNvidiaH264>(generation);
        return EncoderStatus::kSuccess;
    case HwAccCodecType::HEVC:
        encoder = std::make_shared<EncoderNvidiaHEVC>(generation);
        return EncoderStatus::kSuccess;
    }
    return EncoderStatus::kUnknownCodec;
}

} // namespace Wendrix
