/*
 * Runs the HDE decoder as a transform of the SDK, on the CPU and on a CUDA device in software, and
 * compares its output with the samples of an uncompressed recording. A test takes allocators and a
 * command queue from a Queue, wraps a recording's bytes in a sample and pushes it through a
 * decoder. The output may come with a future, which has to be waited for before its memory is
 * read. Other tests hold the CUDA stream, let calls of the SDKs fail or push samples that the
 * decoder must refuse.
 */
#include "ArriRaw/HdeDecoderCuda.h"
#include "ArriRaw/HdeDecoderFactory.h"
#include "ArriRaw/TransformRegistry.h"
#include "Recording.h"

#include <Calls/Calls.h>
#include <CUDA/Runtime.h>
#include <Dravik/SoftwareDevice.h>
#include <HDEDecoder/Encoder.h>
#include <quoncore/debug.h>
#include <Session/HostSession.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

using namespace ArriImageSdk;
using namespace Wendrix::ArriRaw;
using namespace Wendrix::ArriRaw::HdeDecoder;
using Platform::IMemoryBlock;
using Platform::TaskStatus;
using Types::UUID;

namespace {

// Keeps a host session and a CUDA card registered for the length of a test. The body of the
// destructor runs before the members go, so the card is unregistered while the session still
// lives.
struct HdeTransform : testing::Test {
    HdeTransform() { Calls::Reset(); }
    ~HdeTransform() override { card->Unregister(); }

    // Collects what a push needs from device 0 of a platform. Inputs use hostAllocator, as the
    // host fills them with memcpy; the decoder takes its memory from allocator.
    struct Queue {
        explicit Queue(const UUID& platform) {
            SharedPtr<Platform::IComputeDevice> device;
            Platform::deviceManager().device(platform, 0, device);
            device->allocator(0xC0000000, allocator);
            device->transferAllocator(0x60000000, hostAllocator);
            device->commandQueueProvider(provider);
        }

        Result Push(ArriImageSdk::Transform::ITransformInstance& decoder,
                    const SharedPtr<IAsyncSample>& input, SharedPtr<IAsyncSample>& output) const {
            return decoder.push(input, provider, allocator, allocator, output);
        }

        SharedPtr<IMemoryAllocator> allocator, hostAllocator;
        SharedPtr<ICommandQueueProvider> provider;
    };

    // The index 5 given here is what ExpectSamples looks for in the output, to show that the
    // decoder passes it on.
    static SharedPtr<IAsyncSample> MakeSample(const Queue& queue, const Recording& recording) {
        SharedPtr<IMemoryBlock> block;
        queue.hostAllocator->allocate(recording.bytes.size(), block);
        std::memcpy(block->data(), recording.bytes.data(), recording.bytes.size());
        SharedPtr<IAsyncSample> sample;
        ArriImageSdk::Transform::makeSample(5, {1, 25}, recording.description.metadata, block,
                                            sample);
        return sample;
    }

    // The recorder keeps the samples: they are those of an uncompressed frame.
    static void ExpectSamples(const IAsyncSample& sample, const CameraSettings& uncompressed,
                              int height = kHeight) {
        const std::vector<uint8_t> expected = Record(uncompressed, kWidth, height).bytes;
        // Must hold before the memcmp, which reads as many bytes as expected from the output.
        ASSERT_EQ(sample.memory()->size(), expected.size());
        EXPECT_EQ(std::memcmp(sample.memory()->data(), expected.data(), expected.size()), 0);
        // Each sample takes two bytes, so a row is twice the width.
        EXPECT_EQ(Metadata::readProperty<uint32_t>(*sample.metadata(), "pitch"), kWidth * 2u);
        EXPECT_EQ(sample.index(), 5);
    }

