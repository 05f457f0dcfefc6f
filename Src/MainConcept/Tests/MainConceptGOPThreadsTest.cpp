#include "VideoTest.h"

#include <atomic>
#include <thread>

using namespace Wendrix;

// Requests, cancels and new beginnings on one decompressor, and its neighbours in the same pool.
TEST_F(VideoTest, RequestsAndCancelsTogether) {
    auto settings = SmallFilm(FFmpegBridge::VideoCodec::H264);
    settings.width = 96;
    settings.height = 64;
    const auto stream = TestFilms::MakeVideoSamples(settings, 12);
    ASSERT_EQ(stream.fault, "");
    for (int round = 0; round < 3; ++round) {
        const auto shared = MakeDecoder(CodecType::H264);
        std::atomic<int> wrong = 0, completions = 0;
        const auto count = [&](CodecErrorType, KPixHand) { ++completions; };
        const auto decode = [&](DecompressorBase& decoder, size_t samples) {
            const Picture picture(quonmediatypes::kPixelFormat_bgra, 96, 64);
            return decoder.DecompressPixelsMultipleSamplesAsync(
                count, ToSamples(std::span(stream.samples).first(samples)), 96, 64,
                picture.Format(), std::vector<KPixHand>(samples), {});
        };
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; ++i)
            threads.emplace_back([&, i] {
                for (size_t samples = 2; samples < 10; ++samples) {
                    const CodecErrorType answer = decode(*shared, samples);
                    wrong += answer != CodecErrorType::None && answer != CodecErrorType::Cancelled;
                }
                const auto own = MakeDecoder(CodecType::H264);
                own->BeginDecompression(96, 64, {}, {}, {});
                wrong += decode(*own, size_t(3 + i)) != CodecErrorType::None;
                own->EndDecompression();
            });
        std::atomic<bool> isOver = false;
        std::thread asking([&] {
            while (!isOver) {
                DecompressorOutputs outputs;
                shared->GetSupportedOutputs(outputs);
                wrong += outputs.at(0).width * 2 != outputs[0].height * 3;
            }
        });
        shared->BeginDecompression(96, 64, {}, {}, {});
        for (int i = 0; i < 20; ++i) {
            shared->BeginDecompression(96 << i % 2, 64 << i % 2, {}, {}, {});
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            shared->RequestCancel();
        }
        shared->BeginDecompression(96, 64, {}, {}, {});
        for (std::thread& thread : threads)
            thread.join();
        isOver = true;
        asking.join();
        shared->EndDecompression();
        EXPECT_EQ(wrong, 0);
        EXPECT_GT(completions, 0);
    }
}
