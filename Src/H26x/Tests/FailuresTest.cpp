// Whatever fails, the answer says so, and no half file is left in place of a good one.
#include "ExportTest.h"
#include "FailureTraces.h"

#include "H26x/FileMux.h"

#include <Calls/Calls.h>
#include <quoncore/modules.h>

#include <csignal>
#include <utility>

#include <sys/resource.h>
#include <sys/stat.h>

using namespace Wendrix;

namespace {

struct Case {
    const char* name;
    Codec codec;
    int32_t bitrateMode;
    bool hasSound;
    BurnType burnType = BurnType::None;
};

class FailuresTest : public ExportTest, public testing::WithParamInterface<Case> {
protected:
    FailuresTest() { WriteOldFile(); }

    void WriteOldFile() const {
        std::filesystem::remove(File("film.mp4.session")); // of a disc that went well
        std::ofstream(File("film.mp4")) << "an older film";
    }

    // The older film and nothing else.
    void ExpectNothingChanged() const {
        EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
        std::ifstream file(File("film.mp4"));
        EXPECT_TRUE(std::string(std::istreambuf_iterator<char>(file), {}) == "an older film");
    }

    // Its failure is traced once, and nothing else.
    int32_t RunCase() {
        const Case& test = GetParam();
        H26xSettings settings = Settings(test.codec);
        settings.mBitrateMode = test.bitrateMode;
        settings.mBurnType = test.burnType;
        if (test.hasSound)
            AddSound(settings, kAudioCodec_AAC);
        const int32_t result = Export(test.codec, settings, NoisyFilm(12, 160, 90));
        const std::vector<std::string> lines = mTraces.Take();
        EXPECT_EQ(lines.size(), result == 0 ? 0 : 1) << testing::PrintToString(lines);
        return result;
    }

private:
    FailureTraces mTraces;
};

// Without them the encoder goes by what the session has set, or refuses it later.
bool IsAdvice(const std::string& entry) {
    return entry.find("OutVideo") != std::string::npos &&
           (entry.ends_with("Settings") || entry.ends_with("Defaults") ||
            entry.ends_with("Performance"));
}

// Nothing is written beyond this size of a file.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t bytes) : mSignal(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &mOld);
        const rlimit limit{bytes, mOld.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit() {
        setrlimit(RLIMIT_FSIZE, &mOld);
        std::signal(SIGXFSZ, mSignal);
    }

private:
    void (*const mSignal)(int);
    rlimit mOld{};
};

} // namespace

TEST_P(FailuresTest, EveryFailingCallOfTheEncoderAndTheMultiplexerIsAnswered) {
    Calls::Reset();
    ASSERT_EQ(RunCase(), 0);
    const std::map<std::string, uint64_t> calls = Calls::CallCounts();
    ASSERT_GE(calls.size(), 10u);
    for (const auto& [entry, count] : calls)
        for (const uint64_t call : {uint64_t{1}, count}) {
            if (IsAdvice(entry))
                continue;
            SCOPED_TRACE(entry + " " + std::to_string(call));
            WriteOldFile();
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            const int32_t result = RunCase();
            if (Calls::CallCount(entry) < call)
                continue; // streams aren't equally long each time
            EXPECT_NE(result, 0);
            ExpectNothingChanged();
            EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>{}));
        }
    Calls::Reset();
}

TEST_P(FailuresTest, FullDisksLeaveTheOldFile) {
    ASSERT_EQ(RunCase(), 0);
    const auto whole = rlim_t(std::filesystem::file_size(File("film.mp4")));
    WriteOldFile();
    for (const rlim_t limit : {rlim_t{0}, rlim_t{1000}, whole / 2, whole * 9 / 10}) {
        SCOPED_TRACE(limit);
        {
            const FileSizeLimit full(limit);
            EXPECT_NE(RunCase(), 0);
        }
        ExpectNothingChanged();
    }
}

INSTANTIATE_TEST_SUITE_P(All, FailuresTest,
                         testing::Values(Case{"Meanwhile", Codec::H264, 2, true},
                                         Case{"TwoPasses", Codec::H264, 3, true},
                                         Case{"HEVC", Codec::HEVC, 2, false},
                                         Case{"Disc", Codec::H264, 2, true, BurnType::BluRay}),
                         [](const auto& test) { return test.param.name; });

using SingleFailuresTest = ExportTest;

TEST_F(SingleFailuresTest, MissingFolderIsNotMade) {
    for (const bool hasSound : {false, true}) {
        H26xSettings settings = Settings(Codec::H264);
        settings.mOutputPath = File("missing/film.mp4").u16string();
        if (hasSound)
            AddSound(settings, kAudioCodec_AAC);
        EXPECT_NE(Export(Codec::H264, settings, NoisyFilm(3, 160, 90)), 0);
        EXPECT_TRUE(FilesLeft().empty());
    }
}

