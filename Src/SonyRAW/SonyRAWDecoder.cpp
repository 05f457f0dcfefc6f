#include "SonyRAW/SonyRAWDecoder.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Failure.h"
#include "Framework/GPUDevices.h"
#include "Framework/PixelRows.h"
#include "SonyRAW/BitStreamTypes.h"
#include "Wendrix/CodecFactory.h"
#include "Wendrix/GPURenderers.h"

#include <Dravik/OpenCL.h>
#include <quoncore/codeprofiler.h>
#include <quoncore/config.h>

#include <array>
#include <cstring>
#include <limits>
#include <vector>

namespace Wendrix {

using Framework::Fail;
using namespace quonmediatypes;
using namespace sony_raw_dev;
using quoncore::debug::CodeProfiler;
using quoncore::debug::DebugDatabase;
using quoncore::debug::ProfileDataLog;

namespace {

constexpr char kTraceCategory[] = "SonyRawDecoder";
constexpr size_t kPixelBytes = 8;

ProfileDataLog& MakeLog(std::string_view name) {
    constexpr int kVolume = 6;
    return quoncore::debug::CodeProfilerManager::Instance().CreateNewProfileDataLog(name, kVolume);
}

void ReportAssertion(const char* function, std::string_view message, int line = __builtin_LINE()) {
    quoncore::debug::DoSimpleAssert("SonyRAWDecoder", line, function, "false", message);
}

bool IsOtherMode(uint32_t decodeMode) {
    return decodeMode == 2 || decodeMode == 3;
}

std::vector<cl_platform_id> ListPlatforms(const Dravik::OpenCL& openCL) {
    cl_uint count = 0;
    if (openCL.clGetPlatformIDs(0, nullptr, &count) != CL_SUCCESS)
        return {};
    std::vector<cl_platform_id> platforms(count);
    if (openCL.clGetPlatformIDs(count, platforms.data(), nullptr) != CL_SUCCESS)
        return {};
    return platforms;
}

std::vector<cl_device_id> ListGPUs(const Dravik::OpenCL& openCL, cl_platform_id platform) {
    cl_uint count = 0;
    if (openCL.clGetDeviceIDs(platform, CL_DEVICE_TYPE_GPU, 0, nullptr, &count) != CL_SUCCESS)
        return {};
    std::vector<cl_device_id> devices(count);
    if (openCL.clGetDeviceIDs(platform, CL_DEVICE_TYPE_GPU, count, devices.data(), nullptr) !=
        CL_SUCCESS)
        return {};
    return devices;
}

} // namespace

SonyRAWDecoder::SonyRAWDecoder(std::shared_ptr<Dravik::Device> device)
    : mDevice(std::move(device)), mSDK(createSonyRawDev()) {
    InitRawDevControl();
}

SonyRAWDecoder::~SonyRAWDecoder() = default;

void SonyRAWDecoder::InitRawDevControl() {
    constexpr int kThreads = 4;
    mControl.decoderThreads =
        GetDebugIntValue(DebugDatabase::Instance(), "Wendrix.SonyRaw.DecoderThreads", kThreads);
    if (mDevice)
        UseOpenCLOf(*mDevice);
}

void SonyRAWDecoder::UseOpenCLOf(const Dravik::Device& device) {
    mControl.usesOpenCL = 1;
    if (device.GetFramework() == Dravik::DeviceFramework::OpenCL) {
        mControl.openCLDevice = device.GetHandles().openCLDevice;
        mControl.openCLContext = device.GetHandles().openCLContext.get();
        mControl.contextOrigin = ContextOrigin::OpenCLDevice;
        return;
    }
    if (_cl_device_id* const gpu = FindCompatibleGPU()) {
        const auto openCL = Dravik::LoadOpenCL();
        mContext = Dravik::OwnOpenCLObject(
            openCL, openCL->clCreateContext(nullptr, 1, &gpu, nullptr, nullptr, nullptr));
        mControl.openCLDevice = gpu;
        mControl.openCLContext = mContext.get();
    }
    if (device.GetFramework() == Dravik::DeviceFramework::Metal)
        mControl.contextOrigin = ContextOrigin::MetalDevice;
}

bool SonyRAWDecoder::IsSupported(_cl_device_id* device) {
    bool isSupported = false;
    return mSDK && mSDK->isGPUSupported(1, device, &isSupported) == 0 && isSupported;
}

_cl_device_id* SonyRAWDecoder::FindCompatibleGPU() {
    const auto openCL = Dravik::LoadOpenCL();
    if (!openCL)
        return nullptr;
    for (const cl_platform_id platform : ListPlatforms(*openCL))
        for (const cl_device_id device : ListGPUs(*openCL, platform))
            if (IsSupported(device)) {
                WENDRIX_TRACE(5, kTraceCategory,
                              "Found compatible GPU device for SonyRaw decode support.");
                return device;
            }
    WENDRIX_TRACE(5, kTraceCategory,
                  "No compatible GPU device found - SonyRaw GPU decoding disabled");
    return nullptr;
}

bool SonyRAWDecoder::QueryGPUDecodeSupport(const quoncore::utility::Guid& renderer) {
    if (renderer == kRenderer_Software || renderer == kRenderer_Fourth ||
        renderer == quoncore::utility::Guid())
        return false;
    if (renderer == kRenderer_OpenCL) {
        if (!IsDebugSwitchEnabled(DebugDatabase::Instance(), "Wendrix.SonyRaw.EnableOpenCLMode",
                                  false))
            return false;
        if (const auto device = GetPrimaryDeviceForFramework(Dravik::DeviceFramework::OpenCL))
            return IsSupported(device->GetHandles().openCLDevice);
    }
    return FindCompatibleGPU() != nullptr;
}

CodecErrorType SonyRAWDecoder::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                  const quoncore::proplist::PropList& properties) {
    if (!mSDK)
        return Fail(kTraceCategory, CodecErrorType::Failed, "the SDK has made no decoder");
    mUsesOtherMode = false;
    mCameraType = mImageWidth = mImageHeight = 0;
    properties.GetValue("SonyRawCameraType", mCameraType);
    properties.GetValue("ImageWidth", mImageWidth);
    properties.GetValue("ImageHeight", mImageHeight);
    return CodecErrorType::None;
}

