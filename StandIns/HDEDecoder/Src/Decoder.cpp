/*
 * Puts the C entries on top of ReadFrame and DecodeHalf. A context holds the parsed header and
 * spans into the caller's data. codex_hde_decode_do decodes from them on the calling thread, while
 * codex_hde_decode_cuda_do leaves a CudaJob in the parameter buffer and queues DecodeOnStream,
 * which parses the input anew and so needs no context.
 */
#include "CodedFrame.h"
#include "HDEDecoder/HDEDecoder.h"

#include <Calls/Calls.h>
#include <CUDA/Runtime.h>

#include <cstring>
#include <new>

using namespace HDEDecoder;

struct codex_hde_decode_ctx {
    CodedFrame frame;
    size_t size; // of the data
    uint32_t partCount;
    // Counts the contexts that exist, so that a test can find one that was never destroyed.
    Calls::Alive alive{"HDE context"};
};

namespace {

constexpr uint32_t k16Bit = 0x100; // an image type: this, and the native one

// What a decode on a device needs when its context is gone. It lies in the parameter buffer.
struct CudaJob {
    const uint8_t* input;
    size_t inputSize;
    uint16_t* output;
};

// Widened before multiplying, since 65535 * 65535 samples don't fit in 32 bits.
size_t GetOutputSize(const CodedFrame& frame) {
    return size_t(frame.width) * size_t(frame.height) * sizeof(uint16_t);
}

// Runs when the stream gets to it and has no way to report an error, which is why damaged frames
// are refused before it is queued.
void DecodeOnStream(void* parameters) {
    CudaJob job;
    std::memcpy(&job, parameters, sizeof(job));
    if (const auto frame = ReadFrame({job.input, job.inputSize}))
        for (int half = 0; half < 2; ++half)
            DecodeHalf(*frame, half, job.output);
}

} // namespace

// For entries that return an error code; the others call Calls::Enter themselves. The semicolon at
// the place of use ends the return statement.
#define ENTER(entry)                                                                               \
    if (const auto failure = Calls::Enter(entry, codex_hde_failed))                                \
    return codex_hde_error(*failure)

uint32_t codex_hde_native_image_type_to_16bit(uint32_t native_type) {
    return native_type | k16Bit;
}

codex_hde_error codex_hde_decode_ctx_new(codex_hde_decode_ctx** context, const void* data,
                                         size_t size, uint32_t image_type, uint32_t part_count) {
    ENTER("codex_hde_decode_ctx_new");
    if (!context || !data || part_count < 1 || part_count > 2)
        return codex_hde_invalid_argument;
    // On this and the other early returns *context stays as the caller left it.
    const auto frame = ReadFrame({static_cast<const uint8_t*>(data), size});
    if (!frame)
        return codex_hde_invalid_data;
    // The caller passes the 16-bit form: 0x102 for a 13-bit frame, whose native type is 2. The
    // bare 2 is refused.
    if (image_type != codex_hde_native_image_type_to_16bit(frame->type))
        return codex_hde_wrong_type;
    *context = new (std::nothrow) codex_hde_decode_ctx{*frame, size, part_count};
    return *context ? codex_hde_ok : codex_hde_failed;
}

codex_hde_error codex_hde_decode_image_size(const codex_hde_decode_ctx* context, uint32_t* width,
                                            uint32_t* height) {
    ENTER("codex_hde_decode_image_size");
    if (!context || !width || !height)
        return codex_hde_invalid_argument;
    *width = uint32_t(context->frame.width);
    *height = uint32_t(context->frame.height);
    return codex_hde_ok;
}

size_t codex_hde_decode_sizeof_output_buffer(uint32_t image_type, uint32_t width, uint32_t height) {
    if (Calls::Enter("codex_hde_decode_sizeof_output_buffer") || !(image_type & k16Bit))
        return 0;
    return size_t(width) * height * sizeof(uint16_t);
}

codex_hde_error codex_hde_decode_do(const codex_hde_decode_ctx* context, void* output,
                                    size_t output_size, uint32_t part) {
    ENTER("codex_hde_decode_do");
    if (!context || !output || part >= context->partCount)
        return codex_hde_invalid_argument;
    // The output is the whole picture even when one of two parts is asked for, as DecodeHalf finds
    // the rows of its half by itself.
    if (output_size < GetOutputSize(context->frame))
        return codex_hde_buffer_too_small;
    auto* const picture = static_cast<uint16_t*>(output);
    // With two parts, the part is the half. With one, part can only be 0, so the first call does
    // the upper half and the second the lower.
    if (!DecodeHalf(context->frame, int(part), picture) ||
        (context->partCount == 1 && !DecodeHalf(context->frame, 1, picture)))
        return codex_hde_invalid_data;
    return codex_hde_ok;
}

void codex_hde_decode_destroy(codex_hde_decode_ctx* context) {
    delete context;
}

size_t codex_hde_decode_cuda_sizeof_parameter_buffer(const codex_hde_decode_ctx* context) {
    if (Calls::Enter("codex_hde_decode_cuda_sizeof_parameter_buffer") || !context)
        return 0;
    return sizeof(CudaJob) + size_t(context->frame.height) * sizeof(uint32_t); // and a word a row
}

size_t codex_hde_decode_cuda_recommended_sizeof_input_buffer(const codex_hde_decode_ctx* context) {
    constexpr size_t kAlignment = 256;
    if (Calls::Enter("codex_hde_decode_cuda_recommended_sizeof_input_buffer") || !context)
        return 0;
    // Rounds up to a multiple of 256: 256 bytes stay 256, 257 become 512.
    return (context->size + kAlignment - 1) / kAlignment * kAlignment;
}

codex_hde_error codex_hde_decode_cuda_do(const codex_hde_decode_ctx* context, int32_t,
                                         CUstream_st* stream, void* parameters,
                                         size_t parameters_size, const void* input,
                                         size_t input_size, void* output, size_t output_size,
                                         bool) {
    ENTER("codex_hde_decode_cuda_do");
    if (!context || context->partCount != 1 || !parameters || !input || !output)
        return codex_hde_invalid_argument;
    if (parameters_size < sizeof(CudaJob) || input_size < context->size ||
        output_size < GetOutputSize(context->frame))
        return codex_hde_buffer_too_small;
    // Reads the data the context was made from, not the input, so they still have to be there
    // during this call.
    if (!IsWhole(context->frame)) // the stream couldn't tell
        return codex_hde_invalid_data;
    // Takes the frame's own size, not input_size, or the padding behind the frame would count as
    // data of the lower half.
    const CudaJob job{static_cast<const uint8_t*>(input), context->size,
                      static_cast<uint16_t*>(output)};
    std::memcpy(parameters, &job, sizeof(job));
    return cudaLaunchHostFunc(stream, DecodeOnStream, parameters) == cudaSuccess ? codex_hde_ok
                                                                                 : codex_hde_failed;
}
