/*
 * Opens more decoders at once than get a place, then checks that just the granted ones decode and
 * that none stays counted. Each thread makes its own decoder, tries to start it, waits for the
 * others at a barrier and decodes the same three samples, letting go of the decoder in its
 * callback. The threads share two atomic counters, the barrier and the samples.
 */
#include "Decodes.h"

#include "Wendrix/HWDecoderLimits.h"

#include <atomic>
#include <barrier>
#include <thread>

using namespace Decodes;
using namespace Wendrix;

namespace {

struct NvidiaDecoderThreads : DecoderTest {
    NvidiaDecoderThreads() : DecoderTest(kGenerations[1]) {}
};

} // namespace

// All of them share the card's context; the last one takes it away while others come.
TEST_F(NvidiaDecoderThreads, AsManyOpenAsTheCardTakes) {
    constexpr int kDecoders = 30, kPlaces = 18, kRounds = 3;
    const FFmpegBridge::VideoSettings settings = SmallFilm(FFmpegBridge::VideoCodec::H264);
    const TestFilms::VideoSamples film = TestFilms::MakeVideoSamples(settings, 3);
    CompressedSamples samples;
    for (const TestFilms::VideoSample& sample : film.samples)
        samples.push_back(ToMemory(sample.data));
    // A later round reaches 18 again only if the one before gave back its places.
    for (int round = 0; round < kRounds; ++round) {
        std::atomic<int> open = 0, pictures = 0;
        std::barrier allHaveTried(kDecoders);
        std::vector<std::jthread> threads;
        for (int i = 0; i < kDecoders; ++i)
            threads.emplace_back([&] {
                auto decoder = Make(CodecType::H264);
                const bool isOpen =
                    decoder->BeginDecompression(kWidth, kHeight, quonmediatypes::kPixelFormat_nv12,
                                                {}, {}) == CodecErrorType::None;
                open += isOpen;
                // Nobody may leave before all 30 have tried, or a late thread could take a freed
                // place and push the count above 18.
                allHaveTried.arrive_and_wait();
                if (!isOpen)
                    return;
                const Frame frame(quonmediatypes::kPixelFormat_nv12, kWidth, kHeight);
                NvidiaDecoder& running = *decoder;
                running.DecompressPixelsMultipleSamplesAsync(
                    [&](CodecErrorType answer, KPixHand) {
                        pictures += answer == CodecErrorType::None;
                        decoder.reset(); // the run still holds it
                    },
                    samples, 0, 0, {}, std::vector<KPixHand>(3, frame.Handle()), {});
            });
        // Clearing joins the threads, so both counters are final when read: 18 open, 3 * 18 = 54
        // pictures.
        threads.clear();
        EXPECT_EQ(open, kPlaces);
        EXPECT_EQ(pictures, 3 * kPlaces);
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::NVIDIA, false), 0);
    }
}