CodecErrorType SonyRAWDecoder::DecompressPixels(const void* data, size_t size, int width,
                                                int height, PixelFormat format, KPixHand& output,
                                                PerFrameSettings settings) {
    using enum CodecErrorType;
    if (format != kPixelFormat_Bgrx)
        return Fail(kTraceCategory, InvalidArgument, "unsupported pixel format ", format);
    const auto rows = Framework::FindPixelRows(output, format, width, height);
    if (!data || !rows)
        return Fail(kTraceCategory, InvalidArgument, "no data, or no room in the pixel buffer for ",
                    width, " x ", height, " pixels");
    static ProfileDataLog& log = MakeLog("SonyRawDecoder::DecompressPixels");
    const CodeProfiler profiler(log);

    SonyRawFrameSettings record;
    if (settings.data && (settings.size == 0 || settings.size >= sizeof(record))) {
        std::memcpy(&record, settings.data, sizeof(record));
        mUsesOtherMode = IsOtherMode(record.decodeMode);
    }
    const Frame frame(static_cast<const std::byte*>(data), size);
    const size_t rowBytes = size_t(width) * kPixelBytes;
    if (-rows->step == ptrdiff_t(rowBytes)) // the lowest row is the first in memory
        return Decode(
            frame, width, height, mUsesOtherMode,
            {.pixels = rows->Row(height - 1), .size = uint32_t(rowBytes * size_t(height))});

    const auto tight = quoncore::allocator::RecycledMemory::Create(rowBytes * size_t(height));
    if (!tight->Data())
        return Fail(kTraceCategory, Failed, "no memory for ", width, " x ", height, " pixels");
    const CodecErrorType answer =
        Decode(frame, width, height, mUsesOtherMode,
               {.pixels = tight->Data(), .size = uint32_t(tight->Size())});
    if (answer == None)
        for (int y = 0; y < height; ++y)
            std::memcpy(rows->Row(height - 1 - y), tight->Data() + rowBytes * size_t(y), rowBytes);
    return answer;
}

CodecErrorType SonyRAWDecoder::DecodeIntoBuffer(const SonyRawDecodeParams& params, int width,
                                                int height, const Output& output) {
    mCameraType = params.cameraType;
    mImageWidth = params.imageWidth;
    mImageHeight = params.imageHeight;
    const auto& sample = *params.compressedSample;
    return Decode({sample.Data(), sample.Data() ? sample.Size() : 0}, width, height,
                  IsOtherMode(uint32_t(params.decodeMode)), output);
}

CodecErrorType SonyRAWDecoder::Decode(const Frame& frame, int width, int height, bool usesOtherMode,
                                      const Output& output) {
    using enum CodecErrorType;
    if (!mSDK)
        return Fail(kTraceCategory, Failed, "the SDK has made no decoder");
    if (frame.size() > std::numeric_limits<uint32_t>::max())
        return Fail(kTraceCategory, InvalidArgument, "a frame of ", frame.size(), " bytes");

    const uint32_t previousMode = mControl.decodeMode;
    mControl.decodeMode = usesOtherMode;
    const uint32_t type = GetBitStreamType(frame.data(), frame.size());
    if (mSDK->isInitialized() && (!IsSetUpFor(width, height) || type != mControl.bitStreamType ||
                                  mControl.decodeMode != previousMode)) {
        static ProfileDataLog& log = MakeLog("SonyRawDecoder::DeInit");
        const CodeProfiler profiler(log);
        mSDK->deInit();
    }
    if (!mSDK->isInitialized())
        if (const CodecErrorType answer = StartSDK(width, height, type); answer != None)
            return answer;
    if (mSDK->decode(frame.data(), uint32_t(frame.size()), &output) != 0)
        return FailWithSDKText(Failed, "Error reported by decoder: ");
    return None;
}

