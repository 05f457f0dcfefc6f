// Streams that come from the host's hardware or go to the host, and exports without a container.
#include "ExportTest.h"

#include <Kep/File.h>
#include <MainConceptSDK/Bufstreams.h>
#include <quoncore/filesupport.h>

#include <algorithm>
#include <thread>

using namespace Wendrix;

namespace {

using Completion = exporter::FrameCompletionFunction;

// Hardware that hands its stream back to the session, from a thread of its own.
class DeliveringHelper final : public exporter::IHwAccEncVideoCodecHelper {
public:
    explicit DeliveringHelper(Bytes stream) : mStream(std::move(stream)) {}
    virtual ~DeliveringHelper() = default;

    std::shared_ptr<quoncore::filesupport::SafeSave> file;
    Completion completion;
    bool fails = false;

    bool IsEncodeSettingsSupported(const void*, const quonmediatypes::FrameRate&, int32_t, int32_t,
                                   const quonmediatypes::PixelAspectRatio&, int32_t, int32_t,
                                   int32_t, int32_t, int32_t, int32_t, double, double, bool,
                                   int32_t, int32_t, const krSEIColorCodesRec*) override {
        return true;
    }
    HwAccCodecType GetCodecType() override { return HwAccCodecType::H264; }
    CodecVendor GetVendor() override { return CodecVendor::Intel; }
    std::u16string GetName() override { return u"Delivering"; }
    bool IsAvailable() override { return true; }
    bool UpdateParams() override { return true; }
    bool ReservedQuery() override { return false; }
    bool BeginEncode(const quonmediatypes::FrameRate&, int32_t, int32_t,
                     const quonmediatypes::PixelAspectRatio&, int32_t, int32_t, int32_t, int32_t,
                     int32_t, int32_t, double, double, bool, int32_t, int32_t,
                     const krSEIColorCodesRec*, int32_t, bool) override {
        return true;
    }
    void SetFrameCompletionCallback(const quonmediatypes::TickTime&,
                                    const quonmediatypes::TickTime&, const KrSDKKPixCreatorSuite*,
                                    const Completion* function) override {
        completion = *function;
    }
    bool EndEncode() override { return true; }
    bool EncodeFrameBuffer(const void*, int32_t, int32_t, int32_t) override {
        const size_t size = std::min<size_t>(mStream.size() - mSent, 10000);
        const exporter::EncodedBuffer buffer{mStream.data() + mSent, uint32_t(size)};
        if (size > 0)
            std::thread([&] {
                completion(!fails, 0, 25, std::make_shared<exporter::EncodedBuffer>(buffer));
            }).join();
        mSent += size;
        return true;
    }
    bool SetOutputFile(bool,
                       const std::shared_ptr<quoncore::filesupport::SafeSave>& output) override {
        file = output;
        return true;
    }
    bool GetDefaultPixelFormat(KrPixelFormat* format) override {
        *format = quonmediatypes::kPixelFormat_nv12.code;
        return true;
    }

private:
    const Bytes mStream;
    size_t mSent = 0;
};

class DeliveringSession final : public H264Codec {
public:
    explicit DeliveringSession(std::shared_ptr<DeliveringHelper> helper) : mHelper(helper) {}

protected:
    void GetAvailableHWEncoders(HWEncoders& encoders) override { encoders = {mHelper}; }

private:
    const std::shared_ptr<DeliveringHelper> mHelper;
};

class HostStreamsTest : public ExportTest {
protected:
    // An elementary stream of 20 pictures.
    Bytes MakeStream() {
        H26xSettings settings = Settings(Codec::H264);
        settings.mMuxType = MuxType::None;
        EXPECT_EQ(Export(Codec::H264, settings, NoisyFilm(20, 160, 90)), 0);
        const Bytes stream = RunTool("cat " + File("film.m4v").string());
        std::filesystem::remove(File("film.m4v"));
        return stream;
    }
};

} // namespace

