/*
 * Decodes HDE frames on the CPU as a transform for the SDK's chain. A push opens a context on the
 * input's memory, asks it for the picture's size, allocates the output and has two parts decoded
 * at the same time on the host's executor, then waits for both and wraps the block in a sample. A
 * shared job keeps input, context and output alive for as long as a part uses them. Errors come
 * back as a Result.
 */
#include "ArriRaw/HdeDecoder.h"

#include "ArriRaw/HdeDecoderFactory.h"

#include <quoncore/async.h>
#include <quoncore/threads.h>

#include <array>
#include <chrono>

namespace Wendrix::ArriRaw::HdeDecoder {

using namespace ArriImageSdk;
using Types::UUID;

namespace {

// Any coding other than the two 12-bit ones, a missing one included, counts as 13-bit. The native
// type is then mapped to its 16-bit form, which sets the layout of the output.
uint32_t GetImageType(const IMetaElement& metadata) {
    const auto coding = Metadata::readProperty<std::string>(
                            metadata, Metadata::Structural::Properties::pictureEssenceCoding())
                            .value_or("");
    return codex_hde_native_image_type_to_16bit(coding == kCoding12Bit ? codex_hde_native_12bit
                                                : coding == kCoding12BitReverse
                                                    ? codex_hde_native_12bit_reverse
                                                    : codex_hde_native_13bit);
}

using Status = quoncore::async::Future<codex_hde_error>;

// What the halves of a frame share, until the last one has ended.
struct Job {
    SharedPtr<IAsyncSample> input; // whose memory the context reads
    // Declared after the input and so destroyed before it: the context is gone by the time the
    // memory that it reads may be freed.
    std::shared_ptr<codex_hde_decode_ctx> context;
    SharedPtr<Platform::IMemoryBlock> output;
};

Status StartPart(const std::shared_ptr<const Job>& job, uint32_t part) {
    quoncore::async::Promise<codex_hde_error> promise;
    // Taken before the promise moves into the task, after which this function can't reach it.
    const Status status = promise.GetFuture();
    quoncore::threads::CallAsyncImpl(
        quoncore::threads::GetIOBoundExecutor(),
        [owner = job, part, promise = std::move(promise)]() mutable {
            // Both tasks pass the same context and the whole output block; only the part's number
            // tells them apart.
            const codex_hde_error error = codex_hde_decode_do(
                owner->context.get(), owner->output->data(), owner->output->size(), part);
            owner = nullptr; // who waits finds nothing left
            promise.SetValue(error);
        },
        0);
    return status;
}

// Waits for as long as the part takes: when a day runs out, the loop waits for another. A task
// dropped before it ran breaks its promise, and that becomes a failed Result, so the exception
// doesn't get out to the SDK.
Result Finish(const Status& status) {
    constexpr std::chrono::hours kPatience(24);
    while (!quoncore::async::WaitForUntypedUntil(
        status, std::chrono::steady_clock::now() + kPatience, true)) {
    }
    try {
        const codex_hde_error error = status.Get();
        return error == codex_hde_ok
                   ? Result::success()
                   : Result("HDE decoding failed: " + std::to_string(int32_t(error)));
    } catch (const quoncore::async::BrokenPromiseException& exception) {
        return Result(exception.what()); // the host has ended
    }
}

} // namespace

HdeDecoder::HdeDecoder(const IMetaElement& metadata) : mImageType(GetImageType(metadata)) {}

UUID HdeDecoder::interfaceId() const {
    return UUID("facca5d7-c495-4822-a90a-5be557b6c00d");
}
UUID HdeDecoder::inputPlatform() const {
    return Platform::Cpu::platformId();
}
UUID HdeDecoder::outputPlatform() const {
    return Platform::Cpu::platformId();
}
UUID HdeDecoder::processingPlatform() const {
    return Platform::Cpu::platformId();
}

// Each frame is decoded by itself, so there is nothing to prepare ahead of a push.
Result HdeDecoder::precharge(SharedPtr<Platform::ITaskFuture>) {
    return {ErrorCode::Unsupported, "intra transform doesn't hold any precharge futures"};
}

// The context goes on reading from the input's memory after this returns, so the caller must keep
// the input at least as long. On failure the caller's context isn't touched.
Result HdeDecoder::OpenFrame(const SharedPtr<IAsyncSample>& input, uint32_t parts,
                             Context& context) const {
    if (!input || !input->memory())
        return {ErrorCode::InvalidArgument, "Invalid input sample"};
    codex_hde_decode_ctx* opened = nullptr;
    if (codex_hde_decode_ctx_new(&opened, input->memory()->data(), input->memory()->size(),
                                 mImageType, parts) != codex_hde_ok)
        return Result(parts == 1 ? "Failed to create CUDA HDE context"
                                 : "Failed to create HDE context");
    context.reset(opened);
    return Result::success();
}

// The pitch comes from the buffer's size and not from the width: 4147200 bytes over 1080 rows make
// 3840 bytes a row. Zero bytes or rows are turned away before the division.
Result HdeDecoder::GetPicture(const codex_hde_decode_ctx& context, Picture& picture) const {
    uint32_t width = 0, height = 0;
    if (codex_hde_decode_image_size(&context, &width, &height) != codex_hde_ok)
        return {ErrorCode::InvalidImage, "HdeDecoderCuda: Error getting size of HDE-MXF image"};
    picture.bytes = codex_hde_decode_sizeof_output_buffer(mImageType, width, height);
    if (picture.bytes == 0 || height == 0)
        return {ErrorCode::InvalidSize, "Invalid HDE image size"};
    picture.pitch = uint32_t(picture.bytes / height);
    return Result::success();
}

Result HdeDecoder::push(const SharedPtr<IAsyncSample>& input,
                        const SharedPtr<ICommandQueueProvider>&,
                        const SharedPtr<IMemoryAllocator>& outputAllocator,
                        const SharedPtr<IMemoryAllocator>&, SharedPtr<IAsyncSample>& output) {
    constexpr uint32_t kParts = 2;
    if (!outputAllocator)
        return {ErrorCode::NullPointer, "Allocator is null"};
    Context context;
    Picture picture;
    if (const Result opened = OpenFrame(input, kParts, context); !opened)
        return opened;
    if (const Result known = GetPicture(*context, picture); !known)
        return known;
    // The size had to be read first, as this moves the context into the job and leaves the local
    // one empty.
    const auto job = std::make_shared<Job>(Job{input, std::move(context), {}});
    if (const Result allocated = outputAllocator->allocate(picture.bytes, job->output); !allocated)
        return allocated;

    // Both parts are started before either is waited for; waiting in between would decode them in
    // turn.
    const std::array<Status, kParts> parts{StartPart(job, 0), StartPart(job, 1)};
    // Both are waited for before a result is looked at. Returning on the first error would let
    // push end while the other part still writes to the output.
    const std::array<Result, kParts> results{Finish(parts[0]), Finish(parts[1])};
    for (const Result& result : results)
        if (!result)
            return result;
    // The sample takes its index and time from the input, so the picture keeps its place in the
    // sequence.
    return Transform::makeSample(input->index(), input->time(),
                                 DescribeOutput(*input, picture.pitch), job->output, output);
}

} // namespace Wendrix::ArriRaw::HdeDecoder
