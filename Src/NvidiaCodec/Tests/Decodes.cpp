#include "Decodes.h"

#include <gmock/gmock.h>

namespace Decodes {

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace Wendrix;

DecoderTest::DecoderTest(const SDKGeneration& wanted)
    : generation(wanted), traces{wanted.sdk.decoderCategory}, mMachine({.driver = wanted.driver}) {
    ForgetNvidiaDecoderLibrary(); // another machine's
}

DecoderTest::~DecoderTest() {
    Calls::Reset();
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}

std::shared_ptr<NvidiaDecoder> DecoderTest::Make(CodecType type) const {
    const auto decoder = quoncore::allocator::MakeShared<NvidiaDecoder>(type, generation.sdk);
    EXPECT_TRUE(decoder->Initialize());
    return decoder;
}

std::shared_ptr<NvidiaDecoder> DecoderTest::Begin(const VideoSettings& settings,
                                                  const quonmediatypes::PixelFormat& format) const {
    auto decoder = Make(TypeOf(settings.codec));
    EXPECT_EQ(decoder->BeginDecompression(settings.width, settings.height, format, {}, {}),
              CodecErrorType::None);
    return decoder;
}

CodecErrorType DecoderTest::Decode(NvidiaDecoder& decoder, std::span<const VideoSample> samples,
                                   const std::vector<KPixHand>& frames) {
    completed.clear();
    return decoder.DecompressPixelsMultipleSamplesAsync(
        [&](CodecErrorType answer, KPixHand frame) {
            completed.push_back({answer, frame});
        },
        DecodeTools::ToSamples(samples), 0, 0, {}, frames, {});
}

CodecErrorType DecoderTest::Decode(NvidiaDecoder& decoder, std::span<const uint8_t> sample,
                                   const Frame& frame) {
    const VideoSample one{.data{sample.begin(), sample.end()}};
    return Decode(decoder, {&one, 1}, {frame.Handle()});
}

} // namespace Decodes
