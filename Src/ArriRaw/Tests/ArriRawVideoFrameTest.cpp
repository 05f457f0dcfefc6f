/*
 * Converts ARRIRAW frames that stay on a device into GPU and host frames, and holds the pixels
 * against those of the codec. A test builds decode parameters from a recording, sets them on a
 * frame made for the same renderer, and then queries that frame for the conversion it wants. The
 * devices are software ones which the fixture registers, so work can be held back or made to fail.
 * Color management, the debug database and the call counts are shared by the process, so tests
 * that change them set them back.
 */
#include "ArriRaw/ArriRawVideoFrame.h"

#include "ArriRaw/ArriRawUtils.h"
#include "ArriRaw/ProcessingChain.h"
#include "CodecTest.h"
#include "FailureTraces.h"
#include "Recording.h"
#include "Wendrix/GPURenderers.h"

#include <Calls/Calls.h>
#include <Dravik/CommandQueue.h>
#include <Dravik/SoftwareDevice.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>
#include <quoncore/exceptions.h>

#include <cmath>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace ArriImageSdk;
using Dravik::DeviceFramework;
using quoncore::classref::Query;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

namespace {

// Both have the top bit set and are negative as int32_t, which is why tests may also check for a
// result below 0.
constexpr int32_t kFailed = int32_t(0xa00f0001), kUnsupported = int32_t(0xa00f000c);

class ArriRawVideoFrameTest : public CodecTest {
protected:
    // Registers a device for each of the two frameworks before any frame is made; the destructor
    // takes them away again so that the next test can register its own.
    ArriRawVideoFrameTest() {
        for (const DeviceFramework framework : {DeviceFramework::CUDA, DeviceFramework::OpenCL})
            mDevices[framework] = Dravik::SoftwareDevice::Register(
                {.framework = framework, .vendor = Dravik::DeviceVendor::NVIDIA});
    }
    ~ArriRawVideoFrameTest() override {
        for (const auto& [framework, device] : mDevices)
            device->Unregister();
    }

    // Fills the parameters as a reader of clips would: allocators, the compressed bytes, an input
    // sample and the transforms. Renderer and platform must belong together, so the platform is
    // derived from the renderer here, and the caller gives the same renderer to MakeFrame.
    static std::shared_ptr<ArriRawDecodeParams> MakeParams(const Recording& recording,
                                                           const Guid& renderer) {
        const Types::UUID& platform = ArriRawUtils::PlatformIdFromGpuGuid(renderer);
        const auto params = std::make_shared<ArriRawDecodeParams>();
        SharedPtr<Platform::IComputeDevice> cpu;
        Platform::deviceManager().device(Platform::Cpu::platformId(), 0, cpu);
        Platform::deviceManager().device(platform, 0, params->computeDevice);
        // Host memory comes from the CPU device even when another device computes, since the bytes
        // are copied into it with memcpy below.
        cpu->allocator(0xC0000000, params->hostAllocator);
        params->computeDevice->allocator(0xC0000000, params->platformAllocator);
        params->compressedSample = quoncore::allocator::RecycledMemory::Create(0);
        params->compressedSample->AttachToExternalBuffer(
            const_cast<uint8_t*>(recording.bytes.data()), recording.bytes.size(), nullptr);

        SharedPtr<Platform::IMemoryBlock> block;
        params->hostAllocator->allocate(recording.bytes.size(), block);
        std::memcpy(block->data(), recording.bytes.data(), recording.bytes.size());
        Transform::makeSample(0, {}, recording.description.metadata, block, params->inputSample);
        // May be local, as the returned chain shares ownership of its transforms.
        ArriRaw::ArriRawInitialize initializer;
        params->transformInstances = initializer.SetupProcessingChain(
            recording.description.metadata, recording.description.settings, kWidth, kHeight,
            platform);
        // Has to agree with the number of channels the transforms deliver; RefusesWhatDoesNotFit
        // tries both ways of getting it wrong.
        params->monochrome = recording.description.isSingleChannel;
        params->selectCudaDevice = true;
        return params;
    }

