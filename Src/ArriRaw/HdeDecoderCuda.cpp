/*
 * Queues the decoding of an HDE frame on a CUDA stream and returns without waiting for it. A push
 * checks its arguments, opens the frame, gathers four buffers, then queues the copy to the device
 * and the decoding behind it. An event recorded after both marks the end of the work. The buffers
 * and the event move into a future that travels with the output sample, and that future keeps the
 * memory alive while the stream may still use it. If anything fails once work may have been
 * queued, push waits for the stream before the buffers go.
 */
#include "ArriRaw/HdeDecoderCuda.h"

#include "ArriRaw/HdeObject.h"

#include <CUDA/Runtime.h>

#include <algorithm>
#include <optional>
#include <utility>

namespace Wendrix::ArriRaw::HdeDecoder {

using namespace ArriImageSdk;
using Platform::ICudaCommandQueueProvider;
using Platform::IMemoryBlock;
using Platform::TaskStatus;
using Types::UUID;

namespace {

// Memory that the stream uses.
struct Buffers {
    // Shared with the input sample, so the caller may drop the sample while the copy is still
    // under way.
    SharedPtr<IMemoryBlock> compressed; // the host's
    SharedPtr<IMemoryBlock> input;      // its copy on the device
    SharedPtr<IMemoryBlock> output;
    // Goes back to the decoder's cache when the last holder lets go, which must not happen while
    // the device still reads it.
    std::shared_ptr<ParameterBuffer> parameters;
};

// Keeps the buffers until the stream is done with them.
class HdeCudaFuture final : public HdeObject<Platform::ITaskFuture> {
public:
    // Takes over the event, which must be valid and already recorded.
    HdeCudaFuture(Buffers buffers, cudaEvent_t event)
        : mBuffers(std::move(buffers)), mEvent(event) {}
    ~HdeCudaFuture() override {
        // The wait has to come first: the members are destroyed after this body, and the stream
        // may be using their memory until the event has passed. Dropping the last reference to a
        // future can therefore block.
        cudaEventSynchronize(mEvent);
        cudaEventDestroy(mEvent);
    }