TEST_F(HostStreamsTest, HardwareMayDeliverThroughTheHost) {
    for (const bool fails : {false, true}) {
        const auto helper = std::make_shared<DeliveringHelper>(MakeStream());
        const auto session = std::make_shared<DeliveringSession>(helper);
        ASSERT_TRUE(session->Init(Settings(Codec::H264)));
        session->mHWOutputFile =
            std::make_shared<Kep::File>(helper->file->GetTempFile().FullPath());
        ASSERT_EQ(session->StartVideoPass(0), 0);
        const std::vector<char> frame(256 * 135);
        for (int i = 0; i < 30; ++i) {
            helper->fails = fails && i == 3;
            EXPECT_EQ(session->PushVideoFrame(frame.data(), 256, 160, 90),
                      fails && i > 3 ? kExport_EncodeError : kExport_Success);
        }
        EXPECT_EQ(session->Finish(0), fails ? kExport_EncodeError : kExport_Success);
        if (!fails) {
            EXPECT_EQ(Probe(File("film.mp4"), "v:0")["nb_read_packets"], "20");
            std::filesystem::remove(File("film.mp4"));
        }
        helper->file.reset();
        EXPECT_TRUE(FilesLeft().empty());
        // Hardware may be late.
        helper->completion(true, 0, 25, std::make_shared<exporter::EncodedBuffer>());
    }
}

TEST_F(HostStreamsTest, StreamsGoToTheHostWithoutAFile) {
    struct Received {
        Bytes video;
        int units = 0;
        int64_t lastTime = -1;
    } received;
    const auto receive = [](void* context, bufstream& reader, uint32_t message, const void* record,
                            uint32_t) -> int32_t {
        auto& to = *static_cast<Received*>(context);
        if (message == kAuxAccessUnit) {
            const auto& unit = *static_cast<const access_unit_info*>(record);
            const size_t before = to.video.size();
            to.video.resize(before + unit.size);
            EXPECT_EQ(reader.read(to.video.data() + before, unit.size), unit.size);
            to.lastTime = std::max(to.lastTime, unit.time);
            ++to.units;
        }
        return 0;
    };
    for (const int32_t bitrateMode : {2, 3}) {
        received = {};
        H26xSettings settings = Settings(Codec::HEVC);
        settings.mBitrateMode = bitrateMode;
        settings.mWriteToFile = false;
        AddSound(settings, kAudioCodec_AAC);
        const auto session = MakeSession(Codec::HEVC);
        session->mOutputSink = {receive, &received};
        EXPECT_EQ(Samples::Export(*session, settings, NoisyFilm(25, 160, 90),
                                  Samples::MakeTone(1, kSampleRate, 2)),
                  0);
        EXPECT_EQ(received.units, 25);
        EXPECT_EQ(received.lastTime, 27000000 / 25 * 24);
        const TemporaryFile stream(".hevc", received.video);
        EXPECT_EQ(Probe(stream.Path(), "v:0")["nb_read_packets"], "25");
    }
    EXPECT_TRUE(FilesLeft().empty());
}

// A host that gives up would wait for pictures that nobody wants.
TEST_F(HostStreamsTest, CancelledExportsEncodeNothingMore) {
    constexpr int kFrames = 12;
    for (const Codec codec : {Codec::H264, Codec::HEVC})
        for (const int32_t error : {0, 1, 2}) {
            int units = 0;
            const auto count = [](void* context, bufstream&, uint32_t message, const void*,
                                  uint32_t) -> int32_t {
                *static_cast<int*>(context) += message == kAuxAccessUnit;
                return 0;
            };
            H26xSettings settings = Settings(codec);
            settings.mWriteToFile = false;
            settings.mQuality = 15;
            const auto session = MakeSession(codec);
            session->mOutputSink = {count, &units};
            ASSERT_TRUE(session->Init(settings));
            ASSERT_EQ(session->StartVideoPass(0), 0);
            const Bytes frame(size_t(settings.mWidth) * size_t(settings.mHeight) * 4);
            for (int pushed = 0; pushed < kFrames; ++pushed)
                ASSERT_EQ(session->PushVideoFrame(reinterpret_cast<const char*>(frame.data()),
                                                  settings.mWidth * 4, settings.mWidth,
                                                  settings.mHeight),
                          0);
            const int before = units;
            ASSERT_LT(before, kFrames);
            EXPECT_EQ(session->Finish(error), error);
            EXPECT_EQ(units, error == 1 ? before : kFrames);
        }
}