    // With null parameters the frame is made but never told what to decode, a state that a
    // conversion must refuse.
    static VideoFrameRef MakeFrame(const std::shared_ptr<ArriRawDecodeParams>& params,
                                   const Guid& renderer) {
        VideoFrameRef frame;
        EXPECT_EQ(
            CreateArriRawVideoFrame(frame, kPixelFormat_GPU32f, kWidth, kHeight, {}, {}, renderer),
            0);
        if (params) {
            EXPECT_EQ(Query<Tarvel::IHardwareResidentVideoFrame>(frame)->SetDecodeParams(params),
                      0);
        }
        return frame;
    }

    // Width, height and framework can be varied to get targets that don't fit the frame or that
    // live on the other device.
    VideoFrameRef MakeTarget(const PixelFormat& format, int width = kWidth,
                             DeviceFramework framework = DeviceFramework::CUDA,
                             int height = kHeight) {
        VideoFrameRef target;
        Tarvel::CreateGPUVideoFrame(target, mDevices[framework], format, width, height, {},
                                    FieldType::Progressive, {}, {}, 0, 0, 0, nullptr, {}, false);
        return target;
    }
    static VideoFrameRef MakeHostFrame(const PixelFormat& format) {
        VideoFrameRef target;
        Tarvel::CreateVideoFrame(target, format, kWidth, kHeight, {}, {}, false, false);
        return target;
    }
    static uint8_t* MemoryOf(const VideoFrameRef& frame) {
        return static_cast<uint8_t*>(Query<Tarvel::IVideoFrameMemoryAccess>(frame)->GetAddress());
    }

    static int32_t
    ConvertToGPU(const VideoFrameRef& frame, const VideoFrameRef& target,
                 const std::shared_ptr<Dravik::ColorConvertParams>& colors = nullptr) {
        return Query<Tarvel::IHardwareResidentGPUFrameConversion>(frame)->ConvertToGPUVideoFrame(
            target, RenderQuality::Maximum, colors, {});
    }
    static int32_t ConvertToCPU(const VideoFrameRef& frame, const VideoFrameRef& target) {
        return Query<Tarvel::IHardwareResidentCPUFrameConversion>(frame)->ConvertToCPUVideoFrame(
            target);
    }

    // The same frame by the other road, as B, G, R and 0.
    static std::vector<float> DecodeByCodec(const Recording& recording) {
        const auto decompressor = MakeDecompressor(CodecType::ArriRaw);
        decompressor->BeginDecompression(0, 0, {}, {}, {});
        const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
        KPixHand handle = picture.Handle();
        EXPECT_EQ(decompressor->DecompressPixels(
                      recording.bytes.data(), recording.bytes.size(), kWidth, kHeight,
                      kPixelFormat_BGrx, handle,
                      {.data = &recording.description, .size = sizeof(recording.description)}),
                  CodecErrorType::None);
        return FloatsOf(picture.Contents().data());
    }
    // Copies kWidth * kHeight pixels of four floats, so the memory must hold that many with no
    // padding between rows.
    static std::vector<float> FloatsOf(const uint8_t* memory) {
        std::vector<float> floats(size_t(kWidth) * kHeight * 4);
        std::memcpy(floats.data(), memory, floats.size() * sizeof(float));
        return floats;
    }

    std::map<DeviceFramework, std::shared_ptr<Dravik::SoftwareDevice>> mDevices;
};

} // namespace

