#include "AMDMediaFoundation/EncoderAMFImplH264.h"
#include "AMDMediaFoundation/EncoderAMFImplHEVC.h"
#include "DecoderTest.h"
#include "EncodeTools.h"
#include "Wendrix/HWDecoderLimits.h"

#include <quoncore/modules.h>

#include <atomic>
#include <thread>

using namespace Wendrix;
using namespace FFmpegBridge;
using namespace std::chrono_literals;

namespace {

class AMFDecoderThreads : public DecoderTest {
protected:
    static bool IsAllGone() {
        for (int i = 0; i < 5000; ++i) {
            if (Calls::AliveCounts().empty() &&
                quoncore::utility::ModuleLoadCount(AMFRuntime::kLibraryName) == 0)
                return true;
            std::this_thread::sleep_for(1ms);
        }
        return false;
    }
};

} // namespace

TEST_F(AMFDecoderThreads, DecodersAndEncodersSideBySide) {
    const VideoSamples streams[] = {MakeVideoSamples(SmallFilm(VideoCodec::H264), 24),
                                    MakeVideoSamples(SmallFilm(VideoCodec::HEVC), 24)};
    std::atomic<int> wrong = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            const auto decoder = MakeDecoder(i % 2 ? CodecType::HEVC : CodecType::H264);
            const auto samples = ToSamples(streams[i % 2].samples);
            for (int session = 0; session < 3; ++session) {
                const int width = 162 >> session, height = 90 >> session;
                decoder->BeginDecompression(162, 90, quonmediatypes::kPixelFormat_nv12, {}, {});
                const Answers answers;
                std::vector<Picture> pictures;
                std::vector<KPixHand> outputs;
                for (size_t sample = 0; sample < samples.size(); ++sample) {
                    pictures.emplace_back(quonmediatypes::kPixelFormat_nv12, width, height);
                    outputs.push_back(pictures.back().Handle());
                }
                wrong +=
                    decoder->DecompressPixelsMultipleSamplesAsync(
                        answers.Completion(), samples, width, height,
                        quonmediatypes::kPixelFormat_nv12, outputs, {}) != CodecErrorType::None;
                wrong += !answers.Wait(samples.size());
                for (size_t sample = 0; sample < samples.size(); ++sample)
                    wrong += ReadPictureNumber(ViewOf(pictures[sample])) !=
                             streams[i % 2].samples[sample].displayNumber;
                decoder->EndDecompression();
            }
        });
    const TemporaryFile files[2] = {{".bin", {}}, {".bin", {}}};
    const auto encode = [&](auto encoder, const TemporaryFile& file) {
        wrong += encoder->Initialize() != 0;
        const auto settings = EncodeTools::MakeSettings(encoder->GetCodecType(), file.Path());
        wrong += EncodeTools::Encode(*encoder, settings, 24) != 0;
    };
    threads.emplace_back(encode, std::make_shared<EncoderAMFH264>(), std::cref(files[0]));
    threads.emplace_back(encode, std::make_shared<EncoderAMFHEVC>(), std::cref(files[1]));
    threads.clear();
    EXPECT_EQ(wrong, 0);
    EXPECT_TRUE(IsAllGone());
}

