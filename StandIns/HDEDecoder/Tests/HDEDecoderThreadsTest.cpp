/*
 * Takes frames of random samples through the encoder and back through the C entries: in one part
 * or two at the same time, with wrong or damaged data, and on a CUDA stream after the context is
 * gone. The Context helper ties a context to a scope, so that each case also destroys what it
 * made.
 */
#include "HDEDecoder/Encoder.h"

#include <Calls/Calls.h>
#include <CUDA/Runtime.h>

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

namespace {

// The seed is fixed, so every run sees the same samples. The mask keeps them within the given
// bits: 4095 is the highest for 12.
RawCamera::Mosaic MakeNoise(int32_t width, int32_t height, int32_t bits) {
    RawCamera::Mosaic mosaic{width, height, RawCamera::ColorFilter::RGGB, {}};
    std::mt19937 random(4);
    for (int32_t i = 0; i < width * height; ++i)
        mosaic.samples.push_back(uint16_t(random() & ((1u << bits) - 1)));
    return mosaic;
}

struct Context {
    Context(const std::vector<uint8_t>& frame, uint32_t nativeType, uint32_t parts)
        : answer(codex_hde_decode_ctx_new(&context, frame.data(), frame.size(),
                                          codex_hde_native_image_type_to_16bit(nativeType),
                                          parts)) {}
    ~Context() { codex_hde_decode_destroy(context); }

    // Has to be declared before the answer. Members are initialized in this order, so the null is
    // in place before codex_hde_decode_ctx_new writes the pointer; the other way round it would
    // wipe it. After a refusal it stays null, which the destructor may pass on.
    codex_hde_decode_ctx* context = nullptr;
    const codex_hde_error answer;
};

} // namespace

TEST(HDEDecoder, GivesTheSamplesBack) {
    for (const auto type :
         {codex_hde_native_12bit, codex_hde_native_12bit_reverse, codex_hde_native_13bit})
        for (const uint32_t parts : {1u, 2u}) {
            // Odd sides make the halves differ, 18 rows and 19, and leave no round row length to
            // hide a wrong offset.
            const RawCamera::Mosaic mosaic =
                MakeNoise(61, 37, type == codex_hde_native_13bit ? 13 : 12);
            const std::vector<uint8_t> frame = HDEDecoder::EncodeFrame(mosaic, type);
            const Context context(frame, type, parts);
            ASSERT_EQ(context.answer, codex_hde_ok);
            uint32_t width = 0, height = 0;
            ASSERT_EQ(codex_hde_decode_image_size(context.context, &width, &height), codex_hde_ok);
            EXPECT_EQ(std::pair(width, height), std::pair(61u, 37u));
            std::vector<uint16_t> picture(mosaic.samples.size());
            std::vector<std::jthread> threads;
            for (uint32_t part = 0; part < parts; ++part)
                threads.emplace_back([&, part] {
                    EXPECT_EQ(codex_hde_decode_do(context.context, picture.data(),
                                                  picture.size() * 2, part),
                              codex_hde_ok);
                });
            // Joins the threads, so both halves are written before the comparison.
            threads.clear();
            EXPECT_EQ(picture, mosaic.samples);
        }
    EXPECT_EQ(Calls::AliveCount("HDE context"), 0);
}

TEST(HDEDecoder, RefusesOtherAndDamagedFrames) {
    const std::vector<uint8_t> frame =
        HDEDecoder::EncodeFrame(MakeNoise(64, 48, 12), codex_hde_native_12bit);
    EXPECT_EQ(Context(frame, codex_hde_native_13bit, 1).answer, codex_hde_wrong_type);
    // One byte less than the header's 20.
    EXPECT_EQ(Context({frame.begin(), frame.begin() + 19}, 0, 1).answer, codex_hde_invalid_data);
    // Here the header is whole, but the data it announces are not.
    EXPECT_EQ(Context({frame.begin(), frame.begin() + 100}, 0, 1).answer, codex_hde_invalid_data);
    std::vector<uint8_t> larger = frame;
    // The third byte of the width, which makes it 64 + 200 * 65536 = 13107264, far above the
    // largest side of 65535.
    larger[10] = 200; // width
    EXPECT_EQ(Context(larger, 0, 1).answer, codex_hde_invalid_data);

    // The loss is in the lower half and small enough for the checks of ReadFrame to pass, so only
    // decoding part 1 finds it.
    const std::vector<uint8_t> cut(frame.begin(), frame.end() - 500);
    const Context context(cut, codex_hde_native_12bit, 2);
    ASSERT_EQ(context.answer, codex_hde_ok);
    std::vector<uint16_t> picture(64 * 48);
    EXPECT_EQ(codex_hde_decode_do(context.context, picture.data(), picture.size() * 2, 1),
              codex_hde_invalid_data);
}

TEST(HDEDecoder, WorksOnAStreamWithoutItsContext) {
    const RawCamera::Mosaic mosaic = MakeNoise(64, 48, 13);
    std::vector<uint8_t> frame = HDEDecoder::EncodeFrame(mosaic, codex_hde_native_13bit);
    cudaStream_t stream = nullptr;
    ASSERT_EQ(cudaStreamCreate(&stream), cudaSuccess);
    std::atomic<bool> mayGoOn{false};
    // Holds the stream at a gate, so the decode queued behind it can't start before the context is
    // destroyed and the frame wiped.
    cudaLaunchHostFunc(
        stream, [](void* gate) { static_cast<std::atomic<bool>*>(gate)->wait(false); }, &mayGoOn);

    std::vector<uint16_t> picture(mosaic.samples.size());
    // Declared outside the block because the queued decode still uses them after the context has
    // gone.
    std::vector<uint8_t> parameters, input;
    {
        const Context context(frame, codex_hde_native_13bit, 1);
        parameters.resize(codex_hde_decode_cuda_sizeof_parameter_buffer(context.context));
        input.resize(codex_hde_decode_cuda_recommended_sizeof_input_buffer(context.context));
        ASSERT_GE(input.size(), frame.size());
        std::ranges::copy(frame, input.begin());
        // One byte too few for the output; nothing is queued.
        EXPECT_EQ(codex_hde_decode_cuda_do(context.context, 0, stream, parameters.data(),
                                           parameters.size(), input.data(), input.size(),
                                           picture.data(), picture.size() * 2 - 1, false),
                  codex_hde_buffer_too_small);
        EXPECT_EQ(codex_hde_decode_cuda_do(context.context, 0, stream, parameters.data(),
                                           parameters.size(), input.data(), input.size(),
                                           picture.data(), picture.size() * 2, false),
                  codex_hde_ok);
    }
    // From here on only the copy in input holds the frame, so a decode that still read the
    // original would fail.
    std::ranges::fill(frame, uint8_t(0));
    // Still untouched, as the call above only queued the work.
    EXPECT_EQ(picture[100], 0);
    // The value is set before the notification, so a gate that starts waiting later sees true and
    // doesn't block.
    mayGoOn = true;
    mayGoOn.notify_one();
    cudaStreamSynchronize(stream);
    EXPECT_EQ(picture, mosaic.samples);
    cudaStreamDestroy(stream);
}