TEST_F(ArriRawVideoFrameTest, HostFramesEqualTheCodecsOnEveryPlatform) {
    const CameraSettings grey{.filter = RawCamera::ColorFilter::None};
    // Asks for exact equality: the road through the device may not differ from the codec in a
    // single bit of value, whichever renderer is used.
    const auto expectEqual = [&](const CameraSettings* camera) {
        const Recording recording = Record(*camera);
        const std::vector<float> expected = DecodeByCodec(recording);
        for (const Guid& renderer : {kRenderer_CUDA, kRenderer_OpenCL}) {
            const VideoFrameRef target = MakeHostFrame(kPixelFormat_BGrx);
            ASSERT_EQ(ConvertToCPU(MakeFrame(MakeParams(recording, renderer), renderer), target),
                      0);
            const std::vector<float> pixels = FloatsOf(MemoryOf(target));
            for (size_t i = 0; i < pixels.size(); ++i)
                if (i % 4 != 3) {
                    ASSERT_EQ(pixels[i], expected[i]) << camera->coding << ", " << i;
                }
        }
    };
    for (const CameraSettings* camera : {&kUncompressed12, &kHde12, &kHde13, &grey})
        expectEqual(camera);
    auto& database = quoncore::debug::DebugDatabase::Instance();
    // Sends the compressed frame through the CPU decoder even for GPU renderers. The entry must be
    // cleared again, and is even after a mismatch, since a failed ASSERT returns from expectEqual
    // only.
    database.SetEntry("ArriRaw.HdeDecoder.UseCpuDecoding", "true");
    expectEqual(&kHde12);
    database.ClearEntry("ArriRaw.HdeDecoder.UseCpuDecoding");

    const Recording recording = Record(kHde12);
    const VideoFrameRef planar = MakeHostFrame(kPixelFormat_nv12);
    ASSERT_EQ(
        ConvertToCPU(MakeFrame(MakeParams(recording, kRenderer_CUDA), kRenderer_CUDA), planar), 0);
    // In nv12 the chroma plane follows the luma, so with rows of 256 bytes this is its first byte.
    // It shows that the second plane is written too.
    EXPECT_NE(MemoryOf(planar)[256 * kHeight], 0); // chroma
}

TEST_F(ArriRawVideoFrameTest, MatricesCountWhenTheHostManagesColors) {
    const Recording recording = Record(kUncompressed12);
    const VideoFrameRef frame = MakeFrame(MakeParams(recording, kRenderer_CUDA), kRenderer_CUDA);
    // The matrix swaps the first and third channels and halves the second, so its effect can be
    // told from each channel alone.
    const auto colors = std::make_shared<Dravik::ColorConvertParams>(
        Dravik::ColorConvertParams{.matrix = {0, 0, 1, 0, 0.5f, 0, 1, 0, 0}});
    const std::vector<float> expected = DecodeByCodec(recording);
    for (const bool isManaged : {false, true}) {
        Pelmora::ColorSpaceUtils::SetArriRawColorManaged(isManaged);
        const VideoFrameRef target = MakeTarget(kPixelFormat_GPU32f);
        ASSERT_EQ(ConvertToGPU(frame, target, colors), 0);
        const std::vector<float> pixels = FloatsOf(static_cast<const uint8_t*>(
            Query<Tarvel::IGPUVideoFrameMemoryAccess>(target)->GetDeviceAddress()));
        // Float 400 begins pixel 100. Managed, its first channel is the codec's third, at 402, and
        // the second is halved; unmanaged, the matrix is ignored and both are the codec's own. The
        // fourth is 1 here, where the codec writes 0.
        EXPECT_EQ(pixels[400], expected[isManaged ? 402 : 400]);
        EXPECT_EQ(pixels[401], expected[401] * (isManaged ? 0.5f : 1));
        EXPECT_EQ(pixels[403], 1);
    }
    EXPECT_EQ(colors->sourceBits, 0); // the host's record stays
    // The flag is not tied to a frame, so it would otherwise reach the tests that follow.
    Pelmora::ColorSpaceUtils::SetArriRawColorManaged(false);
}

