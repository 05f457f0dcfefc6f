/*
 * Runs whole encodes through CEncodingPipeline with the PipelineTest fixture and then looks at
 * what was written, called or printed. Encode pushes numbered pictures and ends the stream;
 * ReadNumbers recovers the numbers from the result, so lost, repeated or reordered pictures show
 * up as a different list. Other tests drive the pipeline by hand in its order: Init, Push,
 * EndEncoding, ResetMFXComponents, Close. Calls counts the entries into the runtime, which lets a
 * test check when the pipeline waits and whether a request arrived there.
 */
#include "PipelineEncodes.h"

#include <gmock/gmock.h>

using namespace Wendrix;
using testing::ElementsAreArray;
using testing::HasSubstr;

namespace {

// The order matters where a test pairs kCodecs[0] and kCodecs[1] with numbers of their own.
constexpr uint32_t kCodecs[] = {MFX_CODEC_AVC, MFX_CODEC_HEVC};

} // namespace

TEST_F(PipelineTest, WritesEveryPictureOnce) {
    // The counts cover an empty stream, a single picture, fewer than the ring of twelve holds, and
    // 27, which goes round the ring more than twice.
    for (const uint32_t codec : kCodecs)
        for (const int pictures : {0, 1, 3, 27}) {
            SCOPED_TRACE(pictures);
            const EncodeParams params = MakeParams(codec);
            ASSERT_EQ(Encode(params, pictures), MFX_ERR_NONE);
            EXPECT_THAT(ReadNumbers(params), ElementsAreArray(Count(pictures)));
        }
}

// Twelve are on their way before anybody waits; H.264 holds back two besides.
TEST_F(PipelineTest, WaitsForAPictureOnlyWhenTheRingIsFull) {
    // Three pictures beyond the free ones make the count of waits climb from 0 to 3 within one
    // encode. The exact comparison catches a wait that comes too early as well as one that comes
    // too late.
    for (const auto& [codec, unwaited] : {std::pair{kCodecs[0], 14}, std::pair{kCodecs[1], 12}}) {
        // Otherwise the waits of the first codec would be added to those of the second.
        Calls::Reset();
        const EncodeParams params = MakeParams(codec);
        const auto countWaits = [&, first = unwaited](int number) {
            // The difference is limited to 0 while it is still signed; a negative one would become
            // a huge uint64_t. With H.264, number 14 expects no wait and number 15 expects one.
            EXPECT_EQ(Calls::CallCount("MFXVideoCORE_SyncOperation"),
                      uint64_t(std::max(number - first, 0)));
        };
        EXPECT_EQ(Encode(params, unwaited + 3, countWaits), MFX_ERR_NONE);
    }
}

TEST_F(PipelineTest, ScalesAsFFmpegDoes) {
    constexpr int kPictures = 2;
    for (const uint32_t codec : kCodecs) {
        EncodeParams params = MakeParams(codec);
        params.Width = 1280;
        params.Height = 720;
        params.DstWidth = 640;
        params.DstHeight = 360;
        params.BitRate = params.MaxBitRate = 100000; // losses are the scaler's alone
        // One second of the stream: 100000 kilobits are 12500 kilobytes.
        params.BufferSizeKB = 12500;
        ASSERT_EQ(Encode(params, kPictures), MFX_ERR_NONE);
        EXPECT_THAT(ReadNumbers(params), ElementsAreArray(Count(kPictures)));

        // The same source pictures, strung together without headers, because ffmpeg is told to
        // read raw video. Its size and pixel format on the command line must therefore agree with
        // the parameters above.
        Bytes film;
        for (int i = 0; i < kPictures; ++i) {
            const Bytes frame = DrawFrame(params, i).Contents();
            film.insert(film.end(), frame.begin(), frame.end());
        }
        const TemporaryFile source(".yuv", film);
        const Bytes scaled = RunTool("ffmpeg -v error -f rawvideo -pix_fmt nv12 -s 1280x720 -i " +
                                     source.Path() + " -vf scale=640:360 -f rawvideo -");
        // The two scalers needn't agree bit for bit, and the encode adds a little loss, so a lower
        // bound takes the place of equality.
        EXPECT_GT(EncodeTools::Likeness(EncodeTools::Decode(path, false), scaled, false), 45);
    }
}

TEST_F(PipelineTest, BeginsAnewAfterAReset) {
    for (const uint32_t codec : kCodecs) {
        const EncodeParams params = MakeParams(codec);
        CEncodingPipeline pipeline;
        ASSERT_EQ(pipeline.Init(&params), MFX_ERR_NONE);
        // Two rounds of three pictures, 0 to 2 and 3 to 5, go into the same output. EndEncoding
        // comes before the reset, because only what was drained by then is kept.
        for (const int first : {0, 3}) {
            for (int i = first; i < first + 3; ++i)
                EXPECT_EQ(Push(pipeline, DrawFrame(params, i)), MFX_ERR_NONE);
            EXPECT_EQ(pipeline.EndEncoding(), MFX_ERR_NONE);
            EXPECT_EQ(pipeline.ResetMFXComponents(), MFX_ERR_NONE);
        }
        // What is on its way is dropped.
        EXPECT_EQ(Push(pipeline, DrawFrame(params, 6)), MFX_ERR_NONE);
        EXPECT_EQ(pipeline.ResetMFXComponents(), MFX_ERR_NONE);
        // The reset has already dropped picture 6, so there is nothing left to drain and the
        // numbers still end at 5.
        EXPECT_EQ(pipeline.EndEncoding(), MFX_ERR_NONE);
        EXPECT_THAT(ReadNumbers(params), ElementsAreArray(Count(6)));
    }
}

