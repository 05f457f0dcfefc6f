// The Codex HDE decoder: ARRIRAW frames that were compressed without loss, back to the sensor's
// samples in 16-bit words. A vendor's library with the same entries can take its place.
#pragma once

#include <cstddef>
#include <cstdint>

#define HDE_API __attribute__((visibility("default")))

enum codex_hde_error : int32_t {
    codex_hde_ok = 0,
    codex_hde_invalid_argument = 1,
    codex_hde_invalid_data = 2, // no frame, or damaged
    codex_hde_wrong_type = 3,   // a frame of another coding
    codex_hde_buffer_too_small = 4,
    codex_hde_failed = 5,
};

// What is in the file: 12 bits, 12 bits reverse, 13 bits.
enum codex_hde_native_type : uint32_t {
    codex_hde_native_12bit = 0,
    codex_hde_native_12bit_reverse = 1,
    codex_hde_native_13bit = 2,
};

struct codex_hde_decode_ctx;
struct CUstream_st;

extern "C" {

HDE_API uint32_t codex_hde_native_image_type_to_16bit(uint32_t native_type);

// The data have to stay until the context is destroyed. A frame has one part, or two that threads
// decode at the same time: the upper half and the lower one.
HDE_API codex_hde_error codex_hde_decode_ctx_new(codex_hde_decode_ctx** context, const void* data,
                                                 size_t size, uint32_t image_type,
                                                 uint32_t part_count);
HDE_API codex_hde_error codex_hde_decode_image_size(const codex_hde_decode_ctx* context,
                                                    uint32_t* width, uint32_t* height);
// Rows without gaps; 0 for sizes and types that can't be.
HDE_API size_t codex_hde_decode_sizeof_output_buffer(uint32_t image_type, uint32_t width,
                                                     uint32_t height);
HDE_API codex_hde_error codex_hde_decode_do(const codex_hde_decode_ctx* context, void* output,
                                            size_t output_size, uint32_t part);
HDE_API void codex_hde_decode_destroy(codex_hde_decode_ctx* context); // null is fine

// On CUDA, for contexts with one part. Both sizes are 0 on failure.
HDE_API size_t codex_hde_decode_cuda_sizeof_parameter_buffer(const codex_hde_decode_ctx* context);
HDE_API size_t
codex_hde_decode_cuda_recommended_sizeof_input_buffer(const codex_hde_decode_ctx* context);
// Enqueues the decode and returns. The context may go at once; all buffers have to stay until the
// stream is done. The input is the compressed frame, copied to the device before. The last argument
// is false.
HDE_API codex_hde_error codex_hde_decode_cuda_do(const codex_hde_decode_ctx* context,
                                                 int32_t device, CUstream_st* stream,
                                                 void* parameters, size_t parameters_size,
                                                 const void* input, size_t input_size, void* output,
                                                 size_t output_size, bool);

} // extern "C"
