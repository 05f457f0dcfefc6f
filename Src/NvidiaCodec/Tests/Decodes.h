// A host's side of a decode: runs of samples into frames, and what FFmpeg alone makes of them.
#pragma once

#include "SDKGenerations.h"

#include "NvidiaCodec/NvidiaDecoder.h"

#include <Calls/Calls.h>
#include <CodecTest.h>
#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoSamples.h>
#include <NvidiaVideoSDK/Machine.h>

#include <span>

namespace Decodes {

using Frame = Samples::Picture; // not the bridge's

constexpr int kWidth = 162, kHeight = 90; // cropped from whole macroblocks

inline FFmpegBridge::VideoSettings SmallFilm(FFmpegBridge::VideoCodec codec) {
    return {.codec = codec,
            .width = kWidth,
            .height = kHeight,
            .speed = FFmpegBridge::EncoderSpeed::Veryfast,
            .quality = 10,
            .keyDistance = 12,
            .bPictures = 3};
}

inline Wendrix::CodecType TypeOf(FFmpegBridge::VideoCodec codec) {
    return codec == FFmpegBridge::VideoCodec::H264 ? Wendrix::CodecType::H264
                                                   : Wendrix::CodecType::HEVC;
}

inline std::shared_ptr<quoncore::allocator::RecycledMemory>
ToMemory(std::span<const uint8_t> bytes) {
    auto memory = quoncore::allocator::RecycledMemory::Create(bytes.size());
    std::copy(bytes.begin(), bytes.end(), reinterpret_cast<uint8_t*>(memory->Data()));
    return memory;
}

// The samples of a host's frame, in planes without padding.
Bytes PlanesOf(const Frame& frame);
// Every picture in display order, in such planes.
std::vector<Bytes> DecodeAlone(const FFmpegBridge::VideoSamples& stream,
                               FFmpegBridge::VideoCodec codec);

struct Completed {
    Wendrix::CodecErrorType answer;
    KPixHand frame;

    friend bool operator==(const Completed&, const Completed&) = default;
};

// A decoder of one generation, on a machine with its driver.
class DecoderTest : public testing::Test {
protected:
    explicit DecoderTest(const SDKGeneration& generation);
    ~DecoderTest() override; // nothing of the driver's is left alive

    void SetUp() override;

    std::shared_ptr<Wendrix::NvidiaDecoder> Make(Wendrix::CodecType type) const;
    // With frames of the picture's size.
    std::shared_ptr<Wendrix::NvidiaDecoder> Begin(const FFmpegBridge::VideoSettings& settings,
                                                  const quonmediatypes::PixelFormat& format) const;

    // Each sample into the frame at its place.
    Wendrix::CodecErrorType Decode(Wendrix::NvidiaDecoder& decoder,
                                   std::span<const FFmpegBridge::VideoSample> samples,
                                   const std::vector<KPixHand>& frames);
    Wendrix::CodecErrorType Decode(Wendrix::NvidiaDecoder& decoder, std::span<const uint8_t> sample,
                                   const Frame& frame);

    const SDKGeneration& generation;
    std::vector<Completed> completed; // of the last run

private:
    NvidiaVideoSDK::Machine mMachine;
};

} // namespace Decodes
