#include "SonyRAW/SonyRawVideoFrame.h"

#include "CodecTest.h"
#include "FailureTraces.h"
#include "Recording.h"
#include "SonyRAW/SonyRawConversion.h"

#include <Calls/Calls.h>
#include <Dravik/CommandQueue.h>
#include <Dravik/HalfFloat.h>
#include <Dravik/SoftwareDevice.h>
#include <quoncore/exceptions.h>
#include <TestSupport/CountThreads.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <span>

using namespace Wendrix;
using namespace quonmediatypes;
using Dravik::DeviceCall;
using Dravik::DeviceFramework;
using quoncore::classref::Query;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

namespace {

constexpr int kWidth = kHDWidth / 16, kHeight = kHDHeight / 16; // 120 x 67
constexpr int32_t kFailed = int32_t(0xa00f0001), kNoMemory = int32_t(0xa00f0006),
                  kOtherFramework = int32_t(0xa00f000e);

std::vector<uint32_t> MakeTable(float power) {
    std::vector<uint32_t> table;
    for (int word = 0; word < 65536; ++word)
        table.push_back(std::bit_cast<uint32_t>(std::pow(float(word) / 32768, power)));
    return table;
}

// Every value has an effect of its own.
std::shared_ptr<SonyRawDecodeParams> MakeParams(const std::vector<uint32_t>& table,
                                                const Guid& id = Guid::CreateUnique()) {
    const auto params = std::make_shared<SonyRawDecodeParams>();
    params->imageWidth = kHDWidth;
    params->imageHeight = kHDHeight;
    params->cameraType = 8;
    params->lutId = id;
    const Bytes& frame = Record(kHDType);
    params->compressedSample = quoncore::allocator::RecycledMemory::Create(frame.size());
    std::ranges::copy(std::as_bytes(std::span(frame)), params->compressedSample->Data());
    params->lutValues = table.data();
    params->kernelValue0 = 1.1f;
    params->kernelValue1 = 0.9f;
    params->kernelValue2 = 0.8f;
    params->kernelValue3 = 0.05f;
    params->matrix = {0.8f, 0.15f, 0.05f, 0.1f, 0.7f, 0.2f, 0.02f, 0.18f, 0.8f};
    params->kernelValue4 = 0.15f;
    params->kernelValue5 = 0.7f;
    return params;
}

// What becomes of one pixel of the decompressor, as B, G, R, A.
std::array<double, 4> Convert(const uint16_t* words, const SonyRawDecodeParams& params) {
    const double factors[] = {params.kernelValue0, params.kernelValue1, params.kernelValue2};
    std::array<double, 3> rgb, result;
    for (size_t i = 0; i < 3; ++i)
        rgb[i] =
            std::bit_cast<float>(params.lutValues[words[2 - i]]) * factors[i] + params.kernelValue3;
    for (size_t i = 0; i < 3; ++i) {
        const float* const row = &params.matrix[3 * i];
        result[i] = params.useMatrix ? row[0] * rgb[0] + row[1] * rgb[1] + row[2] * rgb[2] : rgb[i];
        result[i] = std::clamp<double>(result[i], params.kernelValue4, params.kernelValue5);
    }
    return {result[2], result[1], result[0], 1};
}

class SonyRawVideoFrameTest : public CodecTest {
protected:
    ~SonyRawVideoFrameTest() override {
        SonyRaw::Terminate();
        for (const auto& device : mDevices) {
            device->GetCommandQueue().RecordEvent()->Wait();
            device->Unregister();
        }
        EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), 0);
    }

    std::shared_ptr<Dravik::SoftwareDevice> AddDevice(DeviceFramework framework) {
        mDevices.push_back(Dravik::SoftwareDevice::Register(
            {.framework = framework, .vendor = Dravik::DeviceVendor::NVIDIA}));
        return mDevices.back();
    }

    static VideoFrameRef MakeFrame(const std::shared_ptr<SonyRawDecodeParams>& params) {
        VideoFrameRef frame;
        EXPECT_EQ(CreateSonyRawVideoFrame(frame, kPixelFormat_GPU16f, kWidth, kHeight, {}, {}), 0);
        if (params) {
            EXPECT_EQ(Query<SonyRawVideoFrame>(frame)->SetDecodeParams(params), 0);
        }
        return frame;
    }

    static VideoFrameRef MakeTarget(const std::shared_ptr<Dravik::Device>& device,
                                    const PixelFormat& format, int width = kWidth,
                                    int height = kHeight) {
        VideoFrameRef target;
        EXPECT_EQ(Tarvel::CreateGPUVideoFrame(target, device, format, width, height, {},
                                              FieldType::Progressive, {}, {}, 0, 0, 0, nullptr, {},
                                              false),
                  0);
        return target;
    }

    static int32_t ConvertToGPU(const VideoFrameRef& frame, const VideoFrameRef& target) {
        return Query<Tarvel::IHardwareResidentGPUFrameConversion>(frame)->ConvertToGPUVideoFrame(
            target, RenderQuality::Maximum, nullptr, {});
    }
    static int32_t ConvertToCPU(const VideoFrameRef& frame, const VideoFrameRef& target) {
        return Query<Tarvel::IHardwareResidentCPUFrameConversion>(frame)->ConvertToCPUVideoFrame(
            target);
    }

    // The same frame by the other road.
    Picture DecodeByCodec() {
        const auto decompressor = MakeDecompressor(CodecType::SonyRaw);
        quoncore::proplist::PropList properties;
        properties.SetValue("SonyRawCameraType", 8);
        properties.SetValue("ImageWidth", kHDWidth);
        properties.SetValue("ImageHeight", kHDHeight);
        decompressor->BeginDecompression(0, 0, {}, {}, properties);
        const Picture picture(kPixelFormat_Bgrx, kWidth, kHeight);
        EXPECT_EQ(
            Decompress(*decompressor, Record(kHDType), kWidth, kHeight, kPixelFormat_Bgrx, picture),
            CodecErrorType::None);
        return picture;
    }

    static std::vector<float> PixelsOf(const VideoFrameRef& frame) {
        Query<Tarvel::ICompletionEventVideoFrame>(frame)->GetEvent()->Wait();
        const void* const address =
            Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame)->GetDeviceAddress();
        std::vector<float> pixels(size_t(kWidth) * kHeight * 4);
        if (frame->GetPixelFormat() == kPixelFormat_GPU16f)
            Dravik::ConvertHalfToFloat(static_cast<const uint16_t*>(address), pixels.data(),
                                       pixels.size());
        else
            std::memcpy(pixels.data(), address, pixels.size() * sizeof(float));
        return pixels;
    }

    std::vector<std::shared_ptr<Dravik::SoftwareDevice>> mDevices;
};

} // namespace

