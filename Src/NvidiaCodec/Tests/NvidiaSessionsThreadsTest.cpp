/*
 * Ends a host session while one thread decodes and two encode, four times over. Each thread makes
 * its codec anew for every film, takes refusals calmly and counts only whole successes. The main
 * thread waits until each count has moved, then ends the session under the running threads, which
 * stop only when the round's scope closes.
 */
#include "Wendrix/EncoderManager.h"
#include "Wendrix/Wendrix.h"

#include <DecodeTools.h>
#include <EncodeTools.h>
#include <NvidiaVideoSDK/Machine.h>

#include <atomic>
#include <thread>

using namespace DecodeTools;
using namespace Wendrix;
using quonmediatypes::kPixelFormat_nv12;

namespace {

// The film and its right pictures, made once and shared by the rounds. The pictures are decoded
// from the samples, so the samples have to be declared first.
struct Film {
    TestFilms::VideoSamples samples =
        TestFilms::MakeVideoSamples(SmallFilm(FFmpegBridge::VideoCodec::H264), 12);
    std::vector<Bytes> pictures = DecodeAlone(samples, FFmpegBridge::VideoCodec::H264);
};

// Counts the films that came whole.
void DecodeAgainAndAgain(const Film& film, std::atomic<int>& count, const std::stop_token& end) {
    while (!end.stop_requested()) {
        std::shared_ptr<DecompressorBase> decoder;
        CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::NVIDIA);
        // Once the session has ended there may be no decoder, or one that refuses to begin. The
        // loop then tries again until it is told to stop.
        if (!decoder || decoder->BeginDecompression(kWidth, kHeight, kPixelFormat_nv12, {}, {}) !=
                            CodecErrorType::None)
            continue;
        size_t right = 0;
        for (const TestFilms::VideoSample& sample : film.samples.samples) {
            const Samples::Picture frame(kPixelFormat_nv12, kWidth, kHeight);
            // A refused sample is skipped, but a picture that is reported as decoded has to be
            // right even while the session ends.
            if (decoder->DecompressPixelsMultipleSamplesAsync(
                    {}, ToSamples({&sample, 1}), kWidth, kHeight, kPixelFormat_nv12,
                    {frame.Handle()}, {}) != CodecErrorType::None)
                continue;
            ++right;
            // Samples are looked up by display number, as their order in the film needn't be that
            // of the pictures.
            EXPECT_TRUE(PlanesOf(frame) == film.pictures[size_t(sample.displayNumber)]);
        }
        // Adds 1 only if all 12 pictures came, so a film cut short doesn't count.
        count += right == film.pictures.size();
    }
}

// The counterpart for encoders: a null encoder or a failed encode adds nothing and the loop goes
// on.
void EncodeAgainAndAgain(HwAccCodecType codec, const TemporaryFile& file, std::atomic<int>& count,
                         const std::stop_token& end) {
    const auto settings = EncodeTools::MakeSettings(codec, file.Path());
    while (!end.stop_requested())
        if (const auto encoder = EncoderManager::GetEncoder(CodecVendor::NVIDIA, codec))
            count += EncodeTools::Encode(*encoder, settings, 5) == 0;
}

} // namespace

// Cards leave before or after it. The next session has all that the first one had.
TEST(NvidiaSessionsThreads, ASessionEndsWhileItsCodecsWork) {
    const Film film;
    const TemporaryFile files[] = {{".h264", {}}, {".hevc", {}}};
    for (int round = 0; round < 4; ++round) {
        std::optional<NvidiaVideoSDK::Machine> machine(std::in_place);
        std::optional<Session::HostSession> session(
            Session::HostSession::Settings{.terminateLibrary = Wendrix::Terminate});
        // From the second round on, this shows that the session before left nothing behind that
        // keeps encoders away.
        for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC})
            ASSERT_TRUE(EncoderManager::GetEncoder(CodecVendor::NVIDIA, codec));
        // Declared before the threads, whose destructors ask them to stop and join them, so the
        // counters outlive their users.
        std::atomic<int> films[3] = {};
        std::jthread threads[] = {
            std::jthread(
                [&](const std::stop_token& end) { DecodeAgainAndAgain(film, films[0], end); }),
            std::jthread([&](const std::stop_token& end) {
                EncodeAgainAndAgain(HwAccCodecType::H264, files[0], films[1], end);
            }),
            std::jthread([&](const std::stop_token& end) {
                EncodeAgainAndAgain(HwAccCodecType::HEVC, files[1], films[2], end);
            }),
        };
        // After this each codec has done a whole film in this session and is at work on further
        // ones.
        for (const std::atomic<int>& count : films)
            while (count < 1)
                std::this_thread::yield();
        // In rounds 1 and 3 the card leaves before the session ends. In rounds 0 and 2 it stays
        // until the threads have been joined.
        if (round % 2)
            machine.reset();
        session.reset();
    }
}
