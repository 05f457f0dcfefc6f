#include "FailureTraces.h"
#include "Wendrix/CodecFactory.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <new>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <pthread.h>

using namespace Wendrix;

namespace {

struct PlainCompressor : CompressorBase {};
struct PlainDecompressor : DecompressorBase {
    using DecompressorBase::TraceIdentifier;
};

struct ThrowingDecompressor : DecompressorBase {
    CodecErrorType DecompressPixels(const void*, size_t, int, int, quonmediatypes::PixelFormat,
                                    KPixHand& output, PerFrameSettings) override {
        output = reinterpret_cast<KPixHand>(this);
        throw std::runtime_error("damaged");
    }
};

class CodecBases : public testing::Test {
protected:
    FailureTraces mTraces{"Wendrix"};
};

} // namespace

TEST_F(CodecBases, WhatACodecDoesNotImplementAnswersFailure) {
    const auto compressor = std::make_shared<PlainCompressor>();
    PixelFormats formats;
    std::shared_ptr<quoncore::allocator::RecycledMemory> buffer;
    size_t size = 7;
    const CodecErrorType compressorAnswers[] = {
        compressor->GetSupportedPixelFormats(formats),
        compressor->Reserved1(),
        compressor->Reserved2(),
        compressor->Reserved3(),
        compressor->BeginCompression(1, 1, false, 0, {}, {}),
        compressor->CompressPixels("", 1, 1, buffer, size),
    };
    for (const CodecErrorType answer : compressorAnswers)
        EXPECT_EQ(answer, CodecErrorType::Failed);
    compressor->EndCompression();

    const auto decompressor = std::make_shared<PlainDecompressor>();
    DecompressorOutputs outputs;
    KPixHand pixels = nullptr;
    const auto context = std::make_shared<PlainCompressor>();
    const CodecErrorType decompressorAnswers[] = {
        decompressor->BeginDecompression(1, 1, {}, {}, {}),
        decompressor->SetSharedContext(context),
        decompressor->GetSupportedOutputs(outputs),
        decompressor->GetSupportedPixelFormats(formats),
        decompressor->DecompressPixels("", 1, 1, 1, {}, pixels, {}),
        decompressor->DecompressPixelsWithSettings("", 1, 1, 1, {}, pixels, {}),
        decompressor->DecompressPixelsMultipleSamplesAsync({}, {}, 1, 1, {}, {}, {}),
    };
    for (const CodecErrorType answer : decompressorAnswers)
        EXPECT_EQ(answer, CodecErrorType::Failed);
    decompressor->EndDecompression();
    EXPECT_TRUE(formats.empty());
    EXPECT_TRUE(outputs.empty());
    EXPECT_EQ(size, 7u);
    EXPECT_EQ(context.use_count(), 1);

    EXPECT_FALSE(decompressor->DecompressToVideoFrame(nullptr, "", 1, {}));
    constexpr size_t kReserved = 3; // which no host calls
    EXPECT_EQ(mTraces.Take().size(),
              std::size(compressorAnswers) - kReserved + std::size(decompressorAnswers) + 1);
    EXPECT_TRUE(decompressor->Initialize());
    EXPECT_FALSE(decompressor->SupportsSharedContext());
    EXPECT_FALSE(decompressor->Reserved12());
    EXPECT_FALSE(decompressor->Reserved13());
    EXPECT_FALSE(decompressor->RequestCancel());
    EXPECT_EQ(decompressor->Reserved16(), 0);
    EXPECT_EQ(decompressor->GetCodecVendor(), CodecVendor::Software);
    EXPECT_EQ(decompressor->TraceIdentifier(), -1);
    decompressor->SetTraceIdentifier(int64_t(5) << 40);
    EXPECT_EQ(decompressor->TraceIdentifier(), int64_t(5) << 40);
}

// From one to the next, for any number of frames: the stack doesn't grow.
TEST_F(CodecBases, ACompletionMaySubmitTheNextFrame) {
    const auto decompressor = std::make_shared<PlainDecompressor>();
    const auto other = std::make_shared<PlainDecompressor>();
    int completed = 0, others = 0;
    bool isRunning = false;
    const auto submit = [](DecompressorBase& to, const DecompressorBase::Completion& completion) {
        KPixHand pixels = nullptr;
        to.DecompressPixelsAsync(completion, "", 1, 1, 1, {}, pixels, {});
    };
    const DecompressorBase::Completion completion = [&](CodecErrorType, KPixHand) {
        EXPECT_FALSE(std::exchange(isRunning, true)) << "one inside another";
        if (++completed < 5)
            submit(*decompressor, completion);
        submit(*other, [&](CodecErrorType, KPixHand) { ++others; });
        EXPECT_EQ(others, completed) << "another decompressor's comes at once";
        isRunning = false;
    };
    submit(*decompressor, completion);
    EXPECT_EQ(completed, 5);
}

