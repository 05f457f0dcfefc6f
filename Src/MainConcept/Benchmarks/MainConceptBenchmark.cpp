// The decompressors at 1920 x 1080 beside the support library that they call, and runs of samples
// beside libavcodec alone, which stops at the planes of its format.
#include <FFmpegBridge/Decoder.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Vintrel/MainConceptDecoder.h>

#include <stdexcept>
#include <string>

using namespace Samples;
using Wendrix::CodecType;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 24;

// Throwing ends the run, so that frames which failed to decode cannot pass for speed.
void Check(bool works) {
    if (!works)
        throw std::runtime_error("a picture is missing");
}

// The decompressor and its pictures are made here, outside the returned work, and shared with it.
// The stream is held by reference and must outlive the work, which is true of all three makers.
BenchmarkWork OurDecoder(const Kind& kind, const Stream& stream) {
    const auto decompressor = std::make_shared<BegunDecompressor>(kind, stream);
    const auto pictures = std::make_shared<std::vector<Picture>>();
    for (size_t i = 0; i < stream.frames.size(); ++i)
        pictures->emplace_back(decompressor->Format(), kWidth, kHeight);
    return [=, &stream] {
        Check(decompressor->Decode(stream.frames, *pictures, kWidth, kHeight) ==
              Wendrix::CodecErrorType::None);
    };
}

// Drives H264Decoder directly, without the pool or a decompressor around it. Every frame lands in
// the same picture, so only the last one remains.
BenchmarkWork SupportLibrary(const Kind& kind, const Stream& stream) {
    const MainConceptDecoder::Parameters parameters{
        .poolKey = 1,
        .chromaFormat = kMainConcept422,
        .width = kWidth,
        .height = kHeight,
        .pixelFormat = Plexar_QUONPixelFormatToPlexarPixelFormat(kind.format),
        .isIntraOnly = true};
    const auto decoder =
        std::make_shared<H264Decoder>(H264Decoder::CreateDecoder(parameters), parameters);
    const auto picture = std::make_shared<Picture>(kind.format, kWidth, kHeight);
    return [=, &stream] {
        // Only the first plane is set and the others stay null: the whole picture is in one block
        // of rows.
        uint8_t* const planes[3] = {picture->Row(0)};
        const int32_t rowBytes[3] = {picture->RowStep()};
        for (const Frame& frame : stream.frames) {
            decoder->SetCompressedBuffer(reinterpret_cast<const char*>(frame.data()));
            decoder->SetInfo(frame.size());
            decoder->SetDestinationBuffer(planes, rowBytes);
            int unused = 0;
            Check(decoder->GetNextPicture(unused, unused));
        }
    };
}

BenchmarkWork FFmpegAlone(const Kind& kind, const Stream& stream) {
    FFmpegBridge::CodecSettings settings = kind.ReaderOf(stream);
    const std::shared_ptr decoder = FFmpegBridge::Decoder::Open(settings);
    return [=, &stream] {
        for (const Frame& frame : stream.frames)
            Check(decoder->Send(frame));
        // Ends the input so that the decoder gives up the pictures it still holds back; only then
        // are as many received as frames were sent.
        decoder->Drain();
        for (size_t i = 0; i < stream.frames.size(); ++i)
            Check(decoder->Receive().has_value());
    };
}

} // namespace

int main() {
    // Declared first and therefore destroyed last, after the film, the streams and the decoders.
    const Session::HostSession session;
    const std::vector<Picture> film = DrawFilm(kPictures, kWidth, kHeight);
    for (const Kind& kind : Kinds()) {
        // Lives for one turn of the loop, long enough for the works that refer to it.
        const Stream stream = kind.make(film);
        // Intra kinds are measured against the support library and runs of samples against
        // libavcodec; a kind that is neither prints nothing.
        if (kind.type == CodecType::AVCIntra) {
            PrintSpeedHeader("ours", "its library");
            PrintSpeedRatio(kind.name.c_str(), OurDecoder(kind, stream),
                            SupportLibrary(kind, stream));
        } else if (kind.road == Road::RunsOfSamples) {
            PrintSpeedHeader("ours", "libavcodec");
            PrintSpeedRatio(kind.name.c_str(), OurDecoder(kind, stream), FFmpegAlone(kind, stream));
        }
    }
}