    const Session::HostSession session; // its executors decode
    std::shared_ptr<Dravik::SoftwareDevice> card =
        Dravik::SoftwareDevice::Register({.vendor = Dravik::DeviceVendor::NVIDIA});
};

// Both orders of the 12-bit coding must give the same uncompressed samples, hence the one partner
// for two recordings.
TEST_F(HdeTransform, GivesTheSamplesBackOnEveryPlatform) {
    for (const UUID& platform : {Platform::Cpu::platformId(), Platform::Cuda::platformId()})
        for (const auto& [hde, uncompressed] : {std::pair{&kHde12, &kUncompressed12},
                                                {&kHde12Reverse, &kUncompressed12},
                                                {&kHde13, &kUncompressed13}}) {
            const Queue queue(platform);
            const Recording recording = Record(*hde);
            ASSERT_TRUE(MakeFactory(recording.description.metadata));
            const auto decoder =
                TransformRegistry::Create(platform, kTransformId, recording.description.metadata);
            ASSERT_TRUE(decoder);
            SharedPtr<IAsyncSample> output;
            const Result pushed = queue.Push(*decoder, MakeSample(queue, recording), output);
            ASSERT_TRUE(pushed) << pushed.msg();
            // An output without a future is ready at once; with one, the memory may not be read
            // before the wait ends.
            if (const auto future = output->future()) {
                EXPECT_EQ(future->wait(), TaskStatus::Complete);
            }
            ExpectSamples(*output, *uncompressed);
        }
    // Queues, decoders and outputs ended with their rounds, so nothing may be left on the card.
    EXPECT_EQ(card->GetAllocatedMemory(), 0u);
}

TEST_F(HdeTransform, FactoryAndAbstractionAnswerTheSDK) {
    const auto factory = MakeFactory(Record(kHde13).description.metadata);
    SharedPtr<const IMetaElement> output;
    EXPECT_TRUE(factory->outputMetadata(3, output));
    EXPECT_EQ(Metadata::readProperty<std::string>(*output, "pictureEssenceCoding"),
              kUncompressed13.coding);
    SharedPtr<ArriImageSdk::Transform::ITransformAbstraction> abstraction;
    EXPECT_TRUE(factory->makeAbstraction(output, abstraction));
    EXPECT_EQ(abstraction->platformCount(), 2u);
    const UUID &cpu = Platform::Cpu::platformId(), &cuda = Platform::Cuda::platformId();
    // Frames go from the CPU to CUDA but not back, so the direction matters.
    EXPECT_TRUE(abstraction->supportsTransfer(cpu, cuda));
    EXPECT_FALSE(abstraction->supportsTransfer(cuda, cpu));
    SharedPtr<ArriImageSdk::Transform::ITransformInstance> instance;
    EXPECT_TRUE(abstraction->makeInstance(cpu, Platform::Metal::platformId(), cpu, 0, instance));
    // An unsupported platform is no error: the call succeeds and leaves the instance empty, so a
    // caller has to check both.
    EXPECT_FALSE(instance);
    EXPECT_TRUE(abstraction->makeInstance(cpu, cuda, cuda, 0, instance));
    EXPECT_EQ(instance->outputPlatform(), cuda);
    EXPECT_EQ(instance->precharge({}).errorCode(), 10);
}

TEST_F(HdeTransform, CudaKeepsItsBuffersUntilTheStreamIsDone) {
    const Queue queue(Platform::Cuda::platformId());
    const auto& provider = static_cast<const Platform::ICudaCommandQueueProvider&>(*queue.provider);
    const Recording recording = Record(kHde12);
    const auto decoder = makeShared<HdeDecoderCuda>(*recording.description.metadata);
    std::atomic<bool> mayGoOn{false};
    // Blocks while the flag is false. As a host function in the stream it holds up whatever is
    // queued after it.
    const auto hold = [](void* gate) { static_cast<std::atomic<bool>*>(gate)->wait(false); };
    cudaLaunchHostFunc(provider.stream(), hold, &mayGoOn);
    SharedPtr<IAsyncSample> first, second;
    // Both pushes return although the stream stands still: they queue their work and don't wait
    // for it.
    EXPECT_TRUE(queue.Push(*decoder, MakeSample(queue, recording), first));
    EXPECT_TRUE(queue.Push(*decoder, MakeSample(queue, recording), second));
    EXPECT_EQ(first->future()->isReady(), TaskStatus::Pending);
    std::jthread release([&] {
        mayGoOn = true;
        mayGoOn.notify_one();
    });
    first = nullptr; // waits, since the stream still writes
    // Giving up the first output must have blocked until the other thread opened the gate.
    EXPECT_TRUE(mayGoOn);
    EXPECT_EQ(second->future()->wait(), TaskStatus::Complete);
    ExpectSamples(*second, kUncompressed12);
    // Two frames were under way together, so each needed a host buffer of its own. The third push
    // comes when both are done and takes one of these, so the count stays at 2.
    EXPECT_EQ(Calls::CallCount("cudaHostAlloc"), 2u);
    second = nullptr;
    EXPECT_TRUE(queue.Push(*decoder, MakeSample(queue, recording), first));
    EXPECT_EQ(Calls::CallCount("cudaHostAlloc"), 2u);

    // A clip of another size needs other parameters.
    const Recording taller = Record(kHde12, kWidth, kHeight + 10);
    // Repeated so that buffers already fitted to the new size are used again as well.
    for (int i = 0; i < 3; ++i) {
        const Result pushed = queue.Push(*decoder, MakeSample(queue, taller), first);
        ASSERT_TRUE(pushed) << pushed.msg();
        first->future()->wait();
        ExpectSamples(*first, kUncompressed12, kHeight + 10);
    }
}

// After each failure nothing is left, also of what the stream had begun.
TEST_F(HdeTransform, EveryFailureIsReported) {
    for (const UUID& platform : {Platform::Cpu::platformId(), Platform::Cuda::platformId()}) {
        const Recording recording = Record(kHde12);
        // Builds everything anew and drops it on return, so whatever is still alive afterwards has
        // leaked. An output may exist only if the push succeeded.
        const auto push = [&] {
            const Queue queue(platform);
            MakeFactory(recording.description.metadata);
            const auto decoder =
                TransformRegistry::Create(platform, kTransformId, recording.description.metadata);
            const auto input = MakeSample(queue, recording);
            SharedPtr<IAsyncSample> output;
            const Result pushed = queue.Push(*decoder, input, output);
            EXPECT_EQ(bool(pushed), bool(output));
            return pushed;
        };
        Calls::Reset();
        ASSERT_TRUE(push());
        for (const char* entry :
             {"codex_hde_decode_ctx_new", "codex_hde_decode_image_size",
              "codex_hde_decode_sizeof_output_buffer", "codex_hde_decode_do", "cudaHostAlloc",
              "cudaMemcpyAsync", "codex_hde_decode_cuda_do", "cudaEventRecord",
              "cudaEventCreateWithFlags", "codex_hde_decode_cuda_sizeof_parameter_buffer",
              "codex_hde_decode_cuda_recommended_sizeof_input_buffer"}) {
            // Every round ends with a reset and a good push, so this reads the calls of a run
            // without faults. An entry that the platform doesn't use has 0 and is skipped.
            const auto calls = Calls::CallCount(entry);
            for (uint64_t call = 1; call <= calls; ++call) {
                Calls::Reset();
                Calls::Fail(entry, {.call = call});
                EXPECT_FALSE(push()) << entry;
                EXPECT_EQ(Calls::AliveCount("HDE context"), 0) << entry;
                EXPECT_EQ(Calls::AliveCount("CUDA host memory"), 0) << entry;
                EXPECT_EQ(Calls::AliveCount("CUDA event"), 0) << entry;
                EXPECT_EQ(Calls::AliveCount("ARRI memory block"), 0) << entry;
                Calls::Reset();
                ASSERT_TRUE(push());
            }
        }
    }
}

// Each push spoils one thing: no sample, a queue of the wrong platform, input that lies in device
// memory, and a coding other than the one the decoder was made for. The output must stay empty
// through them all.
TEST_F(HdeTransform, RefusesWhatIsNotForIt) {
    const Queue cpu(Platform::Cpu::platformId()), cuda(Platform::Cuda::platformId());
    const Recording recording = Record(kHde12);
    const auto decoder = makeShared<HdeDecoderCuda>(*recording.description.metadata);
    const auto input = MakeSample(cuda, recording);
    SharedPtr<IAsyncSample> output;
    EXPECT_EQ(cuda.Push(*decoder, nullptr, output).errorCode(), 5);
    EXPECT_EQ(cpu.Push(*decoder, input, output).errorCode(), 5);
    SharedPtr<IMemoryBlock> onDevice;
    cuda.allocator->allocate(100, onDevice);
    SharedPtr<IAsyncSample> elsewhere;
    ArriImageSdk::Transform::makeSample(0, {}, recording.description.metadata, onDevice, elsewhere);
    EXPECT_EQ(cuda.Push(*decoder, elsewhere, output).errorCode(), 8);
    EXPECT_EQ(cuda.Push(*decoder, MakeSample(cuda, Record(kHde13)), output).errorCode(), 1);
    EXPECT_FALSE(output);
}

TEST(UseCpuHdeDecoding, FollowsThePlatformAndTheSwitch) {
    EXPECT_TRUE(UseCpuHdeDecoding(true, false));
    EXPECT_FALSE(UseCpuHdeDecoding(true, true));
    EXPECT_FALSE(UseCpuHdeDecoding(false, false));
    auto& database = quoncore::debug::DebugDatabase::Instance();
    // The entry wins over the second argument, which alone would give false. It is cleared because
    // the database outlives the test.
    database.SetEntry("ArriRaw.HdeDecoder.UseCpuDecoding", "true");
    EXPECT_TRUE(UseCpuHdeDecoding(true, true));
    database.ClearEntry("ArriRaw.HdeDecoder.UseCpuDecoding");
}

} // namespace