// The device reads the picture when everybody has let go of it.
TEST_F(ArriRawVideoFrameTest, SamplesStayUntilTheDeviceIsDone) {
    const Recording recording = Record(kHde12);
    const std::vector<float> expected = DecodeByCodec(recording);
    const VideoFrameRef target = MakeTarget(kPixelFormat_GPU32f);
    // With the queue held, the conversion can be queued but not carried out.
    mDevices[DeviceFramework::CUDA]->HoldQueue();
    ASSERT_EQ(
        ConvertToGPU(MakeFrame(MakeParams(recording, kRenderer_CUDA), kRenderer_CUDA), target), 0);
    const auto event = Query<Tarvel::ICompletionEventVideoFrame>(target)->GetEvent();
    // Proves that the work was still to come when the owners went; otherwise the test would show
    // nothing.
    EXPECT_FALSE(event->IsComplete());
    mDevices[DeviceFramework::CUDA]->ReleaseQueue();
    event->Wait();
    EXPECT_EQ(FloatsOf(static_cast<const uint8_t*>(
                  Query<Tarvel::IGPUVideoFrameMemoryAccess>(target)->GetDeviceAddress()))[401],
              expected[401]);
    // Lets pending work of this executor end before the blocks are counted.
    quoncore::threads::GetIOBoundExecutor()->Flush();
    EXPECT_EQ(Calls::AliveCount("ARRI memory block"), 0);
}

// Each case copies the good parameters and spoils one thing, so the frame made from the originals
// stays usable and has to convert near the end. A refusal must return kFailed, leave the target at
// zero and trace once.
TEST_F(ArriRawVideoFrameTest, RefusesWhatDoesNotFit) {
    const Recording recording = Record(kUncompressed12);
    const auto params = MakeParams(recording, kRenderer_CUDA);
    const VideoFrameRef frame = MakeFrame(params, kRenderer_CUDA);
    const VideoFrameRef host = MakeHostFrame(kPixelFormat_bgra);
    FailureTraces traces;
    const auto expectFailure = [&](const std::shared_ptr<ArriRawDecodeParams>& changed) {
        const VideoFrameRef wrong = MakeFrame(changed, kRenderer_CUDA);
        // Drops whatever making the frame has traced, so that the lines counted are those of the
        // conversion.
        traces.Take();
        EXPECT_EQ(ConvertToCPU(wrong, host), kFailed);
        const std::vector<std::string> lines = traces.Take();
        EXPECT_EQ(lines.size(), 1) << testing::PrintToString(lines);
        EXPECT_EQ(MemoryOf(host)[0], 0);
    };
    EXPECT_EQ(ConvertToGPU(frame, MakeTarget(kPixelFormat_GPU32f, kWidth + 1)), kFailed);
    EXPECT_EQ(ConvertToGPU(frame, MakeTarget(kPixelFormat_bgra)), kFailed);
    // A host frame lacks the interface of a GPU frame, which ends in an exception and not in an
    // error code.
    EXPECT_THROW(ConvertToGPU(frame, host), quoncore::config::NullPtrException);
    expectFailure(nullptr);
    auto changed = std::make_shared<ArriRawDecodeParams>(*params);
    changed->transformInstances.clear();
    expectFailure(changed);
    changed = std::make_shared<ArriRawDecodeParams>(*params);
    changed->computeDevice = nullptr;
    expectFailure(changed);
    changed = std::make_shared<ArriRawDecodeParams>(*params);
    changed->inputSample = nullptr;
    expectFailure(changed);
    changed = std::make_shared<ArriRawDecodeParams>(*params);
    // The fixture registers one CUDA device, so there is none with this index.
    changed->cudaDevice = 7;
    expectFailure(changed);
    // The transforms deliver one channel while the flag claims three; the next case is the
    // reverse.
    changed = MakeParams(Record({.filter = RawCamera::ColorFilter::None}), kRenderer_CUDA);
    changed->monochrome = false;
    expectFailure(changed);
    changed = std::make_shared<ArriRawDecodeParams>(*params);
    changed->monochrome = true;
    expectFailure(changed);
    // Frame and target agree on the extra row here, so the mismatch can be found only against the
    // output of the transforms.
    VideoFrameRef taller; // than what the transforms deliver
    CreateArriRawVideoFrame(taller, kPixelFormat_GPU32f, kWidth, kHeight + 1, {}, {},
                            kRenderer_CUDA);
    Query<Tarvel::IHardwareResidentVideoFrame>(taller)->SetDecodeParams(params);
    EXPECT_EQ(ConvertToGPU(taller, MakeTarget(kPixelFormat_GPU32f, kWidth, DeviceFramework::CUDA,
                                              kHeight + 1)),
              kFailed);
    Recording cut = Record(kHde12);
    cut.bytes.pop_back(); // which the decoder on the device finds last
    expectFailure(MakeParams(cut, kRenderer_CUDA));

    Calls::Reset();
    // A good run lists the entries that a conversion calls. The frame exists already, so what
    // MakeParams called is not among them.
    ASSERT_EQ(ConvertToCPU(frame, host), 0);
    for (const auto& [entry, count] : Calls::CallCounts()) {
        // A fresh target for each entry, since the one converted above is no longer zero.
        const VideoFrameRef untouched = MakeHostFrame(kPixelFormat_bgra);
        Calls::Reset();
        Calls::Fail(entry);
        // A conversion may get by without the failed call; just those that report failure must
        // have left the target alone.
        if (ConvertToCPU(frame, untouched) < 0) {
            EXPECT_EQ(MemoryOf(untouched)[0], 0) << entry;
        }
    }
    Calls::Reset();
    // The SDK calls work again, so the fault now lies in the device's launch, and it must reach
    // the caller as well.
    mDevices[DeviceFramework::CUDA]->Fail(Dravik::DeviceCall::Launch);
    EXPECT_EQ(ConvertToCPU(frame, host), kFailed);
}

