/*
 * Checks how decoder instances pass from one decoder to the next through the shared pool. A test
 * makes a decoder whose instance the pool knows under a key, destroys it, and then asks for an
 * instance by key and codec. The pool is static and outlives each test, so the fixture empties it
 * at the end and checks that no instance is left alive.
 */
#include "Vintrel/MainConceptDecoder.h"

#include <Calls/Calls.h>
#include <TestFilms/VideoSamples.h>

#include <gtest/gtest.h>

namespace {

constexpr char kKind[] = "MainConcept decoder";
constexpr MainConceptDecoder::Parameters kClip{
    .poolKey = 5, .chromaFormat = kMainConcept420, .width = 64, .height = 48};

class MainConceptDecoderPoolTest : public testing::Test {
protected:
    ~MainConceptDecoderPoolTest() override {
        mPool.Clear();
        EXPECT_EQ(Calls::AliveCount(kKind), 0);
    }

    template<class Decoder>
    std::unique_ptr<Decoder> MakeDecoder(int32_t key = kClip.poolKey) {
        const auto instance = Decoder::CreateDecoder(kClip);
        mPool.AddInstance(key, instance);
        return std::make_unique<Decoder>(instance, kClip);
    }

    MainConceptDecoderPool& mPool = MainConceptDecoder::sDecoderPool;
};

} // namespace

TEST_F(MainConceptDecoderPoolTest, LendsWhatIsIdleAndOfTheSameKind) {
    using enum MainConceptCodec;
    auto decoder = MakeDecoder<H264Decoder>();
    EXPECT_FALSE(mPool.BorrowInstance(5, H264)) << "at work";
    // Destroying the decoder is what makes its instance idle.
    decoder.reset();
    EXPECT_FALSE(mPool.BorrowInstance(6, H264));
    EXPECT_FALSE(mPool.BorrowInstance(5, HEVC));
    const auto instance = mPool.BorrowInstance(5, H264);
    EXPECT_TRUE(instance);
    EXPECT_FALSE(mPool.BorrowInstance(5, H264)) << "lent already";
}

TEST_F(MainConceptDecoderPoolTest, KeepsFewIdleInstances) {
    std::vector<std::unique_ptr<MainConceptDecoder>> decoders;
    for (int32_t key = 1; key <= 10; ++key)
        decoders.push_back(MakeDecoder<HEVCDecoder>(key));
    EXPECT_EQ(Calls::AliveCount(kKind), 10);
    {
        // While this lives, all 10 instances outlast their decoders. Its end brings them down to
        // 4, so it needs a scope of its own.
        const MainConceptDecoderPoolAllocPending pending(mPool);
        decoders.clear();
        EXPECT_EQ(Calls::AliveCount(kKind), 10) << "somebody may want one of them";
    }
    EXPECT_EQ(Calls::AliveCount(kKind), 4);
    EXPECT_TRUE(mPool.BorrowInstance(10, MainConceptCodec::HEVC)) << "the last ones stay";
}

TEST_F(MainConceptDecoderPoolTest, LendsNothingToUnnumberedClips) {
    // Under key 0 the instance goes with its decoder instead of waiting for another.
    auto decoder = MakeDecoder<H264Decoder>(0);
    decoder.reset();
    EXPECT_FALSE(mPool.BorrowInstance(0, MainConceptCodec::H264));
    EXPECT_EQ(Calls::AliveCount(kKind), 0);
}

// A picture of the clip before would be the worst of answers.
TEST_F(MainConceptDecoderPoolTest, InstancesForgetTheirSamples) {
    const FFmpegBridge::VideoSettings settings{.width = 64, .height = 48};
    const auto stream = TestFilms::MakeVideoSamples(settings, 3);
    ASSERT_EQ(stream.fault, "");
    const auto decode = [&](MainConceptDecoder& decoder, size_t sample) {
        decoder.SetCompressedBuffer(
            reinterpret_cast<const char*>(stream.samples[sample].data.data()));
        decoder.SetInfo(stream.samples[sample].data.size());
        // Only sample 0 is searched for a sequence header; for later ones the search is skipped.
        EXPECT_TRUE(sample > 0 || decoder.FindSequenceHeader());
        EXPECT_TRUE(decoder.ProcessSequenceHeader());
        return decoder.GetHeight();
    };
    auto decoder = MakeDecoder<H264Decoder>();
    EXPECT_EQ(decode(*decoder, 0), 48);
    decoder.reset();
    H264Decoder next(mPool.BorrowInstance(kClip.poolKey, MainConceptCodec::H264), kClip);
    // Sample 1 comes here without sample 0 before it, so the height has to be 0. A 48 would be
    // left over from the previous decoder.
    EXPECT_EQ(decode(next, 1), 0);
}