// Before the encode, not behind it. What has another name doesn't matter.
TEST_F(SingleFailuresTest, FoldersAreNotReplaced) {
    struct {
        const char* folder;
        MuxType muxType;
        bool isTaken;
        BurnType burnType = BurnType::None;
        bool isSilent = false;
    } const cases[] = {{"film.mp4", MuxType::MP4, true},
                       {"film.m4v", MuxType::MP4, false},
                       {"film.mp4.session", MuxType::MP4, false},
                       {"film.mp4", MuxType::None, false},
                       {"film.m4v", MuxType::None, true},
                       {"film.aac", MuxType::None, true},
                       {"film.mp4", MuxType::Transport, true, BurnType::BluRay},
                       {"film.m4v", MuxType::Transport, false, BurnType::BluRay},
                       {"film.mp4.session", MuxType::Transport, true, BurnType::BluRay},
                       {"film.mp4", MuxType::Transport, false, BurnType::AVCHD, true},
                       {"film.m4v", MuxType::Transport, true, BurnType::AVCHD, true}};
    for (const auto& [folder, muxType, isTaken, burnType, isSilent] : cases) {
        std::filesystem::create_directory(File(folder));
        H26xSettings settings = Settings(Codec::H264);
        settings.mMuxType = muxType;
        settings.mBurnType = burnType;
        if (!isSilent)
            AddSound(settings, kAudioCodec_AAC);
        EXPECT_EQ(MakeSession(Codec::H264)->Init(settings), !isTaken)
            << folder << int(burnType) << isSilent;
        std::filesystem::remove(File(folder));
    }
}

TEST_F(SingleFailuresTest, NamesThatAreTooLongOrPipesAreRefusedAtTheStart) {
    ASSERT_EQ(mkfifo(File("pipe").c_str(), 0600), 0);
    for (const std::string& name : {std::string("pipe"), std::string(252, 'x') + ".mp4"}) {
        H26xSettings settings = Settings(Codec::H264);
        settings.mOutputPath = File(name).u16string();
        EXPECT_FALSE(MakeSession(Codec::H264)->Init(settings)) << name;
    }
}

TEST_F(SingleFailuresTest, HEVCNeedsItsModule) {
    quoncore::utility::HideModule("mc_enc_hevc.dll");
    EXPECT_FALSE(MakeSession(Codec::HEVC)->Init(Settings(Codec::HEVC)));
    EXPECT_TRUE(FilesLeft().empty());
}

TEST_F(SingleFailuresTest, SettingsThatNobodyCanUseAreRefused) {
    for (const Codec codec : {Codec::H264, Codec::HEVC}) {
        void (*const faults[])(H26xSettings&) = {
            [](auto& settings) {
                settings.mPixelAspectRatio = {1, 0};
            },
            [](auto& settings) {
                settings.mPixelAspectRatio = {INT32_MIN, -1};
            },
            [](auto& settings) { settings.mWidth = -160; },
            [](auto& settings) { settings.mWidth = settings.mHeight = INT32_MAX; },
            [](auto& settings) { settings.mFrameRate = quonmediatypes::FrameRate(0); },
            [](auto& settings) { settings.mOutputPath.clear(); },
        };
        for (const auto& spoil : faults) {
            H26xSettings settings = Settings(codec);
            spoil(settings);
            EXPECT_FALSE(MakeSession(codec)->Init(settings)) << &spoil - faults;
        }
        H26xSettings settings = Settings(codec);
        settings.mSoftwareEncodeAllowed = false;
        const auto session = MakeSession(codec);
        EXPECT_FALSE(session->Init(settings));
        EXPECT_EQ(session->Finish(0), 1); // it had finished
    }
    EXPECT_TRUE(FilesLeft().empty());
}

TEST_F(SingleFailuresTest, SessionsExportOnce) {
    const H26xSettings settings = Settings(Codec::H264);
    const auto session = MakeSession(Codec::H264);
    int done = 0;
    session->mFileDoneCallback = [&](const std::u16string&) {
        ++done;
        EXPECT_EQ(session->Finish(0), 0);
    };
    ASSERT_TRUE(session->Init(settings));
    EXPECT_FALSE(session->Init(settings));
    ASSERT_EQ(session->StartVideoPass(0), 0);
    const std::vector<char> pixels(160 * 4 * 90);
    EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), 0);
    EXPECT_EQ(session->Finish(0), 0);
    EXPECT_EQ(done, 1);
    std::filesystem::remove(File("film.mp4"));
    EXPECT_FALSE(session->Init(settings));
    EXPECT_TRUE(FilesLeft().empty());
}

