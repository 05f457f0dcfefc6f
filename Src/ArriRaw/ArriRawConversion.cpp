/*
 * Runs a frame's chain of transforms and has the device turn the resulting 32-bit floats into the
 * target's pixels. ConvertToGPUFrame checks target and parameters, takes the platform from the
 * frame's renderer and waits in PushThroughChain for the developed sample. GetPitch then supplies
 * the row length for a Dravik swizzle. The device may still be busy with that when the function
 * returns, so the sample has to live until the event set on the target.
 */
#include "ArriRaw/ArriRawConversion.h"

#include "ArriRaw/ArriRawUtils.h"
#include "Framework/Trace.h"
#include "Framework/VideoFrames.h"

#include <CUDA/Runtime.h>
#include <Dravik/CommandQueue.h>
#include <Pelmora/Pelmora.h>
#include <Tarvel/GPUFrames.h>

namespace Wendrix::ArriRaw {

using namespace ArriImageSdk;
using quoncore::classref::Query;
using quoncore::utility::Guid;
using quonmediatypes::Point;
using Transform::IAsyncSample;

namespace {

constexpr int kTraceLevel = 7;
constexpr char kTraceCategory[] = "Wendrix";

using QueuePointer = SharedPtr<Platform::ICommandQueueProvider>;
using SamplePointer = SharedPtr<IAsyncSample>;

template<typename... Parts>
int32_t Fail(const Parts&... parts) {
    Framework::TraceIn(kTraceCategory, kTraceLevel, parts...);
    // Has to be negative, since ConvertToGPUFrame recognises a failed chain by that.
    return Tarvel::kResult_Failed;
}

// Works on a shared pointer of its own, so params.inputSample stays as it was. Only the last
// sample's future is waited for, and a sample without one counts as finished.
int32_t PushThroughChain(const ArriRawDecodeParams& params, const Types::UUID& platform,
                         const QueuePointer& queue, SamplePointer& sample) {
    sample = params.inputSample;
    for (const auto& instance : params.transformInstances) {
        // Catches a missing input sample as well as an earlier transform that reported success
        // without an output.
        if (!instance || !sample)
            return Fail("A transform or its sample is missing");
        const bool staysOnPlatform = instance->outputPlatform() == platform;
        SamplePointer output;
        const Result pushed = instance->push(
            sample, queue, staysOnPlatform ? params.platformAllocator : params.hostAllocator,
            params.platformAllocator, output);
        if (!pushed)
            return Fail("Transform Push failed: ", pushed.msg());
        sample = output;
    }
    // Without transforms the sample would still be the undeveloped input.
    if (!sample || params.transformInstances.empty())
        return Fail("No developed sample");
    const auto future = sample->future();
    if (future && future->wait() != Platform::TaskStatus::Complete)
        return Fail("Failed in getting sample");
    return Tarvel::kResult_Success;
}

// Bytes from a row to the next.
uint32_t GetPitch(const IAsyncSample& sample) {
    const auto metadata = sample.metadata();
    const std::string_view pitch = Metadata::Structural::Properties::pitch();
    const auto* const descriptor = Metadata::Reflect::metaDescriptor(metadata->name());
    if (!descriptor)
        throw Result("Failed to find a constraint for element '" + metadata->name() + "'.");
    if (!descriptor->hasProperty(pitch))
        throw Result("Could not find constraint for sub element '" + std::string(pitch) + "'.");
    // Answers 0 for a property that is known but yields no value; an unknown element or property
    // has thrown above.
    return Metadata::readProperty<uint32_t>(*metadata, pitch).value_or(0);
}

// The caller shares its parameters, so the source depth is changed in a copy. The answer is null
// without colours or with colour management off.
std::shared_ptr<Dravik::ColorConvertParams>
ForFloats(const std::shared_ptr<Dravik::ColorConvertParams>& colors) {
    if (!colors || !Pelmora::ColorSpaceUtils::IsArriRawColorManaged())
        return nullptr;
    const auto copy = std::make_shared<Dravik::ColorConvertParams>(*colors);
    copy->sourceBits = 32;
    return copy;
}

} // namespace

int32_t ConvertToGPUFrame(const ArriRawDecodeParams* params, const Guid& frameRenderer,
                          const Point& size, const Tarvel::VideoFrameRef& target,
                          const std::shared_ptr<Dravik::ColorConvertParams>& colors,
                          const Guid& renderer) {
    const auto completion = QueryCompletionEventFrame(target);
    const std::shared_ptr<Dravik::Device> device = completion->GetDevice();
    if (!params || !device)
        return Fail(params ? "The target has no device" : "The frame has no parameters");
    const auto memory = Query<Tarvel::IGPUVideoFrameMemoryAccess>(target);
    const auto rows = Query<Tarvel::IVideoFrame2DPixelMemoryAccess>(target);
    void* const pixels = memory->GetDeviceAddress();
    const int32_t rowBytes = rows->GetRowBytes();
    const quonmediatypes::Rect bounds = target->GetBounds();
    if (Point{bounds.right, bounds.bottom} != size)
        return Fail("The target has another size: ", bounds.right, " x ", bounds.bottom);

    const Types::UUID platform = ArriRawUtils::PlatformIdFromGpuGuid(frameRenderer);
    // CUDA keeps the current device per host thread, so it is chosen on the thread that pushes the
    // chain, and before the push.
    if (params->selectCudaDevice && platform == Platform::Cuda::platformId() &&
        cudaSetDevice(int(params->cudaDevice)) != cudaSuccess)
        return Fail("No CUDA device ", params->cudaDevice);
    QueuePointer queue;
    if (!params->computeDevice || !params->computeDevice->commandQueueProvider(queue))
        return Fail("No command queue");
    SamplePointer sample;
    if (const int32_t pushed = PushThroughChain(*params, platform, queue, sample); pushed < 0)
        return pushed;

    // Kept in 64 bits so that the product with the height can't wrap.
    const uint64_t pitch = GetPitch(*sample);
    const auto block = sample->memory();
    if (pitch * uint64_t(size.y) > block->size())
        return Fail("The developed sample is too small: ", block->size(), " bytes");
    // At a width of 1920 a row with three floats a pixel has 23,040 bytes, one with a single float
    // 7,680. Read as monochrome, the longer row would give only its first 640 pixels, each spread
    // over three.
    if (params->monochrome && pitch == 3 * sizeof(float) * uint64_t(size.x))
        return Fail("The developed sample isn't monochrome");
    const auto swizzle =
        params->monochrome ? Dravik::SwizzleMonochrome32ftoBGRA32f : Dravik::SwizzleRGB32ftoBGRA32f;
    const int32_t answer = swizzle(device, block->data(), pitch, size.x, size.y, pixels,
                                   target->GetPixelFormat(), rowBytes, ForFloats(colors), renderer);
    if (answer < 0)
        return Fail("The picture doesn't fit the target: ", target->GetPixelFormat());

    // Recorded after the swizzle: an event taken earlier could complete while the target is still
    // being written.
    const auto event = device->GetCommandQueue().RecordEvent();
    completion->SetEvent(event);
    // Until then the device reads the sample.
    Dravik::AddEventPoll(device, event, [sample, queue] {
        // The captures matter more than the trace: these shared pointers keep the sample and the
        // queue alive while the poll is pending.
        WENDRIX_TRACE(kTraceLevel, kTraceCategory, "Processing of Arri sample is complete");
    });
    return answer;
}

} // namespace Wendrix::ArriRaw
