// A host's side of a decode by the card: runs of samples into frames.
#pragma once

#include "SDKGenerations.h"

#include "NvidiaCodec/NvidiaDecoder.h"

#include <Calls/Calls.h>
#include <DecodeTools.h>
#include <FailureTraces.h>
#include <NvidiaVideoSDK/Machine.h>

#include <span>

namespace Decodes {

using Frame = Samples::Picture; // not the bridge's

using DecodeTools::DecodeAlone;
using DecodeTools::kHeight;
using DecodeTools::kWidth;
using DecodeTools::PlanesOf;
using DecodeTools::ToMemory;
using DecodeTools::TypeOf;

inline FFmpegBridge::VideoSettings SmallFilm(FFmpegBridge::VideoCodec codec) {
    FFmpegBridge::VideoSettings settings = DecodeTools::SmallFilm(codec);
    settings.rateControl = FFmpegBridge::RateControl::ConstantQuality; // B-pictures need it
    settings.quality = 10;
    settings.bPictures = 3;
    return settings;
}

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

    std::shared_ptr<Wendrix::NvidiaDecoder> Make(Wendrix::CodecType type) const;
    // With frames of the picture's size.
    std::shared_ptr<Wendrix::NvidiaDecoder> Begin(const FFmpegBridge::VideoSettings& settings,
                                                  const quonmediatypes::PixelFormat& format) const;

    // Each sample into the frame at its place.
    Wendrix::CodecErrorType Decode(Wendrix::NvidiaDecoder& decoder,
                                   std::span<const TestFilms::VideoSample> samples,
                                   const std::vector<KPixHand>& frames);
    Wendrix::CodecErrorType Decode(Wendrix::NvidiaDecoder& decoder, std::span<const uint8_t> sample,
                                   const Frame& frame);

    const SDKGeneration& generation;
    std::vector<Completed> completed; // of the last run
    FailureTraces traces;

private:
    NvidiaVideoSDK::Machine mMachine;
};

} // namespace Decodes