TEST_F(HostStreamsTest, SoundGoesToTheHostWithItsEnd) {
    H26xSettings settings = Settings(Codec::H264);
    settings.mEncodeVideo = settings.mWriteToFile = false;
    AddSound(settings, kAudioCodec_AAC);
    const auto session = MakeSession(Codec::H264);
    ASSERT_TRUE(session->Init(settings));
    auto* const pipe = dynamic_cast<bufstream_pipe*>(settings.mAudioEncoder->GetOutput());
    ASSERT_TRUE(pipe);
    Bytes sound;
    pipe->SetSink([&](bufstream& reader, uint32_t, const void*, uint32_t) {
        uint8_t bytes[4096];
        while (const uint32_t count = reader.read(bytes, sizeof(bytes)))
            sound.insert(sound.end(), bytes, bytes + count);
        return 0;
    });
    const Samples::Sound tone = Samples::MakeTone(1, kSampleRate, 2);
    ASSERT_EQ(session->PushAudioBuffer(reinterpret_cast<const char*>(tone.data()),
                                       tone.size() * sizeof(float)),
              0);
    ASSERT_EQ(session->Finish(0), 0);
    EXPECT_GE(DecodeSound(TemporaryFile(".aac", sound).Path()).size(), size_t(kSampleRate));
}

TEST_F(HostStreamsTest, TheSinkMayDropItsSession) {
    H26xSettings settings = Settings(Codec::H264);
    settings.mWriteToFile = false;
    std::shared_ptr<H26xCodec> session = MakeSession(Codec::H264);
    const auto drop = [](void* owner, bufstream&, uint32_t, const void*, uint32_t) -> int32_t {
        static_cast<std::shared_ptr<H26xCodec>*>(owner)->reset();
        return 0;
    };
    session->mOutputSink = {drop, &session};
    ASSERT_TRUE(session->Init(settings));
    ASSERT_EQ(session->StartVideoPass(0), 0);
    const Bytes frame(size_t(settings.mWidth) * size_t(settings.mHeight) * 4);
    for (int pushed = 0; session && pushed < 200; ++pushed)
        session->PushVideoFrame(reinterpret_cast<const char*>(frame.data()), settings.mWidth * 4,
                                settings.mWidth, settings.mHeight);
    EXPECT_EQ(session, nullptr);
}

TEST_F(HostStreamsTest, WithoutContainerTheStreamsAreTheFiles) {
    H26xSettings settings = Settings(Codec::H264);
    settings.mMuxType = MuxType::None;
    AddSound(settings, kAudioCodec_AAC);
    const auto session = MakeSession(Codec::H264);
    std::u16string done;
    session->mFileDoneCallback = [&](const std::u16string& path) { done = path; };
    ASSERT_EQ(Samples::Export(*session, settings, NoisyFilm(25, 160, 90),
                              Samples::MakeTone(1, kSampleRate, 2)),
              0);
    EXPECT_EQ(done, settings.mOutputPath);
    EXPECT_EQ(FilesLeft(), (std::vector<std::string>{"film.aac", "film.m4v"}));
    EXPECT_EQ(session->Finish(0), 0); // changes nothing
    EXPECT_EQ(FilesLeft().size(), 2u);
}

TEST_F(HostStreamsTest, SoundAloneMakesAFile) {
    H26xSettings settings = Settings(Codec::H264);
    settings.mEncodeVideo = false;
    AddSound(settings, kAudioCodec_AAC);
    ASSERT_EQ(Export(Codec::H264, settings, {25, nullptr}), 0);
    EXPECT_NEAR(std::stod(Probe(File("film.mp4"), "a:0")["duration"]), 1, 0.01);
    EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
}

TEST_F(HostStreamsTest, DiscsGetASessionFile) {
    H26xSettings settings = Settings(Codec::H264);
    settings.mBurnType = BurnType::BluRay;
    settings.mSessionTexts[0] = u"Evening at the lake";
    AddSound(settings, kAudioCodec_AAC);
    ASSERT_EQ(Export(Codec::H264, settings, NoisyFilm(25, 160, 90)), 0);
    EXPECT_EQ(FilesLeft(), (std::vector<std::string>{"film.mp4", "film.mp4.session"}));
    const Bytes text = RunTool("cat " + File("film.mp4.session").string());
    EXPECT_NE(std::string(text.begin(), text.end()).find("Evening at the lake"), std::string::npos);
}

TEST_F(HostStreamsTest, ParameterSetsAreThoseOfTheStream) {
    const auto session = std::make_shared<H264Codec>();
    uint8_t sets[1024];
    int32_t size = sizeof(sets);
    EXPECT_EQ(session->GetParameterSets(sets, size), kExport_Failed);
    ASSERT_TRUE(session->Init(Settings(Codec::H264)));
    ASSERT_EQ(session->GetParameterSets(sets, size), 0);
    session->Finish(1);
    const Bytes stream = MakeStream();
    EXPECT_TRUE(std::search(stream.begin(), stream.end(), sets, sets + size) != stream.end());
}