TEST_F(PipelineTest, RefusesWhatTheHardwareCantDo) {
    // Each change is made to parameters that would otherwise be accepted, so the status belongs to
    // that change alone. 4098 columns are too many for H.264 but not for HEVC, the one row that
    // succeeds. 65534 rounded up to 16 is 65536, which is 0 in 16 bits: a limit that is checked
    // only after rounding would let it pass.
    const struct {
        const char* name;
        uint32_t codec;
        std::function<void(EncodeParams&)> change;
        mfxStatus status;
    } cases[] = {
        {"an unknown layout", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.InputFourCC = MFX_FOURCC_YUY2; }, MFX_ERR_UNSUPPORTED},
        {"software", MFX_CODEC_AVC, [](EncodeParams& params) { params.ImplType = 1; },
         MFX_ERR_UNSUPPORTED},
        {"system memory", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.MemType = SYSTEM_MEMORY; }, MFX_ERR_UNSUPPORTED},
        {"no file", MFX_CODEC_AVC, [](EncodeParams& params) { params.DstFiles.clear(); },
         MFX_ERR_NOT_INITIALIZED},
        {"an empty path", MFX_CODEC_AVC, [](EncodeParams& params) { params.DstFiles = {u""}; },
         MFX_ERR_NOT_INITIALIZED},
        {"a missing folder", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.DstFiles = {u"/missing/folder/film"}; },
         MFX_ERR_NULL_PTR},
        {"4098 columns of H.264", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.Width = params.DstWidth = 4098; }, MFX_ERR_UNSUPPORTED},
        {"so many columns that whole macroblocks are none", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.Width = params.DstWidth = 65534; }, MFX_ERR_UNSUPPORTED},
        {"4098 columns of HEVC", MFX_CODEC_HEVC,
         [](EncodeParams& params) { params.Width = params.DstWidth = 4098; }, MFX_ERR_NONE},
        {"an unknown profile", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.CodecProfile = MFX_PROFILE_AVC_EXTENDED; },
         MFX_ERR_INVALID_VIDEO_PARAM},
        {"one view", MFX_CODEC_AVC,
         [](EncodeParams& params) { params.MvcFlags = EncodeParams::kMultiView; },
         MFX_ERR_UNSUPPORTED},
    };
    for (const auto& encode : cases) {
        SCOPED_TRACE(encode.name);
        EncodeParams params = MakeParams(encode.codec);
        encode.change(params);
        CEncodingPipeline pipeline;
        EXPECT_EQ(pipeline.Init(&params), encode.status);
        // Closing twice must do no harm, whether Init failed or not. After that the pipeline
        // counts as uninitialized, even in the case whose Init succeeded.
        pipeline.Close();
        pipeline.Close();
        EXPECT_EQ(pipeline.EndEncoding(), MFX_ERR_NOT_INITIALIZED);
        EXPECT_EQ(pipeline.ResetMFXComponents(), MFX_ERR_NOT_INITIALIZED);
    }
    EXPECT_EQ(CEncodingPipeline().Init(nullptr), MFX_ERR_NULL_PTR);
}

// The runtime has no encoder for two views, but is asked for one.
TEST_F(PipelineTest, HandsOnTwoViews) {
    EncodeParams params = MakeParams(MFX_CODEC_AVC);
    params.MvcFlags = EncodeParams::kMultiView | EncodeParams::kFileForEachView;
    CEncodingPipeline pipeline;
    // Has to be set before Init, which reads it. Without it the same flag ends in
    // MFX_ERR_UNSUPPORTED, as in the case of one view above.
    pipeline.m_NumViews = 2;
    EXPECT_EQ(pipeline.Init(&params), MFX_ERR_INVALID_VIDEO_PARAM);
    // The refusal comes from the runtime and not from a check before it: the encoder's Init was
    // reached, once.
    EXPECT_EQ(Calls::CallCount("MFXVideoENCODE_Init"), 1u);
}

TEST_F(PipelineTest, TellsThePersonAtTheConsole) {
    // Set before Init, so that the 2.8 in the last line of the text is what the pipeline found out
    // from the runtime.
    SetRuntimeVersion(2, 8);
    EncodeParams params = MakeParams(MFX_CODEC_HEVC);
    params.Width = 320;
    params.FrameRate = 29.97;
    params.BitRate = 140000;
    params.MaxBitRate = 0;
    CEncodingPipeline pipeline;
    ASSERT_EQ(pipeline.Init(&params), MFX_ERR_NONE);
    pipeline.PrintInfo();
    // The bit rate is printed as the encoder holds it, not as it was asked for. 140000 needs a
    // multiplier of 3, 140000 / 3 is stored as 46666, and 46666 * 3 gives 139998.
    EXPECT_EQ(console, "Intel(R) VPL Encoding Sample Version PRE 5.0.491.98875\n"
                       "Output video\t\tHEVC\n"
                       "Source picture:\n"
                       "\tResolution\t320x96\n"
                       "\tCrop X,Y,W,H\t0,0,320,96\n"
                       "Destination picture:\n"
                       "\tResolution\t160x96\n"
                       "\tCrop X,Y,W,H\t0,0,160,96\n"
                       "Frame rate\t29.97\n"
                       "Bit rate(Kbps)\t139998\n"
                       "Target usage\tspeed\n"
                       "Memory type\td3d11\n"
                       "VPL impl\t\thw_d3d11\n"
                       "VPL version\t2.8\n"
                       "\n");
    // Separates the text of PrintInfo from that of Close, which reports 0 frames here since
    // nothing was pushed.
    console.clear();
    pipeline.Close();
    EXPECT_EQ(console, "Frame number: 0\r");
}