// Follows the parameters through clones, replacement and moves. A clone converts like its original
// but reports a sample size of 0.
TEST_F(ArriRawVideoFrameTest, ParametersRenderersAndClones) {
    const Recording recording = Record(kUncompressed12);
    const auto params = MakeParams(recording, kRenderer_OpenCL);
    const VideoFrameRef frame = MakeFrame(params, kRenderer_OpenCL);
    MakeFrame(nullptr, kRenderer_CUDA); // changes nothing for the others
    const VideoFrameRef clone = frame->CloneFrame();
    const VideoFrameRef target = MakeHostFrame(kPixelFormat_BGrx);
    EXPECT_EQ(ConvertToCPU(frame, target), 0);
    EXPECT_EQ(ConvertToCPU(clone, target), 0);
    const auto resident = Query<Tarvel::IHardwareResidentVideoFrame>(frame);
    EXPECT_EQ(resident->GetSampleSize(), int64_t(recording.bytes.size()));
    EXPECT_EQ(Query<Tarvel::IHardwareResidentVideoFrame>(clone)->GetSampleSize(), 0);
    // Null parameters are answered with kFailed and still replace the old ones, so the next
    // conversion fails. The sample size keeps its last value all the same.
    EXPECT_EQ(resident->SetDecodeParams(std::shared_ptr<ArriRawDecodeParams>()), kFailed);
    EXPECT_EQ(ConvertToCPU(frame, target), kFailed);
    EXPECT_EQ(resident->GetSampleSize(), int64_t(recording.bytes.size()));

    // Without a device only GPU frames of others can be made.
    const VideoFrameRef software = MakeFrame(MakeParams(recording, {}), {});
    EXPECT_LT(ConvertToCPU(software, target), 0);
    EXPECT_EQ(ConvertToGPU(software, MakeTarget(kPixelFormat_GPU16f)), 0);

    ArriRawDecodeParams moved(*params);
    const ArriRawDecodeParams last(std::move(moved));
    // Two transforms: the ARRIRAW decoder and the conversion to Rec. 709. An uncompressed frame
    // needs no HDE decoder before them.
    EXPECT_EQ(last.transformInstances.size(), 2u);
    EXPECT_TRUE(moved.transformInstances.empty());
    EXPECT_FALSE(moved.inputSample);

    // Without GPU acceleration no such frame can be made, and the reference stays empty. The empty
    // value at the end takes the override back.
    Pelmora::ForceGPUAcceleration(false);
    VideoFrameRef none;
    EXPECT_EQ(CreateArriRawVideoFrame(none, kPixelFormat_GPU32f, 4, 4, {}, {}, kRenderer_CUDA),
              kUnsupported);
    EXPECT_FALSE(none);
    Pelmora::ForceGPUAcceleration({});
}
