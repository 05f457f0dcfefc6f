#include "Decodes.h"

#include <FFmpegBridge/Decoder.h>
#include <Plexar/Format.h>

#include <gmock/gmock.h>

namespace Decodes {

using namespace FFmpegBridge;
using namespace Wendrix;
using quonmediatypes::SampleLayout;

namespace {

PictureFormat FormatOf(const quonmediatypes::PixelFormat& format) {
    switch (GetSampleLayout(format)) {
    case SampleLayout::NV12:
        return kNV12;
    case SampleLayout::P010:
        return kP010;
    default:
        return {SampleOrder::BiPlanar, ChromaSampling::Half422, 10, false, false, true};
    }
}

Bytes ToPlanes(const PictureView& picture) {
    const PictureFormat planar = PlanarYCbCr(picture.format.chroma, picture.format.bits);
    Bytes planes(PictureBytes(planar, picture.width, picture.height));
    EXPECT_TRUE(
        CopyPlanes(picture, LayOutPicture(planar, picture.width, picture.height, planes.data())));
    return planes;
}

} // namespace

Bytes PlanesOf(const Frame& frame) {
    PictureTarget view;
    view.format = FormatOf(frame.Format());
    view.width = frame.Width();
    view.height = frame.Height();
    int32_t rowBytes[2];
    EXPECT_EQ(Plexar_GetBiPlanarBuffers(kpixGetPixels(frame.Handle()),
                                        Plexar_QUONPixelFormatToPlexarPixelFormat(frame.Format()),
                                        frame.Width(), frame.Height(), view.planes.data(),
                                        rowBytes),
              kPlexar_Success);
    view.rowSteps = {rowBytes[0], rowBytes[1]};
    return ToPlanes(view);
}

std::vector<Bytes> DecodeAlone(const VideoSamples& stream, VideoCodec codec) {
    const auto decoder = Decoder::Open({.codec = CodecName(codec)});
    for (const VideoSample& sample : stream.samples)
        EXPECT_TRUE(decoder->Send(sample.data));
    decoder->Drain();
    std::vector<Bytes> pictures;
    while (const auto picture = decoder->Receive())
        pictures.push_back(ToPlanes(picture->view));
    return pictures;
}

DecoderTest::DecoderTest(const SDKGeneration& wanted)
    : generation(wanted), mMachine({.driver = wanted.driver}) {}

DecoderTest::~DecoderTest() {
    Calls::Reset();
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}

void DecoderTest::SetUp() {
    static const NvidiaCodec::NvidiaGeneration* const first = &generation.sdk;
    if (first != &generation.sdk)
        GTEST_SKIP() << "the driver's decoder stays loaded: run this test in a process of its own";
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
    CompressedSamples memory;
    for (const VideoSample& sample : samples)
        memory.push_back(ToMemory(sample.data));
    return decoder.DecompressPixelsMultipleSamplesAsync(
        [&](CodecErrorType answer, KPixHand frame) {
            completed.push_back({answer, frame});
        },
        memory, 0, 0, {}, frames, {});
}

CodecErrorType DecoderTest::Decode(NvidiaDecoder& decoder, std::span<const uint8_t> sample,
                                   const Frame& frame) {
    const VideoSample one{.data{sample.begin(), sample.end()}};
    return Decode(decoder, {&one, 1}, {frame.Handle()});
}

} // namespace Decodes