TEST_F(SonyRawVideoFrameTest, GPUFramesFollowTheFormula) {
    const std::vector<uint32_t> table = MakeTable(2.2f);
    const Picture decoded = DecodeByCodec();
    const auto* const words = reinterpret_cast<const uint16_t*>(decoded.Row(kHeight - 1));
    for (const DeviceFramework framework : {DeviceFramework::CUDA, DeviceFramework::OpenCL})
        for (const PixelFormat& format : {kPixelFormat_GPU16f, kPixelFormat_GPU32f})
            for (const bool usesMatrix : {false, true}) {
                const auto device = AddDevice(framework);
                const auto params = MakeParams(table);
                params->useMatrix = usesMatrix;
                const VideoFrameRef target = MakeTarget(device, format);
                ASSERT_EQ(ConvertToGPU(MakeFrame(params), target), 0);
                const std::vector<float> pixels = PixelsOf(target);
                for (size_t i = 0; i < pixels.size(); ++i)
                    ASSERT_NEAR(pixels[i], Convert(words + i / 4 * 4, *params)[i % 4], 1. / 2048)
                        << format << ", framework " << int(framework) << ", value " << i;
            }
}

TEST_F(SonyRawVideoFrameTest, HostFramesOfAllLayouts) {
    AddDevice(DeviceFramework::CUDA);
    const std::vector<uint32_t> table = MakeTable(1);
    const auto params = MakeParams(table);
    const VideoFrameRef frame = MakeFrame(params);
    const Picture decoded = DecodeByCodec();
    const auto* const words = reinterpret_cast<const uint16_t*>(decoded.Row(kHeight - 1));

    VideoFrameRef floats;
    Tarvel::CreateVideoFrame(floats, kPixelFormat_BGrx, kWidth, kHeight, {}, {}, false, false);
    ASSERT_EQ(ConvertToCPU(frame, floats), 0);
    const auto* const values =
        static_cast<const float*>(Query<Tarvel::IVideoFrameMemoryAccess>(floats)->GetAddress());
    for (int i = 0; i < kWidth * kHeight * 4; ++i)
        if (i % 4 < 3) {
            ASSERT_NEAR(values[i], Convert(words + i / 4 * 4, *params)[size_t(i % 4)], 1. / 1024)
                << i;
        }

    VideoFrameRef planar;
    Tarvel::CreateVideoFrame(planar, kPixelFormat_nv12, kWidth, kHeight, {}, {}, false, false);
    const auto memory = Query<Tarvel::IVideoFrameMemoryAccess>(planar);
    auto* const bytes = static_cast<uint8_t*>(memory->GetAddress());
    std::fill_n(bytes, memory->GetSize(), Picture::kUnwritten);
    ASSERT_EQ(ConvertToCPU(frame, planar), 0);
    const size_t chroma = size_t(kWidth) * kHeight;
    EXPECT_TRUE(std::any_of(bytes + chroma, bytes + memory->GetSize(),
                            [](uint8_t byte) { return byte != Picture::kUnwritten; }));
}

