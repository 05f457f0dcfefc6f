// Streams that are multiplexed while they are written.
#include "ExportedStream.h"

#include <MainConceptSDK/MP4Muxer.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <thread>

namespace {

constexpr int kPictures = 75;

// The two streams of an export, each of which can be pushed on.
class LiveExport {
public:
    explicit LiveExport(const std::filesystem::path& path, const Bytes& sound)
        : mSound(sound), mOutput(MainConceptSDK::OpenMP4Output(path.u16string(), 0x10000)),
          mVideoPipe(MainConceptSDK::NewPipe(0x4000000, 0x800000)),
          mAudioPipe(MainConceptSDK::NewPipe(0x2000000, 0x100000)) {
        mp4mux_settings settings;
        mp4MuxDefaults(&settings, kContainerMP4);
        mMuxer = mp4MuxNew(nullptr, nullptr, &settings);
        EXPECT_EQ(mp4MuxInitLive(mMuxer, 0, mOutput.get()), 0);
        mc_video_format format = FormatOf({30000, 1001});
        format.width = 320;
        format.height = 180;
        const mp4mux_stream_settings video{.type = kStreamH264, .video = &format};
        const mp4mux_stream_settings audio{
            .type = kStreamAudio, .audioKind = kAudioAAC, .sampleRate = 44100};
        EXPECT_EQ(mp4MuxAddLive(mMuxer, &video, mVideoPipe->reader()), 0);
        EXPECT_EQ(mp4MuxAddLive(mMuxer, &audio, mAudioPipe->reader()), 0);
        h264_v_settings encoding = SmallH264();
        encoding.frameRate = 29.97;
        mEncoder.emplace(encoding);
        EXPECT_TRUE(mEncoder->Begin(*mVideoPipe));
    }

    void PushPicture(const FilmPictures& film, size_t number) {
        EXPECT_TRUE(mEncoder->Put(film, number));
    }

    // Frames needn't end with a piece.
    void PushSound(size_t size) {
        size = std::min(size, mSound.size() - mSent);
        if (size == 0)
            return;
        EXPECT_TRUE(mAudioPipe->copy(mSound.data() + mSent, size));
        const access_unit_info first{.size = uint32_t(size)};
        const audio_chunk_info next{.size = uint32_t(size)};
        EXPECT_EQ(mSent == 0 ? mAudioPipe->auxinfo(kAuxAccessUnit, &first, sizeof(first))
                             : mAudioPipe->auxinfo(kAuxAudioChunk, &next, sizeof(next)),
                  0);
        mSent += size;
    }
    bool HasSound() const { return mSent < mSound.size(); }

    int Finish() {
        EXPECT_TRUE(mEncoder->End());
        const int result = mp4MuxDone(mMuxer, 0);
        mp4MuxFree(mMuxer);
        return result | mOutput->done(false);
    }

private:
    const Bytes& mSound;
    size_t mSent = 0;
    StreamOwner mOutput;
    std::unique_ptr<bufstream_pipe, CloseStream> mVideoPipe, mAudioPipe;
    mp4_muxer* mMuxer;
    std::optional<StreamWriter> mEncoder;
};

class LiveFilesTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        sFolder = std::make_unique<TestFolder>();
        MakeSound(*sFolder / "aac", "sine=r=44100:d=2.5", "-c:a aac -f adts");
        sSound = ReadFile(*sFolder / "aac");
        sFilm = std::make_unique<FilmPictures>(320, 180, kPictures);
    }
    static void TearDownTestSuite() {
        sFilm.reset();
        sFolder.reset();
    }

    static void ExpectWholeFile(const std::filesystem::path& path) {
        std::vector<double> times;
        for (const auto& [name, value] :
             Probe(path, "-select_streams v -show_entries frame=pts_time"))
            times.push_back(std::stod(value));
        ASSERT_EQ(times.size(), size_t(kPictures));
        for (size_t i = 0; i < times.size(); ++i)
            ASSERT_NEAR(times[i], double(i) * 1001 / 30000, 1e-5);
        std::vector<int16_t> expected = DecodedSound(*sFolder / "aac");
        expected.erase(expected.begin(), expected.begin() + 1024);
        EXPECT_TRUE(DecodedSound(path) == expected);
    }

    inline static std::unique_ptr<TestFolder> sFolder;
    inline static Bytes sSound;
    inline static std::unique_ptr<FilmPictures> sFilm;
};

