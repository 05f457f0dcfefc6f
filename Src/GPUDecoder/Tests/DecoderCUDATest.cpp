#include "GPUDecoder/DecoderCUDA.h"

#include "FailureTraces.h"

#include <Dravik/SoftwareDevice.h>
#include <NvidiaVideoSDK/DecodeLibrary.h>
#include <NvidiaVideoSDK/EncodeLibrary.h>
#include <NvidiaVideoSDK/Machine.h>
#include <quoncore/debug.h>
#include <Samples/GroupDecoding.h>
#include <Tarvel/GPUFrames.h>
#include <TestFilms/VideoSamples.h>

#include <gmock/gmock.h>

#include <future>
#include <optional>
#include <string>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace quoncore::utility;
using GPUDecoder::LoadDecoderLibrary;

namespace {

constexpr const char* kLibrary = NvidiaVideoSDK::kDecodeLibraryName;

struct InstalledLibrary {
    explicit InstalledLibrary(const char* missing = "") {
        ModuleEntries entries =
            NvidiaVideoSDK::DecodeLibraryEntries(NvidiaVideoSDK::DriverGeneration::V13);
        entries.erase(missing);
        InstallModule(kLibrary, std::move(entries));
    }
    ~InstalledLibrary() { RestoreModule(kLibrary); }
};

struct Card {
    explicit Card(const Dravik::DeviceValues& values)
        : device(Dravik::SoftwareDevice::Register(values)) {}
    ~Card() { device->Unregister(); }

    const std::shared_ptr<Dravik::SoftwareDevice> device;
};

} // namespace

TEST(DecoderLibrary, NeedsAllEntriesButTheStatus) {
    const InstalledLibrary whole;
    ASSERT_NE(LoadDecoderLibrary(), nullptr);
    const size_t loaded = ModuleLoadCount(kLibrary);
    for (const char* entry :
         {"cuvidCreateVideoParser", "cuvidParseVideoData", "cuvidDestroyVideoParser",
          "cuvidCreateDecoder", "cuvidDestroyDecoder", "cuvidDecodePicture", "cuvidMapVideoFrame",
          "cuvidUnmapVideoFrame", "cuvidMapVideoFrame64", "cuvidUnmapVideoFrame64",
          "cuvidCtxLockCreate", "cuvidCtxLockDestroy", "cuvidCtxLock", "cuvidCtxUnlock"}) {
        const InstalledLibrary part(entry);
        EXPECT_EQ(LoadDecoderLibrary(), nullptr) << entry;
        EXPECT_EQ(ModuleLoadCount(kLibrary), loaded) << entry;
    }
    HideModule(kLibrary);
    EXPECT_EQ(LoadDecoderLibrary(), nullptr);
}

// A surface that is read can't be written. Who waits for long is heard of, and ends with the
// decoder.
TEST(DecodeSurfaces, WaitForTheirReaders) {
    std::promise<std::string> traced;
    quoncore::debug::SetTraceSink(
        [&](int, std::string_view, std::string_view text) { traced.set_value(std::string(text)); });
    quoncore::debug::SetTraceLevel("GPU264Decode", 4);
    GPUDecoder::DecodeSurfaces surfaces(std::chrono::milliseconds(1));
    EXPECT_FALSE(surfaces.BeginDecoding(-1));
    EXPECT_FALSE(surfaces.BeginDecoding(20));
    EXPECT_TRUE(surfaces.BeginDecoding(19));

    std::optional<GPUDecoder::DecodeSurfaces::Reader> reader(std::in_place, surfaces, 3);
    EXPECT_EQ(reader->GetDecoder(), nullptr);
    EXPECT_TRUE(surfaces.BeginDecoding(4));
    const auto write = [&] { return surfaces.BeginDecoding(3); };
    std::future<bool> waiting = std::async(std::launch::async, write);
    EXPECT_EQ(traced.get_future().get(), "DecoderCUDA - Timeout waiting for surface\r\n");
    reader.reset();
    EXPECT_TRUE(waiting.get());
    quoncore::debug::SetTraceLevel("GPU264Decode", 0);
    quoncore::debug::SetTraceSink({});

    reader.emplace(surfaces, 3);
    waiting = std::async(std::launch::async, write);
    surfaces.Stop();
    EXPECT_FALSE(waiting.get());
}

TEST(DecoderCUDA, DecodesWithADriverThatTellsNoStatus) {
    const NvidiaVideoSDK::Machine machine;
    const InstalledLibrary old("cuvidGetDecodeStatus");
    const auto library = LoadDecoderLibrary();
    ASSERT_NE(library, nullptr);
    ASSERT_EQ(library->cuvidGetDecodeStatus, nullptr);
    DecoderCUDA decoder(Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA), library);
    ASSERT_EQ(decoder.Initialize(), 0);

    const auto film = TestFilms::MakeVideoSamples({.width = 64, .height = 48}, 1);
    const auto frame =
        Samples::AskForPicture(decoder, Samples::MakeGroup(film.samples[0].data, 64, 48), 0);
    Samples::WaitForPicture(frame);
    const auto memory = quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame);
    FFmpegBridge::PictureView view;
    view.format = FFmpegBridge::kNV12;
    view.width = 64;
    view.height = 48;
    const auto* const bytes = static_cast<const uint8_t*>(memory->GetDeviceAddress());
    view.planes = {bytes, bytes + 64 * 48};
    view.rowSteps = {64, 64};
    EXPECT_EQ(TestFilms::ReadPictureNumber(view), 0);
}