// On the decoder's own thread: more requests than its queue takes, another size, its end, a new
// beginning, the last reference.
TEST_F(AMFDecoderThreads, CompletionsMayUseTheirDecoder) {
    for (int round = 0; round < 10; ++round) {
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 12));
        const auto samples = ToSamples(mStream.samples);
        const Picture picture = MakePicture();
        const std::vector<KPixHand> outputs(12, picture.Handle());
        std::atomic<int> wrong = 0;
        std::atomic<bool> isDone = false;
        const Answers inner;

        auto decoder = std::move(mDecoder);
        auto* const first = decoder.get();
        auto completion = [&, decoder, isFirst = true](CodecErrorType, KPixHand) mutable {
            if (!std::exchange(isFirst, false))
                return;
            const auto decode = [&](int width, int height) {
                return decoder->DecompressPixelsMultipleSamplesAsync(
                    inner.Completion(), samples, width, height, mFormat, outputs, {});
            };
            wrong += decode(162, 90) != CodecErrorType::None;
            wrong += decode(54, 30) != CodecErrorType::None;
            decoder->EndDecompression();
            wrong += decode(162, 90) != CodecErrorType::InvalidArgument;
            wrong += decoder->BeginDecompression(162, 90, mFormat, {}, {}) != CodecErrorType::None;
            wrong += decode(162, 90) != CodecErrorType::None;
            auto other = MakeDecoder(CodecType::HEVC);
            wrong += !other;
            other.reset();
            decoder.reset();
            isDone = true;
        };
        decoder.reset();
        KPixHand output = picture.Handle();
        ASSERT_EQ(first->DecompressPixelsAsync(
                      std::move(completion), mStream.samples[0].data.data(),
                      mStream.samples[0].data.size(), 162, 90, mFormat, output, {}),
                  CodecErrorType::None);
        for (int i = 0; i < 5000 && !isDone; ++i)
            std::this_thread::sleep_for(1ms);
        ASSERT_TRUE(isDone);
        EXPECT_EQ(wrong, 0);
        EXPECT_TRUE(IsAllGone());
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::AMD, false), 0);
    }
}

// The host then frees what they use.
TEST_F(AMFDecoderThreads, NoCompletionRunsBehindAnEnd) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 1));
    const Picture picture = MakePicture();
    KPixHand output = picture.Handle();
    std::atomic<bool> hasEnded = false, isThrough = false;
    const auto completion = [&](CodecErrorType, KPixHand) {
        mDecoder->EndDecompression();
        hasEnded = true;
        hasEnded.notify_all();
        std::this_thread::sleep_for(50ms);
        isThrough = true;
    };
    const Bytes& sample = mStream.samples[0].data;
    ASSERT_EQ(mDecoder->DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                              mFormat, output, {}),
              CodecErrorType::None);
    hasEnded.wait(false);
    mDecoder->EndDecompression();
    EXPECT_TRUE(isThrough);
}

// While the host begins anew, so does the last completion function of the former session.
TEST_F(AMFDecoderThreads, OfTwoBeginningsOneLasts) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 1));
    const Picture picture = MakePicture();
    KPixHand output = picture.Handle();
    const auto begin = [&] { return mDecoder->BeginDecompression(162, 90, mFormat, {}, {}); };
    std::atomic<bool> isInside = false;
    std::atomic<CodecErrorType> inner = CodecErrorType::Failed;
    const auto completion = [&](CodecErrorType, KPixHand) {
        isInside = true;
        isInside.notify_all();
        KPixHand none = nullptr;
        const auto hasSession = [&] {
            return mDecoder->DecompressPixelsAsync(mAnswers.Completion(), nullptr, 0, 162, 90,
                                                   mFormat, none, {}) == CodecErrorType::None;
        };
        while (hasSession())
            std::this_thread::sleep_for(1ms);
        inner = begin();
    };
    const Bytes& sample = mStream.samples[0].data;
    ASSERT_EQ(mDecoder->DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                              mFormat, output, {}),
              CodecErrorType::None);
    isInside.wait(false);
    EXPECT_EQ(begin(), CodecErrorType::None);
    EXPECT_EQ(inner, CodecErrorType::None);
    EXPECT_EQ(Decode(0, {&output, 1}, 162, 90), CodecErrorType::None);
    EXPECT_TRUE(mAnswers.Wait(1));
    mDecoder.reset();
    EXPECT_TRUE(IsAllGone());
}

TEST_F(AMFDecoderThreads, EndDropsWhatIsFarAway) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 12));
    Calls::Fail("Decoder.QueryOutput", {.count = Calls::kEvery}, 20); // no output yet
    const Picture picture = MakePicture();
    ASSERT_EQ(Decode(0, std::vector(4, picture.Handle()), 162, 90), CodecErrorType::None);
    const auto start = std::chrono::steady_clock::now();
    mDecoder->EndDecompression();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    mDecoder.reset();
    EXPECT_EQ(mAnswers.Count(), 0u);
    EXPECT_TRUE(IsAllGone());
}
