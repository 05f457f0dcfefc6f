// The roads by which the sample host reaches decoders and encoders that no codec here has yet.
#include "CodecTest.h"
#include "FileEncoder.h"

#include <Samples/Coding.h>
#include <Samples/Encoding.h>
#include <Samples/MovingPicture.h>

#include <cstring>
#include <thread>

using namespace Wendrix;

namespace {

constexpr auto kType = CodecType(CodecCode("runs"));

// Takes nothing but runs of raw frames, and delivers them later on a thread of its own.
class RunDecompressor : public DecompressorBase {
public:
    // An empty set is refused, so the test's film passes only if the host hands on the stream's
    // parameters, here the single byte 1.
    CodecErrorType BeginDecompression(int, int, quonmediatypes::PixelFormat,
                                      const CodecParameters& parameters,
                                      const quoncore::proplist::PropList&) override {
        return parameters.empty() ? CodecErrorType::InvalidArgument : CodecErrorType::None;
    }
    // Answers at once; the pictures come later, through one completion for each sample, in the
    // order of the samples and not of display. The host has to sort them.
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int, int,
                                                        quonmediatypes::PixelFormat,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override {
        // The film's settings are the three bytes 1, 2, 3, so another size means that they got
        // lost on the way.
        if (settings.size != 3)
            return CodecErrorType::InvalidArgument;
        // Captures copies, because the parameters are references that may end with this call while
        // the thread still runs. Assigning to mWorker joins a former thread first, so runs never
        // overlap.
        mWorker = std::jthread([=] {
            for (size_t i = 0; i < samples.size(); ++i) {
                // A sample of one byte stands for a damaged one; a raw frame of 32 x 16 pixels in
                // BGRA has 2048.
                const bool works = samples[i]->Size() > 1;
                if (works)
                    std::memcpy(kpixGetPixels(outputs[i]), samples[i]->Data(), samples[i]->Size());
                // A failed sample is reported too, with its own output, so that the host hears of
                // each picture it waits for.
                completion(works ? CodecErrorType::None : CodecErrorType::BackEndFailed,
                           outputs[i]);
            }
        });
        return CodecErrorType::None;
    }

private:
    // Its destructor joins, so the decompressor can't go before its last completion has returned.
    std::jthread mWorker;
};

using SampleRoads = CodecTest;

} // namespace

TEST_F(SampleRoads, RunsOfSamplesComeBackInDisplayOrder) {
    // Has to come before Samples::Decompress, which can reach this decompressor only by the type
    // and vendor registered here; kind repeats both.
    CodecFactory::RegisterDecompressor(
        kType, [] { return std::make_shared<RunDecompressor>(); }, CodecVendor::NVIDIA);
    const std::vector<Picture> film = Samples::DrawFilm(3, 32, 16);
    // The frames stand in decoding order and displayNumbers says where each is shown: frames[1] is
    // film[2], with the number 2. Without sorting, pictures 1 and 2 would come back exchanged.
    Samples::Stream stream{.width = 32,
                           .height = 16,
                           .frames = {film[0].Contents(), film[2].Contents(), film[1].Contents()},
                           .displayNumbers = {0, 2, 1},
                           .parameters = {1},
                           .perFrameSettings = {1, 2, 3}};
    const Samples::Kind kind{.name = "Runs",
                             .type = kType,
                             .format = quonmediatypes::kPixelFormat_bgra,
                             .vendor = CodecVendor::NVIDIA,
                             .road = Samples::Road::RunsOfSamples};
    const Samples::DecodedFilm decoded = Samples::Decompress(kind, stream);
    ASSERT_EQ(decoded.pictures.size(), film.size());
    for (size_t i = 0; i < film.size(); ++i)
        EXPECT_EQ(decoded.pictures[i].Contents(), film[i].Contents()) << i;

    // One byte makes the decompressor answer BackEndFailed for this sample alone, and the host has
    // to turn that into an exception though the other two succeed.
    stream.frames[1].resize(1);
    EXPECT_THROW(Samples::Decompress(kind, stream), std::runtime_error);
}

TEST_F(SampleRoads, EncodersWriteTheFilm) {
    const std::vector<Picture> film = Samples::DrawFilm(5, 320, 192);
    // Each pair of vendor and codec gets an encoder of its own, so no state passes from one export
    // to the next.
    for (const CodecVendor vendor : {CodecVendor::AMD, CodecVendor::Intel})
        for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC}) {
            FileEncoder encoder(vendor, codec);
            const Samples::EncodedFilm encoded = Samples::Encode(encoder, film);
            ASSERT_EQ(encoded.pictures.size(), film.size());
            for (size_t i = 0; i < film.size(); ++i)
                EXPECT_GT(Samples::PSNR(encoded.pictures[i], film[i]), 30) << i;
        }
    FileEncoder encoder(CodecVendor::AMD, HwAccCodecType::H264);
    // The pictures can all be taken and the export still fail at its end; Encode must not return a
    // film then.
    encoder.faults.failsFinish = true;
    EXPECT_THROW(Samples::Encode(encoder, film), std::runtime_error);
}
