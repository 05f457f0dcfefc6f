// What the decoder does with transforms, devices and calls that aren't as they should be.
#include "Machine.h"
#include "ScriptedDecoder.h"
#include "Wendrix/HWDecoderLimits.h"

#include <Direct3D11/Machine.h>
#include <MediaFoundation/Transforms.h>
#include <quoncore/modules.h>
#include <TestFilms/MovingPicture.h>

#include <gmock/gmock.h>

using namespace DecodeTools;
using namespace FFmpegBridge;
using namespace TestFilms;
using namespace quonmediatypes;
using namespace Wendrix;
using testing::HasSubstr;
using enum CodecErrorType;

namespace {

// The defaults describe a decoder that works, with one input and one output for a sample. A row
// names only what differs.
struct ScriptCase {
    const char* name;
    DecoderScript script;
    CodecErrorType begin = None;
    CodecErrorType decode = None;
    uint64_t inputs = 1, outputs = 1; // of the scripted decoder, for one sample
    const char* trace = "Frame Decoded Successfully.";
};

// Two inputs are refused at the begin, so nothing reaches the decoder. Endless stream changes are
// given up after five outputs. A decoder that keeps its picture is asked once and not again, and
// one that wants samples from its caller isn't asked at all. The other rows are peculiar but
// usable, and have to give pictures.
const ScriptCase kScripts[] = {
    {"TwoInputs", {.inputs = 2}, Failed, Failed, 0, 0, "Error : Invalid stream count for decoder"},
    {"PackedTypeFirst", {.firstOffer = MFVideoFormat_YUY2}},
    {"NoMinimumSize", {.leastInputBytes = 0}},
    {"MinimumSize", {.leastInputBytes = 1 << 20}},
    {"ChangesForEver", {.changesForEver = true}, None, Cancelled, 1, 5, "Stream change."},
    {"KeepsAPicture", {.keepsAPicture = true}, None, Cancelled, 1, 1, "Need more Input."},
    {"WantsSamples",
     {.outputFlags = 0},
     None,
     Cancelled,
     1,
     0,
     "Error : Decoder in Failure state."},
};

class ScriptedVideoTransforms : public VideoTransformTest,
                                public testing::WithParamInterface<ScriptCase> {};
class VideoTransforms : public VideoTransformTest {
protected:
    // Three pictures that don't need each other, so a test can lose one and still expect the next
    // to be right.
    static const Film& SmallFilmOnce() {
        static const Film film = [] {
            VideoSettings settings = SmallFilm(VideoCodec::H264);
            settings.keyDistance = 1; // each picture stands alone
            return MakeFilm(settings, 3);
        }();
        return film;
    }
    // Wants exactly one report, a good one, and the right number in the picture.
    bool HasPicture(const Film& film, size_t sample, const Frame& frame) {
        return ReportsOf(frame) == std::vector{None} &&
               ReadPictureNumber(ViewOf(frame)) == film.stream.samples[sample].displayNumber;
    }
};

} // namespace

TEST_P(ScriptedVideoTransforms, GivePicturesOrFail) {
    const ScriptCase& expected = GetParam();
    const Film film = MakeFilm(SmallFilm(VideoCodec::H264), 3);
    // Goes before the begin, which is when a decoder is picked. The counters are cleared after it,
    // so they show only what the session does.
    ScriptedDecoder::Install(expected.script);
    Calls::Reset();
    ASSERT_EQ(Begin(film), expected.begin);
    std::vector<Frame> frames;
    // The table says what happens to one sample. After a failure nothing is promised for the next,
    // so only one is tried.
    const size_t count = expected.decode == None ? 3 : 1;
    for (size_t i = 0; i < count; ++i) {
        frames.emplace_back(kPixelFormat_nv12, kWidth, kHeight);
        EXPECT_EQ(Decode(film, i, frames[i]), expected.decode) << i;
        // The expected numbers hold for a single sample, so they are compared before the second
        // goes in.
        if (i == 0) {
            EXPECT_EQ(Calls::CallCount("Scripted.Input"), expected.inputs);
            EXPECT_EQ(Calls::CallCount("Scripted.Output"), expected.outputs);
        }
    }
    mDecoder->EndDecompression();
    for (size_t i = 0; i < count; ++i) {
        // A sample that fails at once is told by the answer alone; its frame has no report.
        EXPECT_EQ(ReportsOf(frames[i]).size(), expected.decode == None ? 1u : 0u);
        if (expected.decode == None) {
            EXPECT_EQ(ReadPictureNumber(ViewOf(frames[i])), film.stream.samples[i].displayNumber);
        }
    }
    // With a minimum of 1 << 20, or 1048576 bytes, the count is one for each of the three samples.
    // The other rows leave it at zero.
    const bool isPadded = expected.script.leastInputBytes == 1 << 20;
    EXPECT_EQ(Calls::CallCount("Scripted.InputBytes"), isPadded ? 3u : 0u);
    EXPECT_THAT(mTraces, HasSubstr(expected.trace));
}

// The names become part of the test names, so they must be unique and made of letters, digits or
// underscores.
INSTANTIATE_TEST_SUITE_P(Scripts, ScriptedVideoTransforms, testing::ValuesIn(kScripts),
                         [](const auto& script) { return std::string(script.param.name); });

// It would come out with the next sample, and go into that one's frame.
TEST_F(VideoTransforms, APictureThatTheProcessorKeepsIsLost) {
    ScriptedDecoder::InstallAsProcessor({.keepsAPicture = true});
    ASSERT_EQ(Begin(SmallFilmOnce()), None);
    // Half the size of the film, so that the picture has to pass through the processor.
    const Frame frame(kPixelFormat_nv12, kWidth / 2, kHeight / 2);
    for (size_t i = 0; i < 3; ++i)
        EXPECT_EQ(Decode(SmallFilmOnce(), i, frame), Cancelled);
    mDecoder->EndDecompression();
    EXPECT_TRUE(mReports.empty());
}