    TaskStatus isReady() const override {
        // Asks without blocking. Not ready is the normal answer while the stream is working, so it
        // is kept apart from real errors.
        switch (cudaEventQuery(mEvent)) {
        case cudaSuccess:
            return TaskStatus::Complete;
        case cudaErrorNotReady:
            return TaskStatus::Pending;
        default:
            return TaskStatus::Failed;
        }
    }
    Result result() const override { return Result::success(); }
    TaskStatus wait() const override {
        return cudaEventSynchronize(mEvent) == cudaSuccess ? TaskStatus::Complete
                                                           : TaskStatus::Failed;
    }

private:
    const Buffers mBuffers;
    const cudaEvent_t mEvent;
};

// An event behind all that the stream was given so far; null when CUDA refuses.
cudaEvent_t RecordEvent(cudaStream_t stream) {
    // With this flag a thread that waits for the event sleeps instead of spinning on a processor.
    constexpr uint32_t kBlockingSync = 1;
    cudaEvent_t event = nullptr;
    if (cudaEventCreateWithFlags(&event, kBlockingSync | cudaEventDisableTiming) != cudaSuccess)
        return nullptr;
    if (cudaEventRecord(event, stream) == cudaSuccess)
        return event;
    // The event exists but marks nothing, so it is destroyed here and the caller sees the same
    // null as for a failed creation.
    cudaEventDestroy(event);
    return nullptr;
}

// Both steps go to the same stream, which runs its work in order, so the decoder finds the copy
// complete. Success means that the work was queued, not that the picture is there.
Result Enqueue(const codex_hde_decode_ctx& context, const ICudaCommandQueueProvider& queue,
               const Buffers& buffers) {
    // Stays within both blocks: with 4096 bytes on the device and 3000 compressed bytes, 3000 are
    // copied.
    const size_t bytes = std::min(buffers.input->size(), buffers.compressed->size());
    if (cudaMemcpyAsync(buffers.input->data(), buffers.compressed->data(), bytes,
                        cudaMemcpyHostToDevice, queue.stream()) != cudaSuccess)
        return Result("cudaMemcpyAsync error");
    const codex_hde_error error = codex_hde_decode_cuda_do(
        &context, queue.device(), queue.stream(), buffers.parameters->Data(),
        buffers.parameters->Size(), buffers.input->data(), buffers.input->size(),
        buffers.output->data(), buffers.output->size(), false);
    return error == codex_hde_ok
               ? Result::success()
               : Result("Cuda HDE decoding failed: " + std::to_string(int32_t(error)));
}

} // namespace

// The input platform is inherited, as compressed frames still arrive in host memory.
UUID HdeDecoderCuda::outputPlatform() const {
    return Platform::Cuda::platformId();
}
UUID HdeDecoderCuda::processingPlatform() const {
    return Platform::Cuda::platformId();
}

Result HdeDecoderCuda::push(const SharedPtr<IAsyncSample>& input,
                            const SharedPtr<ICommandQueueProvider>& queue,
                            const SharedPtr<IMemoryAllocator>& outputAllocator,
                            const SharedPtr<IMemoryAllocator>& allocator,
                            SharedPtr<IAsyncSample>& output) {
    if (!input || !input->memory())
        return {ErrorCode::InvalidArgument, "Invalid input sample"};
    // The copy in Enqueue is from host to device, so the source can't be device memory.
    if (input->memory()->platformId() != Platform::Cpu::platformId())
        return {ErrorCode::InvalidState, "HDE incoming must be on host memory"};
    // The interface id is what makes the static_cast below valid.
    if (!queue || queue->interfaceId() != ICudaCommandQueueProvider::kInterfaceId)
        return {ErrorCode::InvalidArgument, "HdeDecoderCuda: queueProvider must be of cuda type"};
    if (!outputAllocator || !allocator)
        return {ErrorCode::NullPointer, "Allocator is null"};
    const auto& cudaQueue = static_cast<const ICudaCommandQueueProvider&>(*queue);

    Context context;
    // Opened as one part; the frame isn't split here.
    if (const Result opened = OpenFrame(input, 1, context); !opened)
        return opened;
    Buffers buffers{.compressed = input->memory(), .input = {}, .output = {}, .parameters = {}};
    const size_t parameterSize = codex_hde_decode_cuda_sizeof_parameter_buffer(context.get());
    // A size of zero is how the library's failure shows, so it is caught before anything is
    // allocated with it.
    if (parameterSize == 0)
        return {ErrorCode::InvalidSize, "HdeDecoderCuda: Hde returned zero param buffer size"};
    buffers.parameters = mParameterBuffers->GetBuffer(parameterSize);
    if (!buffers.parameters)
        return Result("cudaHostAllocError");
    const size_t inputSize = codex_hde_decode_cuda_recommended_sizeof_input_buffer(context.get());
    if (inputSize == 0)
        return {ErrorCode::InvalidSize, "Error calling hde_recommended_sizeof"};
    // The device copy comes from the general allocator, while the picture comes from
    // outputAllocator because it leaves with the output sample.
    if (!allocator->allocate(inputSize, buffers.input))
        return Result("cudaHostAllocError");
    Picture picture;
    if (const Result known = GetPicture(*context, picture); !known)
        return known;
    if (!outputAllocator->allocate(picture.bytes, buffers.output))
        return Result("cudaHostAllocError");

    // From here on the stream may hold pointers into the buffers, so no path may leave without a
    // wait or a future that owns them.
    const Result enqueued = Enqueue(*context, cudaQueue, buffers);
    const cudaEvent_t event = enqueued ? RecordEvent(cudaQueue.stream()) : nullptr;
    if (!event) {
        cudaStreamSynchronize(cudaQueue.stream()); // it may have begun to use the buffers
        return enqueued ? Result("Error recording cuda event in HdeCudaFuture") : enqueued;
    }
    // Taken before the move below, which leaves buffers.output empty. The sample and the future
    // then share the block.
    const SharedPtr<IMemoryBlock> decoded = buffers.output;
    const SharedPtr<Platform::ITaskFuture> future =
        makeShared<HdeCudaFuture>(std::move(buffers), event);
    return Transform::makeAsyncSample(input->index(), input->time(),
                                      DescribeOutput(*input, uint64_t(picture.pitch)), decoded,
                                      future, output);
}

} // namespace Wendrix::ArriRaw::HdeDecoder