// It may come to the same address.
TEST_F(CodecBases, ACompletionMayReplaceItsDecompressor) {
    const auto submit = [](DecompressorBase& to, const DecompressorBase::Completion& completion) {
        KPixHand pixels = nullptr;
        to.DecompressPixelsAsync(completion, "", 1, 1, 1, {}, pixels, {});
    };
    alignas(PlainDecompressor) std::byte memory[sizeof(PlainDecompressor)];
    const auto make = [&] {
        return std::shared_ptr<PlainDecompressor>(new (memory) PlainDecompressor,
                                                  std::destroy_at<PlainDecompressor>);
    };
    auto decompressor = make();
    int completed = 0;
    submit(*decompressor, [&](CodecErrorType, KPixHand) {
        decompressor.reset();
        decompressor = make();
        submit(*decompressor, [&](CodecErrorType, KPixHand) { ++completed; });
        EXPECT_EQ(completed, 1) << "the new one's comes at once";
    });
    EXPECT_EQ(completed, 1);
}

TEST_F(CodecBases, ACompletionMayEndItsThread) {
    const auto decompressor = std::make_shared<PlainDecompressor>();
    bool goesOn = false;
    std::thread([&] {
        KPixHand pixels = nullptr;
        decompressor->DecompressPixelsAsync([](CodecErrorType, KPixHand) { pthread_exit(nullptr); },
                                            "", 1, 1, 1, {}, pixels, {});
        goesOn = true;
    }).join();
    EXPECT_FALSE(goesOn);
}

TEST_F(CodecBases, ACompletionThatThrowsSilencesNoOther) {
    const auto decompressor = std::make_shared<PlainDecompressor>();
    int completed = 0;
    std::function<void()> submit = [&] {
        KPixHand pixels = nullptr;
        decompressor->DecompressPixelsAsync(
            [&](CodecErrorType, KPixHand) {
                const int number = ++completed;
                if (number < 5)
                    submit();
                throw std::runtime_error("completion " + std::to_string(number));
            },
            "", 1, 1, 1, {}, pixels, {});
    };
    try {
        submit();
        FAIL() << "nothing thrown";
    } catch (const std::runtime_error& thrown) {
        EXPECT_STREQ(thrown.what(), "completion 1");
    }
    EXPECT_EQ(completed, 5);
}

TEST_F(CodecBases, WhatADecodeThrowsBecomesAnAnswerThatIsReportedOnce) {
    const auto decompressor = std::make_shared<ThrowingDecompressor>();
    KPixHand pixels = nullptr;
    EXPECT_EQ(decompressor->DecompressPixelsWithSettings("", 1, 1, 1, {}, pixels, {}),
              CodecErrorType::Exception);
    pixels = nullptr;
    int calls = 0;
    const CodecErrorType answer = decompressor->DecompressPixelsAsync(
        [&](CodecErrorType result, KPixHand handle) {
            ++calls;
            EXPECT_EQ(result, CodecErrorType::Exception);
            EXPECT_EQ(handle, reinterpret_cast<KPixHand>(decompressor.get()));
        },
        "", 1, 1, 1, {}, pixels, {});
    EXPECT_EQ(answer, CodecErrorType::Exception);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(mTraces.Take(), std::vector<std::string>(2, "damaged\r\n"));

    const auto throwOnce = [&](CodecErrorType, KPixHand) {
        ++calls;
        throw std::logic_error("completion");
    };
    calls = 0;
    EXPECT_THROW(decompressor->DecompressPixelsAsync(throwOnce, "", 1, 1, 1, {}, pixels, {}),
                 std::logic_error);
    EXPECT_EQ(calls, 1);

    pixels = nullptr; // nobody would hear of the frame: it isn't decoded
    EXPECT_EQ(decompressor->DecompressPixelsAsync({}, "", 1, 1, 1, {}, pixels, {}),
              CodecErrorType::InvalidArgument);
    EXPECT_EQ(pixels, nullptr);
}