// The next decoder in the system's list takes over.
TEST_F(VideoTransforms, DecodersThatRefuseDeviceOrLowLatencyArePassedOver) {
    ScriptedDecoder::Install({});
    for (const char* call :
         {"IMFActivate.ActivateObject", "VideoDecoder.ProcessMessage", "VideoDecoder.GetAttributes",
          "IMFAttributes.SetUINT32", "IMFAttributes.SetUnknown"}) {
        mReports.clear();
        // Each round starts with fresh counters and then has one call to fail.
        Calls::Reset();
        Calls::Fail(call);
        ASSERT_EQ(Begin(SmallFilmOnce()), None) << call;
        const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
        ASSERT_EQ(Decode(SmallFilmOnce(), 0, frame), None);
        mDecoder->EndDecompression();
        EXPECT_TRUE(HasPicture(SmallFilmOnce(), 0, frame));
        // The picture above is right although the scripted decoder got no input, so another one
        // has made it.
        EXPECT_EQ(Calls::CallCount("Scripted.Input"), 0u) << call;
    }
}

// Whichever call of the platform fails: nobody hears of a picture that isn't there, and the next
// frames are right or the session has ended.
TEST_F(VideoTransforms, EveryCallMayFail) {
    const Film& film = SmallFilmOnce();
    // Plays the same session each time, with the given call failing or, for null, none. Returns
    // the answer to the begin and the number of good pictures.
    const auto run = [&](const char* entry, uint64_t call) {
        mReports.clear();
        Calls::Reset();
        if (entry)
            Calls::Fail(entry, {.call = call});
        const CodecErrorType begun = Begin(film);
        std::vector<Frame> frames;
        for (size_t i = 0; i < 3; ++i) { // the first two scaled
            const int scale = i < 2 ? 2 : 1;
            frames.emplace_back(kPixelFormat_nv12, kWidth / scale, kHeight / scale);
            const CodecErrorType answer = Decode(film, i, frames[i]);
            // Without a session no sample may be accepted.
            EXPECT_TRUE(begun == None || answer != None);
        }
        mDecoder->EndDecompression();
        int pictures = 0;
        // A frame may lack a report or have a bad one, but if it is called good it must show its
        // own picture.
        for (size_t i = 0; i < 3; ++i)
            if (ReportsOf(frames[i]) == std::vector{None}) {
                ++pictures;
                EXPECT_EQ(ReadPictureNumber(ViewOf(frames[i])),
                          film.stream.samples[i].displayNumber);
            }
        // The calls made on release thus belong to this run and have their turn at failing too.
        mDecoder.reset();
        return std::pair(begun, pictures);
    };
    ASSERT_EQ(run(nullptr, 0), std::pair(None, 3));
    // A copy, because each further run clears the counters.
    const std::map<std::string, uint64_t> calls = Calls::CallCounts();
    // Guards against a table with few entries or none, with which the loop below would prove
    // little.
    EXPECT_GT(calls.size(), 30u);
    // Calls are numbered from one: an entry that was called three times gets three runs, with the
    // first, second and third call failing.
    for (const auto& [entry, count] : calls)
        for (uint64_t call = 1; call <= count; ++call) {
            SCOPED_TRACE(entry + " " + std::to_string(call));
            const auto [begun, pictures] = run(entry.c_str(), call);
            // One failure may cost one picture of the three, so two must remain once the session
            // has begun.
            EXPECT_GE(pictures, begun == None ? 2 : 0);
            // Stops at the first combination that goes wrong, with its entry and number in the
            // trace.
            ASSERT_FALSE(HasFailure());
        }
}

TEST_F(VideoTransforms, MachinesWithoutDeviceOrDecoder) {
    const auto begin = [&] { return Begin(*Make(), 64, 48); };
    // Shows that the machine works before parts of it are taken away.
    EXPECT_EQ(begin(), None);
    for (const char* module : {"dxgi.dll", "d3d11.dll"}) {
        quoncore::utility::HideModule(module);
        EXPECT_EQ(begin(), Failed) << module;
        // The module is put back with its entries, so that each round lacks just one.
        quoncore::utility::RestoreModule(module);
        const bool isFactory = module == std::string("dxgi.dll");
        quoncore::utility::InstallModule(module, isFactory ? Direct3D::DXGIEntries()
                                                           : Direct3D::D3D11Entries());
    }
    // Both modules are there again, so this failure comes from the missing transforms. They are
    // installed again afterwards for the tests that follow.
    MediaFoundation::RemoveTransforms();
    mTraces.clear();
    EXPECT_EQ(begin(), Failed);
    EXPECT_THAT(mTraces, HasSubstr("\r\n0\r\nError : Failed to create MFT\r\n"));
    MediaFoundation::InstallTransforms();
}

TEST_F(VideoTransforms, AQualcommAdapterIsPreferred) {
    // The wanted adapter is second, so simply taking the first one would be noticed.
    Direct3D::SetAdapters({{.vendorId = 0x8086}, {.vendorId = 0x51434F4D}});
    EXPECT_EQ(Begin(*Make(), 64, 48), None);
    EXPECT_THAT(mTraces, HasSubstr("Found Qualcomm adapter"));
    Direct3D::SetAdapters({{}});
    // The message of the first begin would still be there and spoil the check.
    mTraces.clear();
    EXPECT_EQ(Begin(*Make(), 64, 48), None);
    EXPECT_THAT(mTraces, testing::Not(HasSubstr("Qualcomm")));
}