TEST(DecoderCUDA, NumbersPicturesByTheirTimes) {
    const CUVIDEOFORMAT::Rate kNone{}, kNTSC{30000, 1001}, kFilm{24, 1},
        kOdd{4294967295, 4294967291};
    struct Case {
        int64_t time;
        CUVIDEOFORMAT::Rate rate;
        int64_t first, number;
    };
    for (const Case& c : {Case{0, kNTSC, 1000, 1000}, Case{900900, kNTSC, 1000, 1001},
                          Case{1801800, kNTSC, 1000, 1002}, Case{1351350, kNTSC, 1000, 1002},
                          Case{1351349, kNTSC, 1000, 1001}, Case{27'000'000, kNone, 0, 30},
                          Case{27'000'000, {30, 0}, 0, 30}, Case{27'000'000, kFilm, -5, 19},
                          Case{27'000'000'000'000, kOdd, 0, 1'000'000},
                          Case{27'000'000, kFilm, INT64_MAX, INT64_MIN + 23}})
        EXPECT_EQ(DecoderCUDA::FrameNumberFromTimestamp(c.time, c.rate, c.first), c.number)
            << c.time << " at " << c.rate.numerator << '/' << c.rate.denominator;
}

TEST(DecoderCUDA, TellsWhichStreamsADeviceDecodes) {
    const InstalledLibrary library;
    ASSERT_TRUE(DecoderCUDA::LoadCuvid());
    const Card old({.computeCapability = 2.1}), current({.index = 1, .computeCapability = 3}),
        other({.framework = Dravik::DeviceFramework::OpenCL});
    constexpr uint32_t kH264 = 0x34504d40;
    constexpr int64_t k25 = kTicksPerSecond / 25, k60 = 4'233'600'000, k61 = 4'164'196'721;
    struct Case {
        const Card& card;
        int32_t width, height;
        int64_t duration;
        uint32_t codec;
        bool answer;
    };
    for (const Case& c : {
             Case{old, 1920, 1080, k25, kH264, true},
             Case{old, 1920, 1088, k25, kH264, true},
             Case{old, 1936, 1088, k25, kH264, false},
             Case{old, 16, 16, k25, kH264, true},
             Case{old, 1920, 1080, k25, 0x48323634, false},
             Case{old, 1920, 1080, 0, kH264, false},
             Case{old, -1920, 1080, k25, kH264, false},
             Case{current, 48, 16, k25, kH264, true},
             Case{current, 47, 16, k25, kH264, false},
             Case{current, 48, 15, k25, kH264, false},
             Case{current, 4112, 16, k25, kH264, false},
             Case{current, INT32_MAX, INT32_MAX, k25, kH264, false},
             Case{current, 3840, 2160, k60, kH264, true},
             Case{current, 4096, 4096, k60, kH264, true},
             Case{current, 4096, 4096, k61, kH264, false},
             Case{current, 1920, 1080, k25, 0, false},
             Case{current, 1920, 1080, 0, kH264, false},
             Case{current, 1920, 1080, -k25, kH264, false},
             Case{other, 1920, 1080, k25, kH264, false},
         })
        EXPECT_EQ(Decoder::CanDecode(c.card.device, {0, 0, c.width, c.height}, c.duration, c.codec),
                  c.answer)
            << c.width << 'x' << c.height << ' ' << c.duration;
    EXPECT_FALSE(Decoder::CanDecode(nullptr, {0, 0, 1920, 1080}, k25, kH264));

    EXPECT_TRUE(Decoder::IsDecoderAvailable(old.device));
    EXPECT_FALSE(Decoder::IsDecoderAvailable(other.device));
    FailureTraces traces{"GPU264Decode"};
    EXPECT_EQ(Decoder::GetOrCreateDeviceDecoder(other.device), nullptr);
    EXPECT_EQ(Decoder::GetOrCreateDeviceDecoder(nullptr), nullptr);
    EXPECT_THAT(traces.Take(), testing::SizeIs(2));
}

TEST(DecoderCUDA, FramesHaveTheFormatOfTheVideo) {
    const InstalledLibrary library;
    const Card card({});
    const auto decoder = Decoder::GetOrCreateDeviceDecoder(card.device);
    ASSERT_NE(decoder, nullptr);
    struct Case {
        uint32_t isVideoRange, isBT709;
        PixelFormat progressive, interlaced;
    };
    for (const Case& c : {Case{0, 0, kPixelFormat_nv11, kPixelFormat_nvi1},
                          Case{1, 0, kPixelFormat_nv13, kPixelFormat_nvi3},
                          Case{0, 1, kPixelFormat_nv10, kPixelFormat_nvi0},
                          Case{3, 5, kPixelFormat_nv12, kPixelFormat_nvi2}})
        for (const FieldType fields :
             {FieldType::Progressive, FieldType::UpperFirst, FieldType::LowerFirst, FieldType(3)}) {
            const auto group = Samples::MakeGroup(
                {}, 1918, 1081, {.isVideoRange = c.isVideoRange, .isBT709 = c.isBT709}, fields);
            const auto frame = Samples::AskForPicture(*decoder, group, 0);
            EXPECT_EQ(frame->GetPixelFormat(),
                      fields == FieldType::UpperFirst || fields == FieldType::LowerFirst
                          ? c.interlaced
                          : c.progressive);
            EXPECT_EQ(
                quoncore::classref::Query<Tarvel::IGPUVideoFrameMemoryAccess>(frame)->GetSize(),
                3116160u);
            Samples::WaitForPicture(frame); // without a CUDA context there is no picture
        }
}
