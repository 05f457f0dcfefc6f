/*
 * Builds the surroundings for the video decoder tests and drives a decoder through them.
 * TransformMachine installs the transforms and replaces the Direct3D modules. As the first base of
 * VideoTransformTest it is there before anything else and goes last. The fixture makes a decoder,
 * hands it runs of a film's samples with one frame each, and collects the answers in mReports by
 * frame handle. Begin has to come before Decode, and reports are complete only once the decoder
 * has ended.
 */
#include "Machine.h"

#include "Wendrix/HWDecoderLimits.h"

#include <Direct3D11/Machine.h>
#include <MediaFoundation/Transforms.h>
#include <quoncore/modules.h>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace Wendrix;
using quonmediatypes::PixelFormat;

namespace {

constexpr const char* kCategories[] = {"MFTransform", "H26xMFDecompressor", "ProResRaw"};

} // namespace

TransformMachine::TransformMachine() {
    MediaFoundation::InstallTransforms();
    MediaFoundation::SpoilReleasedPictures(true);
    quoncore::utility::InstallModule("d3d11.dll", Direct3D::D3D11Entries());
    quoncore::utility::InstallModule("dxgi.dll", Direct3D::DXGIEntries());
}

TransformMachine::~TransformMachine() {
    Calls::Reset();
    // A message still waiting here fails the test that caused it.
    EXPECT_EQ(Direct3D::TakeMessages(), (std::set<std::string, std::less<>>()));
    quoncore::utility::RestoreModule("d3d11.dll");
    quoncore::utility::RestoreModule("dxgi.dll");
    MediaFoundation::RemoveTransforms();
}

Film MakeFilm(const VideoSettings& settings, int pictures) {
    Film film{settings, MakeVideoSamples(settings, pictures)};
    // An expectation only: a film with a fault still goes back to the test, which runs on.
    EXPECT_EQ(film.stream.fault, "");
    return film;
}

VideoTransformTest::VideoTransformTest() {
    for (const char* category : kCategories)
        quoncore::debug::SetTraceLevel(category, 10);
    quoncore::debug::SetTraceSink([this](int level, std::string_view, std::string_view text) {
        // Texts are joined without separators. A level of 5 or less adds one to mFailures, so 5
        // counts and 6 doesn't.
        mTraces += text;
        mFailures += level <= 5;
    });
}

VideoTransformTest::~VideoTransformTest() {
    // Ends the decoder first, so that its last traces still find the sink, and so that it no
    // longer counts as a hardware decoder below.
    EndDecoder();
    quoncore::debug::SetTraceSink({});
    for (const char* category : kCategories)
        quoncore::debug::SetTraceLevel(category, 0);
    for (const bool isUHD : {false, true})
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::MediaFoundation, isUHD), 0);
    auto alive = Calls::AliveCounts();
    for (const char* kind : {"COM start", "Media Foundation start"}) {
        // A start that never happened reads as 0 here and passes. Both kinds are then erased, so
        // that anything left in the map is an object that outlived the test.
        EXPECT_LE(alive[kind], 1);
        alive.erase(kind);
    }
    EXPECT_EQ(alive, (std::map<std::string, int64_t>()));
}

void VideoTransformTest::EndDecoder() {
    if (mDecoder)
        mDecoder->EndDecompression();
    mDecoder.reset();
}

std::shared_ptr<DecompressorBase> VideoTransformTest::Make(CodecType type) {
    std::shared_ptr<DecompressorBase> decoder;
    CodecFactory::MakeDecompressor(type, decoder, CodecVendor::MediaFoundation);
    return decoder;
}

CodecErrorType VideoTransformTest::Begin(DecompressorBase& decoder, int width, int height,
                                         const PixelFormat& format) {
    quoncore::proplist::PropList properties;
    // Each side is limited by itself: 8192x4320 gives 4096 and 2160, while BeginDecompression
    // still gets the full size.
    properties.SetValue("DecodeWidth", std::min(width, 4096));
    properties.SetValue("DecodeHeight", std::min(height, 2160));
    return decoder.BeginDecompression(width, height, format, {}, properties);
}

CodecErrorType VideoTransformTest::Begin(const Film& film, const PixelFormat& format) {
    // Lets tests call this in a loop. Reports of the earlier run stay in mReports until the test
    // clears them.
    EndDecoder();
    mDecoder = Make(DecodeTools::TypeOf(film.settings.codec));
    return Begin(*mDecoder, film.settings.width, film.settings.height, format);
}

CodecErrorType VideoTransformTest::Decode(const Film& film, size_t first,
                                          std::span<const KPixHand> frames, int width, int height) {
    // Sample first + i goes to frames[i]. Null frames are allowed, and their reports gather under
    // the null key. A width or height of 0 stands for the film's own.
    return mDecoder->DecompressPixelsMultipleSamplesAsync(
        [this](CodecErrorType answer, KPixHand frame) { mReports[frame].push_back(answer); },
        DecodeTools::ToSamples(std::span(film.stream.samples).subspan(first, frames.size())),
        width ? width : film.settings.width, height ? height : film.settings.height, {},
        {frames.begin(), frames.end()}, {});
}

CodecErrorType VideoTransformTest::Decode(const Film& film, size_t sample, const Frame& frame) {
    const KPixHand pixels = frame.Handle();
    return Decode(film, sample, {&pixels, 1}, frame.Width(), frame.Height());
}
