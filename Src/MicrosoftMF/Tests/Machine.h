// A machine with the system's transforms and one adapter, and films as importers hand them to its
// decoders.
#pragma once

#include <Calls/Calls.h>
#include <DecodeTools.h>
#include <quoncore/debug.h>

#include <atomic>
#include <map>

// There before the session starts. Released pictures are spoilt, so that nobody reads them unseen.
struct TransformMachine {
    TransformMachine();
    ~TransformMachine();
    TransformMachine(const TransformMachine&) = delete;
    TransformMachine& operator=(const TransformMachine&) = delete;
};

struct Film {
    FFmpegBridge::VideoSettings settings;
    TestFilms::VideoSamples stream;
};
Film MakeFilm(const FFmpegBridge::VideoSettings& settings, int pictures);

class VideoTransformTest : TransformMachine, public CodecTest {
protected:
    using Frame = Samples::Picture; // not the bridge's

    VideoTransformTest();
    ~VideoTransformTest() override; // nothing is left but the process's start

    static std::shared_ptr<Wendrix::DecompressorBase>
    Make(Wendrix::CodecType type = Wendrix::CodecType::H264);
    static Wendrix::CodecErrorType
    Begin(Wendrix::DecompressorBase& decoder, int width, int height,
          const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12);

    // Makes the decoder for the film, and decodes at its size.
    Wendrix::CodecErrorType
    Begin(const Film& film,
          const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12);
    // Each sample into the frame at its place.
    Wendrix::CodecErrorType Decode(const Film& film, size_t first, std::span<const KPixHand> frames,
                                   int width = 0, int height = 0);
    Wendrix::CodecErrorType Decode(const Film& film, size_t sample, const Frame& frame);
    // What was reported of the frame so far. An end lets all reports come first.
    std::vector<Wendrix::CodecErrorType> ReportsOf(const Frame& frame) {
        return mReports[frame.Handle()];
    }

    void EndDecoder(); // all of its reports have come then

    std::shared_ptr<Wendrix::DecompressorBase> mDecoder;
    std::map<KPixHand, std::vector<Wendrix::CodecErrorType>> mReports;
    std::string mTraces;            // of both categories
    std::atomic<int> mFailures = 0; // the lines that hosts ask for
};