TEST_F(SonyRawVideoFrameTest, EveryFailureLeavesTheHostFrameAndIsTracedOnce) {
    const auto device = AddDevice(DeviceFramework::CUDA);
    const std::vector<uint32_t> table = MakeTable(1);
    VideoFrameRef target;
    Tarvel::CreateVideoFrame(target, kPixelFormat_bgra, kWidth, kHeight, {}, {}, false, false);
    const auto* const bytes =
        static_cast<const uint8_t*>(Query<Tarvel::IVideoFrameMemoryAccess>(target)->GetAddress());
    FailureTraces traces;
    const auto convert = [&](const std::shared_ptr<SonyRawDecodeParams>& params) {
        const VideoFrameRef frame = MakeFrame(params);
        traces.Take();
        const int32_t answer = ConvertToCPU(frame, target);
        const std::vector<std::string> lines = traces.Take();
        EXPECT_EQ(lines.size(), answer < 0 ? 1 : 0) << testing::PrintToString(lines);
        EXPECT_EQ(answer < 0, std::all_of(
                                  bytes, bytes + size_t(kWidth) * kHeight * 4,
                                  [](uint8_t byte) { return byte == 0; }));
        return answer;
    };
    const auto expectFailure = [&](const std::shared_ptr<SonyRawDecodeParams>& params,
                                   const char* what) {
        EXPECT_EQ(convert(params), kFailed) << what;
    };
    expectFailure(nullptr, "no parameters");
    auto params = MakeParams(table);
    params->lutValues = nullptr;
    expectFailure(params, "no table");
    params = MakeParams(table);
    params->compressedSample = nullptr;
    expectFailure(params, "no sample");
    params->compressedSample = quoncore::allocator::RecycledMemory::Create(10000);
    expectFailure(params, "no frame");
    Calls::Reset();
    Calls::Fail("RawDev.decode");
    expectFailure(MakeParams(table), "no picture");
    SonyRaw::Terminate();
    Calls::Fail("createSonyRawDev"); // the next frame tries again
    expectFailure(MakeParams(table), "no decoder");

    // The target's memory, the decoder's and the table's.
    for (const auto& [call, calls] : {std::pair{DeviceCall::Allocate, 3},
                                      {DeviceCall::Map, 1},
                                      {DeviceCall::Unmap, 1},
                                      {DeviceCall::BindTexture, 1},
                                      {DeviceCall::Launch, 1}})
        for (int after = 0; after < calls; ++after) {
            device->Fail(call, after);
            EXPECT_LT(convert(MakeParams(table)), 0) << int(call) << " after " << after;
        }
    device->Unregister(); // the only one
    EXPECT_EQ(convert(MakeParams(table)), kNoMemory);
    const auto another = AddDevice(DeviceFramework::CUDA);
    EXPECT_EQ(convert(MakeParams(table)), 0);
}