TEST_F(SingleFailuresTest, FilmsWithoutPicturesAreNone) {
    for (const MuxType muxType : {MuxType::None, MuxType::MP4})
        for (const bool startsPass : {false, true}) {
            H26xSettings settings = Settings(Codec::H264);
            settings.mMuxType = muxType;
            const auto session = MakeSession(Codec::H264);
            ASSERT_TRUE(session->Init(settings));
            if (startsPass) {
                ASSERT_EQ(session->StartVideoPass(0), 0);
            }
            EXPECT_EQ(session->Finish(0), kExport_MultiplexerFailed);
            EXPECT_EQ(FilesLeft(), std::vector<std::string>{});
        }
}

TEST_F(SingleFailuresTest, SecondPassesNeedTheFramesOfTheFirst) {
    for (const Codec codec : {Codec::H264, Codec::HEVC})
        for (const std::vector<int32_t>& passes : {std::vector{0, 1}, {1}, {2}, {-1}}) {
            H26xSettings settings = Settings(codec);
            settings.mBitrateMode = 3;
            const auto session = MakeSession(codec);
            ASSERT_TRUE(session->Init(settings));
            int32_t answer = 0;
            for (const int32_t pass : passes)
                answer = session->StartVideoPass(pass);
            EXPECT_EQ(answer, kExport_Failed) << passes.back();
        }
    EXPECT_TRUE(FilesLeft().empty());
}

// Whoever starts one twice hears of it at once, and the film goes on.
TEST_F(SingleFailuresTest, PassesThatAreMultiplexedMeanwhileStartOnce) {
    H26xSettings settings = Settings(Codec::H264);
    AddSound(settings, kAudioCodec_AAC);
    const auto session = MakeSession(Codec::H264);
    ASSERT_TRUE(session->Init(settings));
    ASSERT_EQ(session->StartVideoPass(0), 0);
    EXPECT_EQ(session->StartVideoPass(0), kExport_Failed);
    const std::vector<char> pixels(160 * 4 * 90);
    EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), 0);
    const std::vector<float> silence(2 * settings.mAudioSamplesPerBuffer);
    EXPECT_EQ(session->PushAudioBuffer(reinterpret_cast<const char*>(silence.data()),
                                       silence.size() * sizeof(float)),
              0);
    EXPECT_EQ(session->Finish(0), 0);
    EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
}

TEST_F(SingleFailuresTest, SecondPassesHaveNoMoreFramesThanTheFirst) {
    const std::vector<char> pixels(160 * 4 * 90);
    H26xSettings settings = Settings(Codec::H264);
    settings.mBitrateMode = 3;
    const auto session = MakeSession(Codec::H264);
    ASSERT_TRUE(session->Init(settings));
    for (const int32_t pass : {0, 1}) {
        ASSERT_EQ(session->StartVideoPass(pass), 0);
        for (int frame = 0; frame < 3; ++frame)
            EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), 0);
    }
    EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), kExport_EncodeError);
    EXPECT_EQ(session->Finish(0), kExport_EncodeError);
    EXPECT_TRUE(FilesLeft().empty());
}

TEST_F(SingleFailuresTest, FramesOfAnotherShapeEndTheExport) {
    const H26xSettings settings = Settings(Codec::H264);
    const std::vector<char> pixels(1 << 20);
    struct {
        int32_t rowBytes, width, height;
    } const shapes[] = {
        {160 * 4, 162, 90}, {160 * 4, 160, 92}, {160 * 4 - 4, 160, 90}, {0, 160, 90}};
    for (const auto& shape : shapes) {
        const auto session = MakeSession(Codec::H264);
        ASSERT_TRUE(session->Init(settings));
        ASSERT_EQ(session->StartVideoPass(0), 0);
        EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), 0);
        EXPECT_EQ(session->PushVideoFrame(pixels.data(), shape.rowBytes, shape.width, shape.height),
                  kExport_EncodeError);
        EXPECT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), kExport_EncodeError);
        EXPECT_EQ(session->Finish(0), kExport_EncodeError);
        EXPECT_TRUE(FilesLeft().empty());
    }
}

TEST_F(SingleFailuresTest, SoundOfMoreThan4GiBIsRefused) {
    H26xSettings settings = Settings(Codec::H264);
    AddSound(settings, kAudioCodec_AAC);
    const auto session = MakeSession(Codec::H264);
    ASSERT_TRUE(session->Init(settings));
    const float silence[4]{};
    // Cut to 32 bits it would be these samples.
    EXPECT_EQ(session->PushAudioBuffer(reinterpret_cast<const char*>(silence),
                                       (uint64_t{1} << 32) + sizeof(silence)),
              kExport_AudioEncoderFailed);
}

// Sparse files: nothing is written.
TEST_F(SingleFailuresTest, LimitOf3GPPFilesIs4GiB) {
    std::ofstream(File("large"));
    std::filesystem::resize_file(File("large"), uint64_t{1} << 32);
    EXPECT_FALSE(H26x::ExceedsFileLimit(File("large").u16string()));
    std::filesystem::resize_file(File("large"), (uint64_t{1} << 32) + 1);
    EXPECT_TRUE(H26x::ExceedsFileLimit(File("large").u16string()));
}