TEST_F(LiveFilesTest, StreamsMayComeInAnyOrder) {
    const struct {
        const char* name;
        size_t soundBefore; // pieces
        size_t soundWithPicture;
    } kOrders[] = {{"by turns", 0, 1}, {"sound first", 1000, 0}, {"pictures first", 0, 0}};
    for (const auto& [name, before, withPicture] : kOrders) {
        SCOPED_TRACE(name);
        const auto path = *sFolder / "live.mp4";
        LiveExport live(path, sSound);
        constexpr size_t kPiece = 333;
        for (size_t piece = 0; piece < before; ++piece)
            live.PushSound(kPiece);
        for (size_t picture = 0; picture < kPictures; ++picture) {
            live.PushPicture(*sFilm, picture);
            for (size_t piece = 0; piece < withPicture; ++piece)
                live.PushSound(kPiece);
        }
        while (live.HasSound())
            live.PushSound(kPiece);
        ASSERT_EQ(live.Finish(), 0);
        ExpectWholeFile(path);
    }
}

TEST_F(LiveFilesTest, StreamsMayComeFromTwoThreads) {
    const auto path = *sFolder / "threads.mp4";
    LiveExport live(path, sSound);
    std::thread sound([&] {
        while (live.HasSound())
            live.PushSound(100);
    });
    for (size_t picture = 0; picture < kPictures; ++picture)
        live.PushPicture(*sFilm, picture);
    sound.join();
    ASSERT_EQ(live.Finish(), 0);
    ExpectWholeFile(path);
}

TEST_F(LiveFilesTest, AFileWithoutSoundIsNone) {
    LiveExport live(*sFolder / "silent.mp4", sSound);
    live.PushPicture(*sFilm, 0);
    EXPECT_NE(live.Finish(), 0);
}

// The writer waits for a thread that reads, but not for one that has gone or never came.
TEST(PipeTest, AFullPipeWaitsForItsReader) {
    constexpr uint32_t kChunk = 1000;
    const std::unique_ptr<bufstream_pipe, CloseStream> pipe(MainConceptSDK::NewPipe(3000, kChunk));
    EXPECT_FALSE(pipe->request(kChunk + 1));
    const Bytes sent = [] {
        Bytes bytes(100'000);
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = uint8_t(i * 7 ^ i >> 8);
        return bytes;
    }();
    EXPECT_FALSE(pipe->copy(sent.data(), 3001)); // nobody reads

    Bytes got(3000);
    EXPECT_EQ(pipe->reader()->read(got.data(), 3001), 3000u);
    EXPECT_FALSE(pipe->copy(sent.data(), 3001)); // this thread itself would have to
    EXPECT_EQ(pipe->reader()->read(got.data(), 3001), 3000u);

    got.clear();
    std::atomic<bool> isReading = false;
    std::thread reader([&] {
        uint8_t bytes[777];
        while (got.size() < sent.size() - 1000) {
            const uint32_t size = pipe->reader()->read(bytes, sizeof(bytes));
            got.insert(got.end(), bytes, bytes + size);
            isReading = true;
        }
        pipe->reader()->done(false);
    });
    while (!isReading)
        std::this_thread::yield();
    for (size_t at = 0; at < sent.size(); at += 500)
        EXPECT_TRUE(pipe->copy(sent.data() + at, 500)) << at;
    reader.join();
    EXPECT_TRUE(std::equal(got.begin(), got.end(), sent.begin()));
    EXPECT_FALSE(pipe->copy(sent.data(), 3000)); // the reader has gone
}

} // namespace