TEST_F(SonyRawVideoFrameTest, OtherDevicesAndTargets) {
    const std::vector<uint32_t> table = MakeTable(1);
    const auto metal = AddDevice(DeviceFramework::Metal), cuda = AddDevice(DeviceFramework::CUDA);
    const VideoFrameRef frame = MakeFrame(MakeParams(table));
    Calls::Reset();
    EXPECT_EQ(ConvertToGPU(frame, MakeTarget(metal, kPixelFormat_GPU16f)), kOtherFramework);
    EXPECT_EQ(ConvertToGPU(frame, MakeTarget(cuda, kPixelFormat_bgra)), kFailed);
    EXPECT_EQ(Calls::CallCount("RawDev.decode"), 0u);
    EXPECT_EQ(ConvertToGPU(frame, MakeTarget(cuda, kPixelFormat_GPU16f, 100, 50)), kFailed);
    VideoFrameRef host;
    Tarvel::CreateVideoFrame(host, kPixelFormat_bgra, kWidth, kHeight, {}, {}, false, false);
    EXPECT_THROW(ConvertToGPU(frame, host), quoncore::config::NullPtrException);
}

TEST_F(SonyRawVideoFrameTest, OneDecoderForAllFramesOfADevice) {
    const std::vector<uint32_t> table = MakeTable(1);
    const auto device = AddDevice(DeviceFramework::CUDA);
    const VideoFrameRef target = MakeTarget(device, kPixelFormat_GPU16f);
    const auto params = MakeParams(table);
    Calls::Reset();
    for (const int32_t mode : {0, 2, 2}) { // the camera's own mode wins
        params->decodeMode = mode;
        ASSERT_EQ(ConvertToGPU(MakeFrame(params), target), 0);
    }
    EXPECT_EQ(Calls::CallCount("createSonyRawDev"), 1u);
    EXPECT_EQ(Calls::CallCount("RawDev.init"), 1u);
    SonyRaw::Terminate();
    ASSERT_EQ(ConvertToGPU(MakeFrame(params), target), 0);
    EXPECT_EQ(Calls::CallCount("createSonyRawDev"), 2u);
}

// And its threads. Frames that come later are refused.
TEST_F(SonyRawVideoFrameTest, TheDecoderLeavesWithItsDevice) {
    const std::vector<uint32_t> table = MakeTable(1);
    const auto params = MakeParams(table);
    const auto convert = [&](const std::shared_ptr<Dravik::Device>& device) {
        const VideoFrameRef target = MakeTarget(device, kPixelFormat_GPU16f);
        EXPECT_EQ(ConvertToGPU(MakeFrame(params), target), 0);
        return PixelsOf(target);
    };
    for (const DeviceFramework framework : {DeviceFramework::CUDA, DeviceFramework::OpenCL}) {
        const auto stays = AddDevice(framework), leaves = AddDevice(framework);
        const std::vector<float> expected = convert(stays);
        const int64_t decoders = Calls::AliveCount("Sony RAW decoder");
        const size_t threads = CountThreads();
        EXPECT_EQ(convert(leaves), expected);
        EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), decoders + 1);
        leaves->Unregister();
        ASSERT_EQ(Calls::AliveCount("Sony RAW decoder"), decoders);
        EXPECT_TRUE(ThreadsFallTo(threads, std::chrono::minutes(1)));

        EXPECT_LT(ConvertToGPU(MakeFrame(params), MakeTarget(leaves, kPixelFormat_GPU16f)), 0);
        EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), decoders);
        EXPECT_EQ(convert(stays), expected);
        EXPECT_EQ(convert(AddDevice(framework)), expected);
    }
}