CodecErrorType SonyRAWDecoder::StartSDK(int width, int height, uint32_t bitStreamType) {
    static ProfileDataLog& log = MakeLog("SonyRawDecoder::(Re)Init");
    const CodeProfiler profiler(log);
    mControl.bitStreamType = bitStreamType;
    SetDecodeScale(width, bitStreamType);
    if (mSDK->init(&mControl) != 0)
        return FailWithSDKText(CodecErrorType::InvalidArgument,
                               "Error reported by decoder during init() call: ");
    bool isSupported = false;
    if (mControl.usesOpenCL && mSDK->isGPUSupported(1, mControl.openCLDevice, &isSupported) != 0)
        WENDRIX_TRACE(1, kTraceCategory, "Error querying GPU 0 for openCL Raw support");
    if (!IsSetUpFor(width, height))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "no picture of ", width, " x ",
                    height, " pixels in a frame of type ", bitStreamType);
    return CodecErrorType::None;
}

bool SonyRAWDecoder::IsSetUpFor(int width, int height) {
    Geometry geometry;
    return mSDK->getGeometry(&mControl, &geometry) == 0 && int64_t(geometry.width) == width &&
           int64_t(geometry.height) == height;
}

uint32_t SonyRAWDecoder::GetBitStreamType(const void* data, size_t size) {
    constexpr char kFunction[] = "Wendrix::SonyRAWDecoder::GetBitStreamType";
    constexpr uint32_t kCameraWithReport = 7;
    if (SonyRaw::HasTypesBySize(mCameraType)) {
        mControl.decodeMode = 1;
        const auto type = SonyRaw::FindBitStreamType(mCameraType, mImageWidth, mImageHeight);
        if (!type && mCameraType == kCameraWithReport)
            ReportAssertion(kFunction, "The resolution is not supported");
        return type.value_or(SonyRaw::kDefaultBitStreamType);
    }
    uint32_t type = SonyRaw::kDefaultBitStreamType;
    if (mSDK->getBitstreamType(data, size, &type) != 0) {
        ReportAssertion(kFunction,
                        "Error returned by Sony Decoder while calling getBitstreamType()");
        return SonyRaw::kDefaultBitStreamType;
    }
    return type;
}

int32_t SonyRAWDecoder::GetNativeWidth(uint32_t bitStreamType) const {
    if (SonyRaw::HasTypesBySize(mCameraType))
        return int32_t(mImageWidth);
    const int32_t width = SonyRaw::NativeWidthOf(bitStreamType);
    if (width == 0)
        ReportAssertion("Wendrix::SonyRAWDecoder::GetNativeWidth",
                        "Unsupported Sony RAW bitstream type?");
    return width;
}

// A width that is none of these leaves the scale; the SDK's answer then shows that it doesn't fit.
void SonyRAWDecoder::SetDecodeScale(int32_t width, uint32_t bitStreamType) {
    using enum DecodeScale;
    const int32_t nativeWidth = GetNativeWidth(bitStreamType);
    int32_t part = 1;
    for (const DecodeScale scale : {Full, Half, Quarter, Eighth, Sixteenth}) {
        if (width == nativeWidth / part) {
            mControl.scale = scale;
            break;
        }
        part *= 2;
    }
    if (width < SonyRaw::FamilyWidthOf(bitStreamType))
        mControl.isFullWidth = 0; // for good
}

CodecErrorType SonyRAWDecoder::FailWithSDKText(CodecErrorType answer, const char* text) {
    constexpr int kLevel = 7;
    std::array<char, 256> reason{};
    mSDK->getErrorText(reason.data(), uint32_t(reason.size()));
    reason.back() = 0;
    WENDRIX_TRACE(kLevel, kTraceCategory, text << reason.data());
    return answer;
}

namespace {

const quoncore::config::InitializerRegistrar gRegistrar(
    "Wendrix::SonyRAWCodec", 4,
    [] {
        CodecFactory::RegisterDecompressor(
            CodecType::SonyRaw, [] { return quoncore::allocator::MakeShared<SonyRAWDecoder>(); },
            CodecVendor::Software);
    },
    SonyRaw::Terminate);

} // namespace

} // namespace Wendrix