// One clip's mode isn't the next one's.
TEST_F(SonyRawVideoFrameTest, EveryFrameHasItsMode) {
    const std::vector<uint32_t> table = MakeTable(1);
    const auto device = AddDevice(DeviceFramework::OpenCL);
    const VideoFrameRef target = MakeTarget(device, kPixelFormat_GPU16f, 2048 / 16, 1080 / 16);
    const auto params = MakeParams(table);
    const Bytes& frame = Record(k2KType);
    params->cameraType = 1;
    params->compressedSample = quoncore::allocator::RecycledMemory::Create(frame.size());
    std::ranges::copy(std::as_bytes(std::span(frame)), params->compressedSample->Data());
    for (const auto& [mode, flag] : {std::pair{0, 0u}, {3, 1u}, {1, 0u}, {2, 1u}}) {
        params->decodeMode = mode;
        ASSERT_EQ(ConvertToGPU(MakeFrame(params), target), 0);
        EXPECT_EQ(SonyRawSDK::LastControl().decodeMode, flag) << mode;
    }
}

// The kernel runs when everybody has let go of what it reads.
TEST_F(SonyRawVideoFrameTest, MemoryStaysUntilTheDeviceIsDone) {
    const auto device = AddDevice(DeviceFramework::OpenCL);
    const VideoFrameRef target = MakeTarget(device, kPixelFormat_GPU16f);
    std::vector<float> expected;
    for (const bool isHeld : {false, true}) {
        std::vector<uint32_t> table = MakeTable(1);
        if (isHeld)
            device->HoldQueue();
        ASSERT_EQ(ConvertToGPU(MakeFrame(MakeParams(table, {})), target), 0);
        table = {};
        SonyRaw::Terminate();
        if (isHeld) {
            EXPECT_FALSE(
                Query<Tarvel::ICompletionEventVideoFrame>(target)->GetEvent()->IsComplete());
            device->ReleaseQueue();
        }
        const std::vector<float> pixels = PixelsOf(target);
        if (isHeld) {
            EXPECT_EQ(pixels, expected);
        }
        expected = pixels;
    }
}

TEST_F(SonyRawVideoFrameTest, ParametersAndClones) {
    const std::vector<uint32_t> table = MakeTable(1);
    const auto params = MakeParams(table);
    const VideoFrameRef frame = MakeFrame(params); // without a GPU
    const auto resident = Query<Tarvel::IHardwareResidentVideoFrame>(frame);
    EXPECT_EQ(resident->GetSampleSize(), int64_t(Record(kHDType).size()));

    const VideoFrameRef clone = frame->CloneFrame();
    EXPECT_EQ(clone->GetBounds().right, kWidth);
    EXPECT_EQ(clone->GetPixelFormat(), kPixelFormat_GPU16f);
    EXPECT_EQ(Query<Tarvel::IHardwareResidentVideoFrame>(clone)->GetSampleSize(), 0);
    EXPECT_EQ(params.use_count(), 3);

    EXPECT_EQ(resident->SetDecodeParams(std::shared_ptr<SonyRawDecodeParams>()), kFailed);
    EXPECT_EQ(params.use_count(), 2);
    EXPECT_EQ(resident->GetSampleSize(), int64_t(Record(kHDType).size()));

    SonyRawDecodeParams moved(*params);
    const SonyRawDecodeParams last(std::move(moved));
    EXPECT_EQ(last.compressedSample, params->compressedSample);
    EXPECT_EQ(moved.compressedSample, nullptr);
    EXPECT_EQ(moved.cameraType, 8u);

    const auto large = std::make_shared<SonyRawDecodeParams>();
    large->compressedSample = quoncore::allocator::RecycledMemory::Create(0);
    large->compressedSample->AttachToExternalBuffer(params.get(), 5'000'000'000, params);
    EXPECT_EQ(resident->SetDecodeParams(large), 0);
    EXPECT_EQ(resident->GetSampleSize(), 705'032'704);
    large->compressedSample->AttachToExternalBuffer(nullptr, 5, nullptr);
    EXPECT_EQ(resident->SetDecodeParams(large), 0);
    EXPECT_EQ(resident->GetSampleSize(), 0);
}
